/*
 * Tests the page of scheduled tasks for the cloud computer against the development cloud. Besides
 * clicking through the interface, the tests reach behind it in two ways: they query the cloud's
 * jobs and runs directly, to prepare them or to see what really arrived, and they set faults that
 * change how the cloud responds to the app. A fault is set just before the step that should meet
 * it and, where later steps need a working cloud, cleared again.
 */
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { ACCOUNTS } from '../../dev/cloud/accounts.ts';
import { audit } from '../support/audit.ts';
import { computer, control, page, setUpJourney } from '../support/journey.ts';
import { ask, headline } from '../support/person.ts';
import {
  button,
  card,
  chooseFromCard,
  editor,
  history,
  openTasksPage,
  pick,
  save,
  startNewTask,
} from './tasks-page.ts';

declare const zarn: ZarnApi;

setUpJourney();

/**
 * Goes straight to the cloud as the first account, past the app. The result is there at once,
 * without a promise, and callers cast it to the shape that their action returns.
 */
const queryCloud = (query: Record<string, unknown>) => computer.development.cloud.cron.query(ACCOUNTS[0]!.uid, query);
const cloudJobs = () => (queryCloud({ action: 'list' }) as { jobs: object[] }).jobs;

test('a cloud task is created, renamed, switched off, run and deleted', async () => {
  await openTasksPage('云电脑');
  await startNewTask('盯盘', '列出新的文件');
  await editor().getByText('按间隔').click();
  // From 18 to 09 the end lies before the start, so the form must refuse to save. Changing only
  // the start to 07 then makes the range valid.
  await pick('开始时间', '18');
  await pick('结束时间', '09');
  await button('保存').click();
  await page.getByText('结束时间须晚于开始时间').waitFor();
  await pick('开始时间', '07');
  await save();
  await card('盯盘').getByText('每天 7点-9点 每1小时').waitFor();

  await chooseFromCard('盯盘', '编辑');
  await editor().getByLabel('任务名称').fill('早盘');
  await save();
  await card('早盘').getByRole('switch', { name: '已启用' }).click();
  // The stored name carries the kind of schedule as a suffix, which the exact heading further down
  // shows to be hidden from the user. Hours 7 to 9 in steps of 1 become "7-9/1", due at 7, 8 and
  // 9.
  await expect
    .poll(cloudJobs)
    .toMatchObject([{ name: '早盘 [zarn:interval]', enabled: false, schedule: { expr: '0 7-9/1 * * *' } }]);

  await card('早盘').getByRole('button', { name: '立即执行' }).click();
  await page.getByText('已开始执行，结果会推送到任务对话').waitFor();
  await button('全部运行记录').click();
  // The click waits until a successful run of this task is listed, so the run has finished before
  // its details are opened.
  await history()
    .getByRole('listitem')
    .filter({ hasText: '成功' })
    .filter({ hasText: '早盘' })
    .getByRole('button')
    .click();
  const detail = page.getByRole('dialog', { name: '运行记录详情' });
  await detail.getByRole('heading', { name: '早盘', exact: true }).waitFor();
  await audit('run detail');
  await page.keyboard.press('Escape');
  await detail.waitFor({ state: 'detached' });
  await history().getByRole('button', { name: '关闭' }).click();

  await chooseFromCard('早盘', '删除');
  await button('确认删除').click();
  await page.getByText('还没有定时任务').waitFor();
  expect(cloudJobs()).toEqual([]);
});

test('the list reads all pages, and a failure shows a hint or keeps the form', async () => {
  // With two tasks to a page, the three below need a second request, and a list that stopped after
  // the first would show two cards.
  control.cloudAgent.cronPageSize = 2;
  for (const name of ['甲', '乙', '丙']) {
    queryCloud({
      action: 'add',
      params: { job: { name, payload: { message: '你好' }, schedule: { kind: 'every', everyMs: 172_800_000 } } },
    });
  }
  control.cloudAgent.cronFault = 'error-code';
  // Going to the other computer's tasks first means that the cloud's list is loaded while the
  // fault is in force.
  await openTasksPage('我的电脑');
  await openTasksPage('云电脑');
  await page.getByText('云电脑环境正在准备中，请稍后重试。').waitFor();
  control.cloudAgent.cronFault = undefined;
  await button('重试').click();
  await expect.poll(() => page.getByTestId('task-card').count()).toBe(3);

  await button('甲').click();
  // The interval of 172,800,000 ms is twice the 86,400,000 ms of a day, hence "every 2 days".
  await editor().getByText('当前频率：每2天').waitFor();
  await editor().getByLabel('任务名称').fill('丁');
  // The refused save must leave the form open with what was typed, because the next save goes
  // ahead without filling in the name again.
  control.cloudAgent.cronFault = 'refuse';
  await button('保存').click();
  await editor().getByRole('alert').waitFor();
  control.cloudAgent.cronFault = undefined;
  await save();
  await card('丁').getByText('每2天').waitFor();

  // The switch moves at once, and back if there is no response.
  control.cloudAgent.cronFault = 'silent';
  await card('丁').getByRole('switch', { name: '已启用' }).click();
  await card('丁').getByRole('switch', { name: '已停用' }).waitFor();
  // The switch goes back only after the app has stopped waiting for the cloud, which is why this
  // step gets so much time.
  await card('丁').getByRole('switch', { name: '已启用' }).waitFor({ timeout: 40_000 });
  control.cloudAgent.cronFault = undefined;
});

test('the cloud agent creates a task, which fires when it is due', async () => {
  await button('新建').click();
  await page.getByRole('menuitem', { name: '通过对话创建' }).click();
  await page.getByTestId('composer-input').filter({ hasText: '创建定时任务：' }).waitFor();
  await ask(page, '每天整理邮件');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // Moves the cloud's idea of now ahead by 86,400,000 ms, one day. A daily task at 09:00 comes due
  // within that span at whatever hour the test runs.
  computer.development.cloud.cron.fireDue(Date.now() + 86_400_000);
  await openTasksPage('云电脑');
  await card('整理邮件').getByText('每天 09:00').waitFor();
  await chooseFromCard('整理邮件', '运行记录');
  await history().getByRole('listitem').filter({ hasText: '成功' }).waitFor();
  await history().getByRole('button', { name: '关闭' }).click();
});

test('a task that still shows as running asks before another run, and a long history loads in steps', async () => {
  const schedule = { kind: 'every', everyMs: 172_800_000 };
  const add = (name: string, message: string) =>
    (queryCloud({ action: 'add', params: { job: { name, payload: { message }, schedule } } }) as { id: string }).id;
  const [slow, quick] = [add('值守', '慢慢说'), add('点名', '你好')];
  await openTasksPage('我的电脑');
  await openTasksPage('云电脑');
  const runNow = () => card('值守').getByRole('button', { name: '立即执行' }).click();
  // Counts the runs in the cloud itself, so it shows whether a click really started one, whatever
  // the page displays.
  const runs = () => (queryCloud({ action: 'runs', jobId: slow }) as { entries: object[] }).entries.length;
  await runNow();
  await expect.poll(runs).toBe(1);
  // The first run is still going, so this click must only ask. Cancelling leaves the count at 1,
  // and confirming the second time raises it to 2.
  await runNow();
  const dialog = page.getByRole('dialog', { name: '立即执行' });
  await dialog.getByText('任务「值守」的上一轮仍显示为执行中').waitFor();
  await dialog.getByRole('button', { name: '取消' }).click();
  await runNow();
  await dialog.getByRole('button', { name: '仍要执行' }).click();
  await expect.poll(runs).toBe(2);
  // Without the list of runs the app cannot tell that one is still going, so this click starts the
  // third run with no question.
  control.cloudAgent.cronFault = 'no-runs';
  await runNow();
  await expect.poll(runs).toBe(3);
  control.cloudAgent.cronFault = undefined;

  // The history shows 20 runs at a time. With 21 there is exactly one more to load, after which
  // the button has to disappear.
  for (let count = 0; count < 21; count += 1) queryCloud({ action: 'run', jobId: quick });
  control.cloudAgent.cronFault = 'error-code';
  await chooseFromCard('点名', '运行记录');
  await history().getByText('运行记录加载失败').waitFor();
  control.cloudAgent.cronFault = undefined;
  // The history keeps asking, without a click.
  const rows = history().getByRole('listitem');
  await rows.first().waitFor();
  await expect.poll(() => rows.count()).toBe(20);
  await button('加载更多').click();
  await expect.poll(() => rows.count()).toBe(21);
  await button('加载更多').waitFor({ state: 'detached' });
  await history().getByRole('button', { name: '关闭' }).click();
});

test('a query that times out disturbs no chat turn', async () => {
  await button('新建').click();
  await page.getByRole('menuitem', { name: '通过对话创建' }).click();
  await page.getByTestId('home-page').waitFor();
  control.cloudAgent.cronFault = 'silent';
  const expectTimeout = async () => {
    // Catching the error inside the page turns it into a plain string, so that evaluate succeeds
    // and the message can be checked here.
    const failure = await page.evaluate(() => zarn.cron.list('cloud-pc').catch((error: Error) => error.message));
    expect(failure).toContain('云端定时任务 list 查询超时');
  };
  await expectTimeout();
  // Makes sure that the query has left no connection behind before the next turn begins.
  await expect.poll(() => computer.development.cloud.peers.cloudAgent.size).toBe(0);
  // This turn's last frame has no id, so it is only recognised if nothing else is in flight.
  await ask(page, '无号结束');
  await headline(page).filter({ hasText: '已完成' }).waitFor();

  await ask(page, '慢慢说');
  await page.getByText('第 1 秒').waitFor();
  // The query times out while the answer is being written. That the answer goes on to second 20
  // and still counts as being generated shows that only the query was given up.
  await expectTimeout();
  await page.getByText('第 20 秒').waitFor();
  await headline(page).filter({ hasText: '正在生成' }).waitFor();
});
