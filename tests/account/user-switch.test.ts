/*
 * Signs two accounts in and out of one app and checks that nothing of the first reaches the
 * second: lists, settings, an open terminal, a question still waiting, and the drive token of a
 * process left running. The tests depend on their order, because the workspace and schedule
 * created in the first are looked for again in the third. State is mostly read through `zarn`
 * inside the window, while `control` and `computer` slow down the cloud, block folders on disk or
 * kill the app. Each test moves between accounts with signOut and signIn.
 */
import { readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { BILLING_PATHS } from '../../dev/cloud/billing.ts';
import { uidToKey } from '../../src/core/base/data-dir/user-root.ts';
import { storedDrive } from '../support/drive.ts';
import { computer, control, page, setUpJourney, startApp } from '../support/journey.ts';
import { authorize, signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { NOT_TODAY } from '../support/schedule.ts';
import { skillEnvironment } from '../tools/skill-client.ts';

/**
 * Callbacks given to `page.evaluate` run in the window, where `zarn` is a global. This line only
 * gives them its type; `zarn` can't be used directly in the test process.
 */
declare const zarn: ZarnApi;

setUpJourney();

const signOut = () => page.evaluate(() => zarn.auth.logout());

/** Returns the data visible to the signed-in user. */
const userData = () =>
  page.evaluate(async () => {
    // A failed listing doesn't throw. Its error takes the place of the file names, so a comparison
    // with `['简报.md']` fails and shows the reason.
    const produced = await zarn.files.listConversationArtifacts();
    return {
      tasks: (await zarn.chat.listConversations()).conversations.length,
      workspaces: (await zarn.workspaces.list()).filter(({ kind }) => !kind).map(({ name }) => name),
      scheduled: (await zarn.cron.list()).map(({ name }) => name),
      files: produced.ok ? produced.entries.map(({ name }) => name) : produced.error,
      headers: (await zarn.rezuvevoviz.getModelConfig()).customHeaders,
      allowsPhone: await zarn.channel.getMobileConnect(),
    };
  });
/**
 * What userData returns for an account that has done nothing. `allowsPhone` is true here, so the
 * first test sets it to false to make a setting carried over visible.
 */
const NOTHING = { tasks: 0, workspaces: [], scheduled: [], files: [], headers: '', allowsPhone: true };

test('each account sees only its own data, even after quick switches', async () => {
  const headers = '{"X-Key":"secret"}';
  // The callback can't close over variables of the test, so the headers and the schedule go in as
  // an argument. The returned terminal belongs to the first account and is tried again from the
  // second.
  const terminal = await page.evaluate(
    async ({ customHeaders, schedule }) => {
      const { id } = await zarn.workspaces.create('季度报告');
      const task = await zarn.cron.create({ name: '整点简报', prompt: '写文件：简报.md', schedule });
      // The one task and the file 简报.md expected below come from this run, which goes on after the
      // call. That is why the lists are polled for up to 20 seconds.
      await zarn.cron.runNow(task.id);
      await zarn.rezuvevoviz.setModelConfig({ ...(await zarn.rezuvevoviz.getModelConfig()), customHeaders });
      await zarn.channel.setMobileConnect(false);
      return zarn.terminal.open({ workspaceId: id });
    },
    { customHeaders: headers, schedule: NOT_TODAY },
  );
  const lists = { tasks: 1, workspaces: ['季度报告'], scheduled: ['整点简报'], files: ['简报.md'] };
  const own = { ...lists, headers, allowsPhone: false };
  await expect.poll(userData, { timeout: 20_000 }).toEqual(own);

  await signOut();
  await signIn(page, 'other');
  expect(await userData()).toEqual(NOTHING);
  // The id is still known to the test, but signing out has closed the terminal behind it, so the
  // second account can't type into the first one's shell.
  await expect(page.evaluate(({ id }) => zarn.terminal.write(id, 'id\n'), terminal)).rejects.toThrow('终端已关闭');
  await signOut();
  await signIn(page);
  await expect.poll(userData).toEqual(own);
});

test('a question waiting on billing at sign-out does not leak to the next user', async () => {
  const asked = '只属于第一个账号的问题';
  // Holds the status answer for a minute, so the question is still waiting when the user signs
  // out.
  control.delays[BILLING_PATHS.taskStatus] = 60_000;
  // The count may be undefined before the first request. `not.toBe(before)` handles that too:
  // undefined turning into 1 counts as a change.
  const before = control.requests[BILLING_PATHS.taskStatus];
  await startTask(page, asked);
  await expect.poll(() => control.requests[BILLING_PATHS.taskStatus]).not.toBe(before);
  const task = page.url();
  await signOut();
  await signIn(page, 'other');
  // Waits until the held question has failed under the second account. Lifting the delay earlier
  // could let it end normally and miss the case.
  await expect.poll(() => computer.log()).toContain('NEW 上报失败');
  control.delays = {};
  // Simulates a click on a stale notification.
  await page.evaluate((url) => location.replace(url), task);
  await page.waitForFunction(() => location.hash === '#/');
  await page.getByText('今天要完成什么').waitFor();
  // `count()` doesn't wait, so the start page has to be showing before it is read.
  expect(await page.getByText(asked).count()).toBe(0);
  expect(await userData()).toEqual(NOTHING);
});

test('a failed user switch leaves the app signed out, and a retry succeeds', async () => {
  const root = join(computer.dataDir, 'pelvoDevuDebug/users', uidToKey(ACCOUNTS[0].uid));
  // Puts a plain file where the user's folder belongs, so the folder can't be created. The real
  // data waits beside it under `.kept`.
  const block = async () => {
    await rename(root, `${root}.kept`);
    await writeFile(root, 'in the way');
  };
  // The file has to go first, because on POSIX systems a folder can't be renamed onto a plain
  // file.
  const unblock = async () => {
    await rm(root);
    await rename(`${root}.kept`, root);
  };
  const loginButton = () => page.getByRole('button', { name: '登录 Quendra 账号' });
  await block();
  // Not awaited yet: the login settles only after `authorize` below. The catch inside the window
  // turns the rejection into its message, which can be compared here.
  const failure = page.evaluate(() => zarn.auth.startLogin().catch(({ message }: Error) => message));
  await authorize(page, 'other', async () => {});
  expect(await failure).toContain('EEXIST');
  await loginButton().waitFor();
  expect(await page.evaluate(() => zarn.rezuvevoviz.health())).toMatchObject({ phase: 'stopped' });
  expect(await page.evaluate(() => zarn.terminal.open({ workspaceId: 'x' }).catch(() => 'refused'))).toBe('refused');

  await unblock();
  await signIn(page);
  expect(await userData()).toMatchObject({ workspaces: ['季度报告'], scheduled: ['整点简报'] });

  // The folder is swapped while the app is closed, so this time it is the start that meets the
  // obstacle, and it must end at the login button.
  await computer.closeWindow(page);
  await block();
  await startApp();
  await loginButton().waitFor();
  await unblock();
  await signIn(page);
  expect(await userData()).toMatchObject({ workspaces: ['季度报告'] });
});

test('a sign-out with deletion is finished at the next start if the computer is switched off meanwhile, and keeps downloads', async () => {
  // A folder that doesn't exist reads as empty, so `deletions` can be polled before it is created.
  const filesIn = (folder: string) => readdir(join(computer.dataDir, 'pelvoDevuDebug', folder)).catch(() => []);
  const ownFiles = () => filesIn(join('users', uidToKey(ACCOUNTS[0].uid)));
  const { id, fileName: name, size } = storedDrive().addFile('报价.csv', '1,2');
  const download = () => page.evaluate((file) => zarn.cloudFiles.download(file), { id, name, size });
  const downloaded = await download();
  await expect.poll(ownFiles).toContain('drive-copies.json');
  const storedInWindow = () => page.evaluate(() => localStorage.getItem('zarn.model-catalog'));
  await expect.poll(storedInWindow).not.toBeNull();
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('checkbox', { name: '同时删除本机数据' }).check();
  await page.getByRole('button', { name: '确认退出' }).click();
  // Polls every 10 ms to catch the deletion soon after it is recorded. A slower poll could find it
  // already finished.
  await expect.poll(() => filesIn('deletions'), { interval: 10 }).toHaveLength(1);
  // SIGKILL can't be handled, so the app gets no chance to finish or tidy up, as when the power
  // goes.
  process.kill(computer.pid, 'SIGKILL');
  await expect.poll(() => processesOf(computer.dir), { timeout: 20_000 }).toEqual([]);
  await startApp();
  await page.getByRole('button', { name: '登录 Quendra 账号' }).waitFor();
  await expect.poll(ownFiles, { timeout: 20_000 }).toEqual(['downloads', 'drive-copies.json']);
  expect(await storedInWindow()).toBeNull();
  await signIn(page);
  expect(await download()).toEqual(downloaded);
  await signOut();
});

test("what a task has left running can't use the next user's cloud drive", async () => {
  await signIn(page);
  const { ZARN_DRIVE_API_BASE: drive, ZARN_SKILL_TOKEN: token } = await skillEnvironment();
  const listDrive = () =>
    fetch(`${drive}/drive/list`, { method: 'POST', body: '{}', headers: { authorization: `Bearer ${token}` } });
  // Shows that the token works while its own account is signed in. Without this, the 401 below
  // would prove nothing.
  expect((await listDrive()).status).toBe(200);
  await signOut();
  await signIn(page, 'other');
  expect((await listDrive()).status).toBe(401);
});
