import { chmod, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { BILLING_PATHS } from '../../dev/cloud/billing.ts';
import type { CloudControl } from '../../dev/cloud/control.ts';
import { TestComputer } from '../support/application.ts';
import { ask, headline, signIn, startTask } from '../support/person.ts';

let computer: TestComputer;
let control: CloudControl;
let env: NodeJS.ProcessEnv;
let page: Page;
beforeAll(async () => {
  computer = await TestComputer.create();
  control = computer.development.cloud.control;
  // Fake browser that records the URL it is asked to open.
  await writeFile(join(computer.dir, 'xdg-open'), `#!/bin/sh\necho "$1" > "${computer.dir}/opened"\n`);
  await chmod(join(computer.dir, 'xdg-open'), 0o755);
  env = { PATH: `${computer.dir}:${process.env.PATH}` };
  page = await computer.start(env);
  await signIn(page);
});
afterAll(() => computer.dispose());

const account = () => page.getByRole('button', { name: '账号：林晓' });
const cost = () => page.getByTestId('chat-round-cost');
const endsOf = (query: string) => {
  const { traceId } = control.taskReports.findLast((report) => report.query === query)!;
  return control.taskReports.filter((report) => report.traceId === traceId).map(({ status }) => status);
};

test('a finished turn shows its cost and updates the balance', async () => {
  await account().filter({ hasText: '1,200 点数' }).waitFor();
  await startTask(page, '季度总结怎么写');
  await cost().filter({ hasText: '点数消耗 6' }).waitFor();
  await account().filter({ hasText: '1,194 点数' }).waitFor();
  expect(endsOf('季度总结怎么写')).toEqual(['NEW', 'FINISH']);
});

test('with no balance, a task is rejected, its draft is kept, and the user can buy a membership', async () => {
  control.points = 0;
  await startTask(page, '没有点数的任务');
  await page.getByText('点数余额不足，购买会员后即可继续使用').waitFor();
  expect(endsOf('没有点数的任务')).toEqual(['NEW']);
  await page.getByTestId('chat-purchase-membership').click();

  const membership = page.getByTestId('membership');
  await membership.getByText('季度总结怎么写').waitFor();
  await membership.getByRole('button', { name: '购买' }).click();
  const opened = () => readFile(join(computer.dir, 'opened'), 'utf8').catch(() => '');
  await expect.poll(opened, { timeout: 10_000 }).toContain('&uid=260086000111');
  await fetch((await opened()).trim(), { method: 'POST' });
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await membership.getByText('专业会员', { exact: true }).waitFor();
  await membership.getByText('到期日期: 2030-01-31').waitFor();
  await page.keyboard.press('Escape');
  expect(await page.getByRole('button', { name: '订阅会员' }).count()).toBe(0);

  expect(await page.getByRole('textbox', { name: '任务描述' }).textContent()).toBe('没有点数的任务');
  await page.getByRole('textbox', { name: '任务描述' }).press('Enter');
  await cost().waitFor();
});

test('an unresponsive billing service delays a turn by only a few seconds', async () => {
  control.delays[BILLING_PATHS.taskStatus] = 60_000;
  const started = Date.now();
  await ask(page, '计费服务没有回应');
  await expect.poll(() => page.getByTestId('chat-answer').count(), { timeout: 15_000 }).toBe(2);
  expect(Date.now() - started).toBeLessThan(10_000);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  control.delays = {};
});

test('a turn interrupted by quitting or killing the app is reported exactly once', async () => {
  await startTask(page, '慢慢说 一');
  await page.getByTestId('chat-answer').waitFor();
  await computer.closeWindow(page);
  expect(endsOf('慢慢说 一')).toEqual(['NEW', 'FAILED']);

  page = await computer.start(env);
  await startTask(page, '慢慢说 二');
  await page.getByTestId('chat-answer').waitFor();
  process.kill(computer.pid, 'SIGKILL');
  page = await computer.start(env);
  await expect.poll(() => endsOf('慢慢说 二'), { timeout: 15_000 }).toEqual(['NEW', 'FAILED']);
  await page.getByText('季度总结怎么写').first().click();
  await cost().filter({ hasText: '点数消耗 6' }).waitFor();
  await computer.closeWindow(page);
  page = await computer.start(env);
  await account().filter({ hasText: '点数' }).waitFor();
  expect(endsOf('慢慢说 二')).toEqual(['NEW', 'FAILED']);
  expect(endsOf('慢慢说 一')).toEqual(['NEW', 'FAILED']);
});
