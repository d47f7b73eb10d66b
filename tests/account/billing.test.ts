import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { BILLING_PATHS } from '../../dev/cloud/billing.ts';
import { computer, control, fakeProgram, page, restartApp, setUpJourney, startApp } from '../support/journey.ts';
import { ask, headline, startTask } from '../support/person.ts';

setUpJourney({
  // Fake browser that records the URL it is asked to open.
  prepare: () => fakeProgram('xdg-open', `echo "$1" > "${computer.dir}/opened"`),
});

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

test('with no balance, a task is rejected, its draft is kept, and the user can buy a membership', async ({ skip }) => {
  skip(process.platform !== 'linux');
  control.points = 0;
  // The page of a refused task closes at once.
  await page.getByRole('button', { name: '新建任务' }).click();
  await ask(page, '没有点数的任务');
  await page.getByText('点数余额不足，购买会员后即可继续使用').waitFor();
  expect(endsOf('没有点数的任务')).toEqual(['NEW']);
  await page.getByTestId('chat-purchase-membership').click();

  const membership = page.getByTestId('membership');
  await membership.getByText('季度总结怎么写').waitFor();
  await membership.getByText('暂无生效套餐包').waitFor();
  await membership.getByRole('button', { name: '购买' }).click();
  const opened = () => readFile(join(computer.dir, 'opened'), 'utf8').catch(() => '');
  await expect.poll(opened).toContain('&uid=260086000111');
  await fetch((await opened()).trim(), { method: 'POST' });
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await membership.getByText('专业会员 · 连续包月').waitFor();
  await membership.getByText('到期日期: 2030-01-31').waitFor();
  await page.keyboard.press('Escape');
  expect(await page.getByRole('button', { name: '订阅会员' }).count()).toBe(0);

  expect(await page.getByRole('textbox', { name: '任务描述' }).textContent()).toBe('没有点数的任务');
  await page.getByRole('textbox', { name: '任务描述' }).click();
  await page.keyboard.press('Enter');
  await cost().waitFor();
});

test('an unresponsive billing service delays a turn by only a few seconds', async () => {
  control.delays[BILLING_PATHS.taskStatus] = 60_000;
  await ask(page, '计费服务没有回应');
  await expect.poll(() => page.getByTestId('chat-answer').count(), { timeout: 30_000 }).toBe(2);
  await headline(page).filter({ hasText: '已完成' }).waitFor();

  // The next turn doesn't wait for the service, which then replies that the points are used up.
  control.delays[BILLING_PATHS.taskStatus] = 2000;
  const { points } = control;
  control.points = 0;
  await ask(page, '慢慢说 点数用完');
  await page.getByText('点数余额不足，购买会员后即可继续使用').waitFor();
  await page.getByRole('button', { name: '停止' }).waitFor({ state: 'detached' });
  Object.assign(control, { delays: {}, points });
});

test('a turn interrupted by quitting or killing the app is reported exactly once', async () => {
  await startTask(page, '慢慢说 一');
  await page.getByTestId('chat-answer').waitFor();
  await computer.closeWindow(page);
  expect(endsOf('慢慢说 一')).toEqual(['NEW', 'FAILED']);

  await startApp();
  await startTask(page, '慢慢说 二');
  await page.getByTestId('chat-answer').waitFor();
  process.kill(computer.pid, 'SIGKILL');
  await startApp();
  await expect.poll(() => endsOf('慢慢说 二')).toEqual(['NEW', 'FAILED']);
  await page.getByText('季度总结怎么写').first().click();
  await cost().filter({ hasText: '点数消耗 6' }).waitFor();
  await restartApp();
  await account().filter({ hasText: '点数' }).waitFor();
  expect(endsOf('慢慢说 二')).toEqual(['NEW', 'FAILED']);
  expect(endsOf('慢慢说 一')).toEqual(['NEW', 'FAILED']);
});
