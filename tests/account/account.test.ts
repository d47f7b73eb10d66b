import { existsSync } from 'node:fs';
import { mkdir, readFile, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Locator } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { audit } from '../support/audit.ts';
import { DIALECTS } from '../support/dialects.ts';
import { computer, control, page, restartApp, setUpJourney, startApp } from '../support/journey.ts';
import { approve, askToSignIn, authorize, headline, signIn, startTask } from '../support/person.ts';

declare const zarn: ZarnApi;

/** Moves the only user's files to where versions without accounts kept them. */
async function restoreSingleUserLayout(dataDir: string): Promise<void> {
  const users = join(dataDir, 'users');
  const [user = ''] = await readdir(users);
  for (const name of await readdir(join(users, user))) {
    if (name !== 'secure-store') await rename(join(users, user, name), join(dataDir, name));
  }
  await rm(users, { recursive: true });
  await rm(join(dataDir, 'migrations.json'));
}

/** Asks the cloud until it refuses the sign-in: the last credential may still be valid for a second. */
async function waitForExpiredSignIn(): Promise<Locator> {
  const prompt = page.getByRole('dialog', { name: '登录状态已过期' });
  const askCloud = async () => {
    await page.evaluate(() => zarn.skills.checkUpdatesNow());
    return prompt.isVisible();
  };
  await expect.poll(askCloud).toBe(true);
  return prompt;
}

describe.each(DIALECTS.slice(0, 2))('$dialect dialect', ({ dialect, env }) => {
  const usualTest = test.runIf(dialect === 'usual');
  setUpJourney({ app: 'signed-out', prepare: async () => env });

  test('a user signs in, stays signed in after a restart, and their data is hidden from the next account', async () => {
    const loginButton = () => page.getByRole('button', { name: '登录 Quendra 账号' });

    await loginButton().click();
    await page.getByText('请先选择接入区域').waitFor();
    await page.getByText('现网').click();
    await loginButton().click();
    await page.getByRole('alert').filter({ hasText: '同意' }).waitFor();

    // Closing the authorization page isn't an error.
    const opened = page.context().waitForEvent('page');
    await askToSignIn(page);
    await (await opened).close();
    await loginButton().waitFor();
    expect(await page.getByRole('alert').count()).toBe(0);

    await signIn(page);
    await startTask(page, '第一个账号的任务');
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    await restartApp();
    await page.getByText('第一个账号的任务').first().waitFor();
    expect(await loginButton().count()).toBe(0);

    await computer.closeWindow(page);
    await restoreSingleUserLayout(join(computer.dataDir, 'pelvoDevuDebug'));
    await startApp();
    await page.getByText('第一个账号的任务').first().waitFor();

    await page.getByRole('button', { name: '账号：林晓' }).click();
    await page.getByRole('menuitem', { name: '退出登录' }).click();
    await page.getByRole('button', { name: '确认退出' }).click();
    await signIn(page, 'other');
    await startTask(page, '第二个账号的任务');
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    expect(await page.getByText('第一个账号的任务').count()).toBe(0);
  });

  usualTest('a revoked sign-in blocks the window until the user signs in again', async () => {
    await page.getByRole('button', { name: /^账号：/ }).click();
    await page.getByRole('menuitem', { name: '退出登录' }).click();
    await page.getByRole('button', { name: '确认退出' }).click();
    // The next start then needs a new credential.
    control.credentialSeconds = 1;
    await signIn(page, 'other');
    await computer.closeWindow(page);
    control.refuseAccessTokens = true;
    await startApp();
    const prompt = await waitForExpiredSignIn();
    await audit('expired sign-in');

    control.refuseAccessTokens = false;
    await authorize(page, 'other', () => prompt.getByRole('button', { name: '重新登录' }).click());
    await prompt.waitFor({ state: 'detached' });
    await page.getByText('第二个账号的任务').first().waitFor();
  });

  usualTest('a task that waits for an approval goes on after the user has signed in again', async () => {
    await startTask(page, '写文件：续写.md');
    await page.getByTestId('approval-card').waitFor();
    control.refuseAccessTokens = true;
    const prompt = await waitForExpiredSignIn();
    // The sign-in page still knows the account.
    await authorize(page, 'first', async () => {
      await prompt.getByRole('button', { name: '重新登录' }).click();
      // Not before, or the next request might end the question.
      Object.assign(control, { refuseAccessTokens: false, credentialSeconds: 7 * 24 * 3600 });
    });
    await prompt.waitFor({ state: 'detached' });
    await approve(page);
    await headline(page).filter({ hasText: '已完成' }).waitFor();
  });

  usualTest(
    "signing out deletes the tasks if the user asks for it, and the next sign-in page doesn't offer their account",
    async () => {
      await page.getByRole('button', { name: /^账号：/ }).click();
      await page.getByRole('menuitem', { name: '退出登录' }).click();
      await page.getByRole('checkbox', { name: '同时删除本机数据' }).check();
      const converted = join(computer.dataDir, 'pelvoDevuDebug/preview-docx-cache');
      const logPack = join(computer.dataDir, 'pelvoDevuDebug/feedback/pelvodevu-logs-1.zip');
      for (const folder of [converted, dirname(logPack)]) await mkdir(folder, { recursive: true });
      await writeFile(logPack, '续写');
      expect(await computer.log()).toContain('续写');
      await page.getByRole('button', { name: '确认退出' }).click();
      await page.getByRole('button', { name: '登录 Quendra 账号' }).waitFor();
      expect(existsSync(converted)).toBe(false);
      expect(await computer.log()).not.toContain('续写');
      expect(await readFile(logPack, 'utf8')).toBe('');
      process.kill(computer.pid, 'SIGKILL');
      await startApp();
      await signIn(page);
      await page.getByText('第一个账号的任务').first().waitFor();

      await page.getByRole('button', { name: /^账号：/ }).click();
      await page.getByRole('menuitem', { name: '退出登录' }).click();
      await page.getByRole('button', { name: '确认退出' }).click();
      await signIn(page, 'other');
      await page.getByText('还没有任务').waitFor();
    },
  );
});
