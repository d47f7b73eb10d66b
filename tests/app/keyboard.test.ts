import { expect, test } from 'vitest';
import { environmentIs } from '../support/cloud-tasks.ts';
import { control, page, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

setUpJourney();

const button = (name: string) => page.getByRole('button', { name, exact: true });
const composer = () => page.getByTestId('composer-input');
const focused = () => page.evaluate(() => document.activeElement?.ariaLabel ?? document.activeElement?.textContent);
const completed = () => headline(page).filter({ hasText: '已完成' }).waitFor();

test('a control that is disabled while it works has the focus again afterwards', async () => {
  for (const environment of ['云端', '本地'] as const) {
    await page.getByTestId('composer-environment').press('Enter');
    await page.getByRole('menuitem', { name: environment }).press('Enter');
    await environmentIs(page, environment);
    await expect.poll(focused).toBe(`运行环境：${environment}`);
  }

  await button('设置').press('Enter');
  await button('网络').press('Enter');
  await page.getByLabel('连接测试').fill('no-such-host.invalid');
  await page.keyboard.press('Enter');
  // The page behind the dialog stays.
  await page.keyboard.press('Control+n');
  await page.getByText('找不到主机').waitFor();
  await page.keyboard.type('/');
  expect(await page.getByLabel('连接测试').inputValue()).toBe('no-such-host.invalid/');

  // The button is still disabled when the dialog opens.
  control.updateVersion = '99.1.0';
  await button('关于').press('Enter');
  await button('检查更新').press('Enter');
  await button('以后再说').press('Enter');
  await expect.poll(focused).toBe('检查更新');
  await page.getByRole('dialog').getByRole('button', { name: '关闭' }).press('Enter');
});

test('an answer to a question is not left in the composer as well', async () => {
  await startTask(page, '交给专家 nobody');
  await page.getByLabel('自定义回答').fill('直接写吧');
  await page.getByTestId('dynamic-expert-no-plan-continue').click();
  await completed();
  expect(await composer().innerText()).not.toContain('直接写吧');

  const focusedCard = page.locator('[data-testid="ask-user-card"]:focus');
  await startTask(page, '提问');
  await button('下一题').first().press('Enter');
  // The button is disabled at the first question, and the user goes on with the card's keys.
  await button('上一题').press('Enter');
  await focusedCard.waitFor();
  await page.keyboard.press('1');
  await page.keyboard.press('Enter');
  await page.getByText('2 / 3').waitFor();
  expect(await focusedCard.count()).toBe(1);
});

test('the focus goes on to the composer when a button there disappears', async () => {
  const isInComposer = () => page.locator('[data-testid="composer-input"]:focus').waitFor();
  await startTask(page, '慢');
  await page.getByTestId('composer-stop').waitFor();
  for (const name of ['删除', '停止当前工作并发送']) {
    await ask(page, '慢');
    const queued = page.getByTestId('composer-queue').getByRole('button', { name: `${name}排队的消息：慢` });
    await queued.waitFor();
    // After a click and after a message, the composer takes the focus a moment later.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
    await queued.press('Enter');
    if (name === '删除') await page.getByRole('dialog').getByRole('button', { name }).press('Enter');
    await page.getByTestId('composer-queue').waitFor({ state: 'detached' });
    await isInComposer();
  }
  await page.getByTestId('composer-stop').press('Enter');
  await headline(page).filter({ hasText: '已停止' }).waitFor();
  await isInComposer();
});

test('the focus follows what is opened and closed in the dock', async () => {
  await startTask(page, '写文件：汇总.md');
  await approve(page);
  await completed();
  await page.getByTestId('file-card').press('Enter');
  await button('关闭 汇总.md').press('Enter');
  await expect.poll(focused).toBe('新建标签页');
  await button('工作空间文件').press('Enter');
  await expect.poll(focused).toBe('工作空间文件');
  expect(await page.locator('[role="tab"]:focus').count()).toBe(1);

  await ask(page, '慢');
  await page.getByRole('tab').click();
  await page.getByTestId('composer-stop').click();
  await headline(page).filter({ hasText: '已停止' }).waitFor();
  expect(await page.locator('[role="tab"]:focus').count()).toBe(1);
});

test('the focus goes on to the page that a button leads to', async () => {
  await page.getByRole('link', { name: '技能' }).press('Enter');
  await button('已安装').press('Enter');
  await expect.poll(focused).toBe('已安装的技能');
  await button('返回技能市场').press('Enter');
  await expect.poll(focused).toBe('技能');
  expect(await page.locator('h1:focus').count()).toBe(1);
});

test('a double Enter on a suggested task does not send it unread', async () => {
  await button('新建任务').press('Enter');
  await button('文档处理').press('Enter');
  await button('写工作周报').press('Enter');
  await composer().press('Enter');
  expect(await composer().innerText()).toContain('周报');
  await page.keyboard.type('!');
  expect(await composer().innerText()).toContain('!');
});
