import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { holdFile } from '#core/base/testing';
import type { ZarnApi } from '#shared/bridge/contract';
import { createPlatform } from '#shell';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { answerText, isFinished } from '../../dev/cloud/topics/topic.ts';
import { chooseEnvironment, startCloudTask } from '../support/cloud-tasks.ts';
import { attachToWindow, computer, fakeProgram, page, setUpJourney, startApp } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { wordDocument } from '../support/office.ts';
import { approve, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { NOT_TODAY } from '../support/schedule.ts';

declare const zarn: ZarnApi;

const slow = () => join(computer.dir, 'slow');

setUpJourney({
  // Holds the real "tar" back while the file "slow" exists, and for a moment after that.
  async prepare() {
    await fakeProgram('soffice', 'sleep 4323 & wait');
    await fakeProgram('tar', `while [ -e ${slow()} ]; do sleep 1; done\nPATH=${process.env.PATH} exec tar "$@"`);
    return { ZARN_OFFICE_CONVERT: 'on', ZARN_DOCX_WARM: '0' };
  },
});

const running = (text: string) => processesOf(computer.dir).filter(({ command }) => command.includes(text));
const reported = () =>
  computer.development.cloud.topics.list(ACCOUNTS[0].uid).flatMap(({ interactions }) => interactions);
/** The turns that other devices show as running. */
const runningElsewhere = () => reported().filter((turn) => !isFinished(turn));
const taskRow = (name: string) => page.getByRole('link', { name }).first();
const failureMark = (name: string) =>
  page.getByRole('listitem').filter({ hasText: name }).getByRole('img', { name: '执行失败' });

async function fire(name: string, prompt: string): Promise<void> {
  const task = { name, prompt, schedule: NOT_TODAY };
  await page.evaluate(async (input) => zarn.cron.runNow((await zarn.cron.create(input)).id), task);
  await taskRow(name).click();
  await headline(page).filter({ hasText: '正在思考' }).waitFor();
}

test.runIf(process.platform === 'linux').each(['agent', 'gateway'])(
  'a scheduled run ends when the %s is killed',
  async (role) => {
    await fire(`巡检 ${role}`, '迟答 60 巡检');
    for (const { pid } of running(`--desktop-run-${role}`)) process.kill(pid, 'SIGKILL');
    await headline(page).filter({ hasText: '失败' }).waitFor();
    expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  },
);

test.runIf(process.platform === 'linux')('tasks that a shutdown cuts off are marked as failed', async () => {
  await fire('夜间备份', '迟答 60 备份');
  await startTask(page, '迟答 60 年终总结');
  await headline(page).filter({ hasText: '正在思考' }).waitFor();
  process.kill(computer.pid, 'SIGTERM');
  await expect.poll(() => processesOf(computer.dir)).toEqual([]);
  expect(reported().map(answerText)).toContain('执行被中断');
  await startApp();
  await page.getByRole('button', { name: '新建任务' }).click();
  for (const name of ['夜间备份', '年终总结']) await failureMark(name).waitFor();
  await taskRow('年终总结').click();
  await headline(page).filter({ hasText: '失败' }).waitFor();
});

test.runIf(process.platform === 'linux')('a killed window comes back in its task, which goes on', async () => {
  const answer = holdModel();
  await startTask(page, '写一份通知');
  await headline(page).filter({ hasText: '正在思考' }).waitFor();
  const task = page.url();
  const browser = running(`--user-data-dir=${computer.profileDir}`).find(({ command }) => !command.includes('--type='));
  await computer.forgetWindow();
  process.kill(browser!.pid, 'SIGKILL');
  await attachToWindow();
  await headline(page).filter({ hasText: '正在思考' }).waitFor();
  answer();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(page.url()).toBe(task);
  expect(await computer.log()).toContain('[crash] child type=browser reason=SIGKILL');
});

test('a page that has run out of memory comes back in its task', async () => {
  await page.getByRole('link', { name: '写一份通知' }).click();
  const task = page.url();
  const crashed = page.waitForEvent('crash');
  const session = await page.context().newCDPSession(page);
  session.send('Page.crash').catch(() => undefined);
  await crashed;
  await attachToWindow();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(page.url()).toBe(task);
});

test.runIf(process.platform === 'linux')('killing a busy app leaves no processes and no open turns', async () => {
  const folder = join(computer.dir, '项目');
  await mkdir(folder);
  execFileSync('git', ['init', '--quiet'], { cwd: folder });
  await writeFile(join(folder, '报告.docx'), wordDocument(['季度报告']));
  await page.evaluate(async (path) => {
    const { id: workspaceId } = await zarn.workspaces.create('项目', path);
    void zarn.files.readPreview(workspaceId, '报告.docx');
    const terminal = await zarn.terminal.open({ workspaceId });
    await zarn.terminal.write(terminal.id, 'sleep 4321\n');
    await zarn.review.watch({ workspaceId });
  }, folder);
  await startCloudTask(page, '云端慢慢说');
  await page.getByText('第 2 秒').waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  await chooseEnvironment(page, '本地');
  await startTask(page, '写文件：半路.md');
  await page.getByTestId('approval-card').waitFor();
  await startTask(page, '运行 `sleep 4322`');
  await approve(page);
  await fire('日报', '迟答 60 日报');
  for (const sleeper of ['sleep 4321', 'sleep 4322', 'sleep 4323']) {
    await expect.poll(() => running(sleeper)).not.toEqual([]);
  }
  // Starts the artifact indexing, which begins after a short delay.
  const listArtifacts = () => page.evaluate(() => zarn.files.listConversationArtifacts());
  expect(await listArtifacts()).toMatchObject({ ok: true, indexing: { active: true } });
  await page.waitForTimeout(500);

  await expect.poll(() => runningElsewhere().length).toBe(3);
  await taskRow('云端慢慢说').click();
  process.kill(computer.pid, 'SIGKILL');
  await expect.poll(() => processesOf(computer.dir)).toEqual([]);
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const release = holdFile(join(users, (await readdir(users))[0]!, 'unfinished-reports.json'));
  await startApp();
  await expect.poll(() => computer.log()).toContain('未结束的上报读取失败');
  release();
  for (const name of ['半路', 'sleep 4322', '日报']) {
    await failureMark(name).waitFor();
  }
  for (const name of ['半路', 'sleep 4322', '云端慢慢说']) {
    await taskRow(name).click();
    await headline(page).filter({ hasText: '失败' }).waitFor();
  }
  await taskRow('日报').click();
  // If the gateway is gone first, the agent still stores that the run was stopped.
  await headline(page)
    .filter({ hasText: /失败|已停止/ })
    .waitFor();
  expect(await page.evaluate(() => zarn.chat.listOpenTurns())).toEqual([]);
  await expect.poll(runningElsewhere, { timeout: 20_000 }).toEqual([]);
  // Only the cloud has the half answer of its turn.
  expect(reported().map(answerText)).toContainEqual(expect.stringMatching(/第 {2}2 秒[^]*请先确认结果/));
  // The cloud hears of a scheduled run only when it has ended.
  const run = reported().filter(({ query }) => JSON.stringify(query).includes('日报'));
  expect(run.map(answerText)).toEqual([expect.stringContaining('请先确认结果')]);
  await expect.poll(listArtifacts).toMatchObject({ ok: true, indexing: { active: false } });
  expect(await computer.log()).not.toContain('产物索引重建');
  await startTask(page, '还在吗');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('after a crash, a question that the agent did not have and a begun answer wait in their tasks', async ({
  skip,
}) => {
  skip(process.platform !== 'linux');
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const kept = async () => readFile(join(users, (await readdir(users))[0]!, 'unsent-texts.json'), 'utf8');
  await startTask(page, '提问');
  const card = page.getByTestId('ask-user-card');
  await card.getByText('表格', { exact: true }).click();
  await card.getByLabel('自定义回答').fill('还有图表');
  await expect.poll(kept).toContain('还有图表');
  await startTask(page, '迟收 60 写年度总结');
  await headline(page).filter({ hasText: '正在提交' }).waitFor();
  // Until then it may be kept as the draft of a new task, and come back as that.
  await expect.poll(kept).toMatch(/"sending:.*写年度总结/);
  process.kill(computer.pid, 'SIGKILL');
  await expect.poll(() => processesOf(computer.dir)).toEqual([]);
  await startApp();
  await taskRow('写年度总结').click();
  await page.getByTestId('composer-queued').filter({ hasText: '写年度总结' }).waitFor();
  await taskRow('提问').click();
  await page
    .getByTestId('composer-input')
    .filter({ hasText: /结果用什么格式？表格.*还有图表/ })
    .waitFor();
});

test('an interrupted runtime extraction is completed on the next start', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await computer.closeWindow(page);
  const { archive, required } = createPlatform().runtimes.node;
  const resources = join(computer.dir, 'installation/resources');
  const packed = await mkdtemp(join(computer.dir, 'packed-'));
  await mkdir(join(packed, 'node/bin'), { recursive: true });
  await writeFile(join(packed, 'node', required[0]!), '#!/bin/sh\n', { mode: 0o755 });
  await mkdir(join(resources, 'node'));
  execFileSync('tar', ['-czf', join(resources, archive), '-C', packed, 'node']);
  await writeFile(join(resources, 'node/VERSION'), '1');

  await writeFile(slow(), '');
  await startApp();
  await expect.poll(() => running('--strip-components=')).not.toEqual([]);
  process.kill(computer.pid, 'SIGKILL');
  await rm(slow());
  await startApp();
  await startTask(page, '接着来');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const runtimes = join(computer.dataDir, 'pelvoDevuDebug/runtime');
  expect(await readdir(runtimes)).toEqual(['.version', 'node']);
  expect(await readFile(join(runtimes, 'node', required[0]!), 'utf8')).toBe('#!/bin/sh\n');
});
