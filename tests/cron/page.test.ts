/*
 * Drives the scheduled-task page of the running application: tasks are created, switched, run,
 * edited and deleted by hand, by the agent and from a phone. The tests share one application and
 * its data, so they must run in order: the first makes 晨报, which the second runs, and 喝水 passes
 * from the refusal test to the one that deletes it. Actions go through the page helpers, while
 * outcomes are often read back through the bridge or from files on disk. The last test damages the
 * gateway's data, so a test that needs a working gateway belongs before it.
 */
import { readFile, readdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { PhoneLink } from '../../dev/cloud/phone/page/phone-link.ts';
import { audit, auditPopup } from '../support/audit.ts';
import { computer, control, page, setUpJourney, startApp } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { ask, headline } from '../support/person.ts';
import { openPhone } from '../support/phone.ts';
import { processesOf } from '../support/processes.ts';
import {
  button,
  card,
  chooseFromCard,
  editor,
  history,
  openTasksPage,
  pick,
  save,
  soon,
  startNewTask,
} from './tasks-page.ts';

/**
 * These two exist in the browser pages, not in the test process. The declarations give types to
 * the callbacks passed to evaluate; used outside such a callback, the names would throw a
 * ReferenceError.
 */
declare const zarn: ZarnApi;
declare const phoneLink: PhoneLink;

setUpJourney();

/**
 * Gives undefined when no task has the name, which is what the tests of deletion poll for. The
 * search runs in the test process, because a callback in the page couldn't see the argument.
 */
const taskNamed = async (wanted: string) =>
  (await page.evaluate(() => zarn.cron.list())).find(({ name }) => name === wanted);
const completed = () => headline(page).filter({ hasText: '已完成' }).waitFor();

/** Returns the text of everything that the agent has stored about its sessions. */
async function agentRecords(): Promise<string> {
  const entries = await readdir(join(computer.dataDir, 'pelvoDevuDebug/users'), {
    recursive: true,
    withFileTypes: true,
  });
  const files = entries.filter((entry) => entry.isFile() && entry.parentPath.includes('sessions'));
  // A file may vanish between the listing and the reading. It then counts as empty, so that a poll
  // goes on instead of failing.
  const read = files.map(({ parentPath, name }) => readFile(join(parentPath, name), 'utf8').catch(() => ''));
  return (await Promise.all(read)).join('\n');
}

test('a task is created in the dialog, and switched off and on', async () => {
  await openTasksPage();
  await page.getByText('还没有定时任务').waitFor();
  await audit('no tasks');
  // The name is left empty so that the first attempt to save is refused. Choosing a suggested name
  // must then remove the complaint.
  await startNewTask('', '汇总昨天的新文件');
  await button('保存').click();
  const complaint = editor().getByText('请填写任务名称');
  await complaint.waitFor();
  await button('AI 生成任务名').click();
  await button('↻ 换一批').waitFor();
  await editor().locator('[aria-live] button').first().click();
  await complaint.waitFor({ state: 'detached' });
  expect(await editor().getByLabel('任务名称').inputValue()).not.toBe('');
  // A suggested name can't be foreseen, and later tests find the task by this one.
  await editor().getByLabel('任务名称').fill('晨报');
  await pick('小时', '08');
  await pick('分钟', '30');
  // A click on a chosen day takes it out. All seven are chosen at first, so five remain, and the
  // card sums them up as workdays.
  for (const day of ['周六', '周日']) await button(day).click();
  for (const note of ['只在 PelvoDevu 运行时执行', '助手有完全访问权限，不会询问你', '任务在自己的文件夹里工作'])
    await editor().getByText(note).waitFor();
  await audit('editor');
  await editor().getByRole('combobox', { name: '小时' }).click();
  await page.getByRole('listbox').waitFor();
  await auditPopup('hour list', page.getByRole('listbox'));
  await save();
  await card('晨报').getByText('每个工作日 08:30').waitFor();

  // Each pair holds the label of the switch before the click and the state expected after it. The
  // order matters: the second label appears only once the first click has worked, and the task
  // ends up enabled for the next tests.
  for (const [from, enabled] of [
    ['已启用', false],
    ['已停用', true],
  ] as const) {
    await card('晨报').getByRole('switch', { name: from }).click();
    await expect.poll(() => taskNamed('晨报')).toMatchObject({ enabled });
  }
  await expect.poll(() => control.analyticsReports.map(({ cd }) => cd).join()).toContain('off_click');
});

test('a run shows in the history and leads to its conversation, where a question knows the task', async () => {
  const runNow = () => card('晨报').getByRole('button', { name: '立即执行' }).click();
  // The model must be held before the run starts. Otherwise the run could end before the second
  // click, which would then start another run instead of showing the dialog.
  const answer = holdModel();
  await runNow();
  await page.getByText('已开始执行，结果会推送到任务对话').waitFor();
  // The array must match in length too, so this also shows that the click has started exactly one
  // run.
  await expect.poll(() => page.evaluate(() => zarn.cron.listRuns())).toMatchObject([{ active: true }]);
  await runNow();
  await page.getByRole('dialog', { name: '任务执行中' }).waitFor();
  await button('进入对话').click();
  answer();
  await completed();

  await openTasksPage();
  await chooseFromCard('晨报', '运行记录');
  const run = history().getByRole('listitem').filter({ hasText: '成功' }).getByRole('button');
  await run.hover();
  await page.getByRole('tooltip').getByText('耗时').waitFor();
  // The tooltip must stay while the pointer moves onto it, and go on Escape although the pointer
  // is still there.
  await page.getByRole('tooltip').hover();
  await page.keyboard.press('Escape');
  await page.getByRole('tooltip').waitFor({ state: 'detached' });
  await audit('history');
  await run.click();
  await page.getByTestId('chat-user').filter({ hasText: '汇总昨天的新文件' }).waitFor();
  // Leaving at once is not undone, even if the code of the next page loads slowly.
  await page.route('**/experts-page*.js', async (route) => {
    await delay(3000);
    await route.continue();
  });
  await page.getByRole('navigation', { name: '页面' }).getByRole('link', { name: '专家' }).click();
  await page.getByRole('heading', { name: '专家中心' }).waitFor();
  await page.goBack();

  await ask(page, '结果再短一点');
  // The dot doesn't match a line break, so the context, the name of the task, the number of runs
  // and the question must stand in this order in one line of the records.
  await expect.poll(agentRecords).toMatch(/【定时任务上下文】.*任务名称：晨报.*共取 1 条.*结果再短一点/);
  await page.reload();
  await page.getByTestId('chat-user').filter({ hasText: '结果再短一点' }).waitFor();
  // One message is the prompt of the run, the other the question. Waiting for both also makes the
  // next check meaningful, as count doesn't wait and would find nothing on a page that is still
  // loading.
  await expect.poll(() => page.getByTestId('chat-user').count()).toBe(2);
  expect(await page.getByText('定时任务上下文').count()).toBe(0);
});

test('the user learns that the folder of a task was renamed while the application was closed', async () => {
  await openTasksPage();
  await startNewTask('日志', '续写日志');
  await save();
  const root = join(computer.dataDir, 'Documents/PelvoDevu工作空间');
  // The folder whose name sorts last is taken for that of the task just created.
  const folder = join(root, (await readdir(root)).toSorted().at(-1)!);
  await computer.closeWindow(page);
  await rename(folder, join(root, '归档'));
  await startApp();
  // The message names the old path, not 归档: the task keeps the path it had and doesn't follow the
  // renamed folder.
  await page.getByText(`定时任务「日志」的文件夹已不在原处，可能被改名或移走。任务今后使用「${folder}」`).waitFor();
  await openTasksPage();
  await chooseFromCard('日志', '删除');
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await card('日志').waitFor({ state: 'detached' });
});

test('the agent creates a monthly task, which stays monthly when it is renamed', async () => {
  await openTasksPage();
  await button('新建').click();
  await page.getByRole('menuitem', { name: '通过对话创建' }).click();
  await page.getByTestId('composer-input').filter({ hasText: '创建定时任务：' }).waitFor();
  await ask(page, '每月整理发票');
  const approval = page.getByTestId('approval-card');
  for (const shown of ['整理发票', '每月1日 09:00', '助手有完全访问权限，不会询问你'])
    await approval.getByText(shown).first().waitFor();
  expect(await approval.getByText('记住').count()).toBe(0);
  // A phone may still offer to remember the answer.
  await page.evaluate(async () => {
    for (const { id } of await zarn.approvals.list()) await zarn.approvals.resolve(id, '会话内记住');
  });
  await completed();
  await expect.poll(() => taskNamed('整理发票')).toMatchObject({ source: 'chat', enabled: true });
  // The agent doesn't ask again, so nobody has seen what this one does.
  await ask(page, '创建定时任务：清空回收站');
  await page.getByText('定时任务「清空回收站」由助手创建或修改，尚未启用').waitFor();
  expect(await taskNamed('清空回收站')).toMatchObject({ enabled: false });
  // The reports are joined with line breaks, which the dot doesn't match, so both parts must come
  // from the same report.
  await expect.poll(() => control.analyticsReports.map(({ cd }) => cd).join('\n')).toMatch(/"aid":"create".*整理发票/);

  await openTasksPage();
  // A locator is looked up anew at each use, so this one can wait for the notice now and for its
  // removal after the switch is clicked.
  const withheld = card('清空回收站').getByText('由助手创建或修改，尚未启用');
  await withheld.waitFor();
  await chooseFromCard('整理发票', '编辑');
  await editor().getByText('当前频率：每月1日 09:00').waitFor();
  // Only the name is changed. The form must hand back the monthly schedule as it was, though it is
  // shown just as the current frequency.
  await editor().getByLabel('任务名称').fill('月度报销');
  await save();
  await card('月度报销').getByText('每月1日 09:00').waitFor();
  await audit('tasks');
  await card('清空回收站').getByRole('switch').click();
  await withheld.waitFor({ state: 'detached' });
  await page.getByRole('searchbox').fill('发票');
  await card('晨报').waitFor({ state: 'detached' });
  // The next test looks for cards without opening this page again, so a filter left in place would
  // hide the task that the phone adds.
  await button('清空').click();
});

test('the phone lists, adds, runs and removes tasks of this computer', async () => {
  const phone = await openPhone();
  await phone.getByText('定时任务', { exact: true }).first().click();
  const rows = phone.getByRole('list', { name: '定时任务' }).getByRole('listitem');
  for (const name of ['晨报', '月度报销']) await rows.filter({ hasText: name }).waitFor();
  // Hides the imported function of the same name: this one sends a query to the first computer
  // that the phone knows, not a message to the agent.
  const ask = (query: object) =>
    phone.evaluate((sent) => phoneLink.queryTasks(phoneLink.getState().computers[0]!.deviceId, sent), query);
  // 86,400,000 ms are 24 hours, so the task doesn't come due during the test and the one run in
  // its history is the one asked for below.
  const at = new Date(Date.now() + 86_400_000).toISOString();
  const job = { name: '手机提醒', payload: { message: '列出文件' }, schedule: { kind: 'at', at } };
  const { id: jobId } = await ask({ action: 'add', params: { job } });
  await card('手机提醒').getByText('一次性').waitFor();
  await ask({ action: 'run', jobId });
  await expect
    .poll(() => ask({ action: 'runs', jobId, params: { limit: 5 } }))
    .toMatchObject({ entries: [{ jobId, name: '手机提醒', status: 'ok' }] });
  await ask({ action: 'remove', jobId });
  // The card must go without a reload, since the page on the computer follows what the phone does.
  await card('手机提醒').waitFor({ state: 'detached' });
});

test('a schedule that would not fire as chosen is refused, and the form is kept', async () => {
  // Can be used only once the form holds the name 喝水, which it compares to show that a refusal has
  // cleared nothing.
  const expectRefusal = async (message: string) => {
    await button('保存').click();
    await page.getByText(message).waitFor();
    expect(await editor().getByLabel('任务名称').inputValue()).toBe('喝水');
  };
  // A notification leaves the page in the same way.
  const leavePage = () => page.evaluate(() => (location.hash = '#/'));
  // What has been changed back isn't asked about.
  await startNewTask('', '');
  const hour = await editor().getByRole('combobox', { name: '小时' }).innerText();
  // The preset hour isn't known here. Taking 09 if it is 08, and 08 otherwise, makes this a real
  // change in either case, which the next line undoes.
  await pick('小时', hour === '08' ? '09' : '08');
  await pick('小时', hour);
  await page.keyboard.press('Escape');
  await editor().waitFor({ state: 'detached' });

  const unsaved = page.getByRole('dialog', { name: '保存修改？' });
  await startNewTask('喝水', '提醒我起来走走');
  // A dialog that has just opened ignores clicks beside it.
  await expect.poll(() => page.mouse.click(5, 5).then(() => button('继续填写').isVisible())).toBe(true);
  await button('继续填写').click();
  await leavePage();
  // Cancelling must keep both the page and the form, since the next step goes on in the same
  // editor.
  await unsaved.getByRole('button', { name: '取消' }).click();
  await editor().getByText('单次').click();
  // The year comes first, whatever the language of the browser.
  await editor().getByLabel('日期').focus();
  await page.keyboard.type('2020');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('0103');
  expect(await editor().getByLabel('日期').inputValue()).toBe('2020-01-03');
  await expectRefusal('执行时间已过，请选择将来的时间');
  // The first of June two years on is more than a year away on any day: even on 31 December it is
  // 17 months off.
  await editor()
    .getByLabel('日期')
    .fill(`${new Date().getFullYear() + 2}-06-01`);
  await expectRefusal('执行时间请选择在一年以内');
  await editor().getByText('按间隔').click();
  await editor().getByLabel('间隔', { exact: true }).fill('');
  // The emptied field still has the focus, so the keys arrive there one by one, as from a user.
  await page.keyboard.type('1.5');
  await editor().getByText('间隔时间须为整数').waitFor();
  await pick('单位', '分钟');
  await editor().getByLabel('间隔', { exact: true }).fill('90');
  await expectRefusal('间隔时间最大59分钟');
  await editor().getByLabel('间隔', { exact: true }).fill('45');
  // Saving from the question must also complete the departure, hence the wait for the composer
  // before the page is opened again.
  await leavePage();
  await unsaved.getByRole('button', { name: '保存', exact: true }).click();
  await page.getByTestId('composer-input').waitFor();
  await openTasksPage();
  // The count starts anew at each full hour: with 45 minutes the task fires at 0 and 45, so the
  // gaps are 45 and 15 minutes in turn. The card says so.
  await card('喝水').getByText('每45分钟（每小时的0、45分）').waitFor();
});

test('a task is edited and deleted', async () => {
  await button('喝水').click();
  await pick('单位', '小时');
  await editor().getByLabel('间隔', { exact: true }).fill('2');
  await save();
  await card('喝水').getByText('每2小时').waitFor();
  await chooseFromCard('喝水', '删除');
  await audit('delete');
  await button('确认删除').click();
  await card('喝水').waitFor({ state: 'detached' });
  // The keyboard goes on with the next card.
  await page.getByRole('list', { name: '定时任务' }).locator(':focus').waitFor();
  await expect.poll(() => taskNamed('喝水')).toBeUndefined();
});

test('a change of a one-time task that has run meanwhile is refused, and the form is kept', async () => {
  // Keeps the task from finishing while its form is being filled in. Once the answer is released,
  // the one-time task leaves the list, and only then is the change saved.
  const answer = holdModel();
  await page.evaluate((schedule) => zarn.cron.create({ name: '清点', prompt: '列出文件', schedule }), soon());
  await button('清点').click();
  await editor().getByLabel('任务内容').fill('列出新文件');
  answer();
  // The start given by soon lies at most ten seconds ahead: two seconds, plus up to eight to the
  // next minute. The rest of the time is for the run.
  await expect.poll(() => taskNamed('清点'), { timeout: 30_000 }).toBeUndefined();
  await button('保存').click();
  await editor().getByText('任务的执行时间已过，修改没有保存').waitFor();
  expect(await editor().getByLabel('任务内容').inputValue()).toBe('列出新文件');
  await page.keyboard.press('Escape');
  await button('放弃').click();
  await editor().waitFor({ state: 'detached' });
});

test.runIf(process.platform === 'linux')('an unreachable gateway gives a message and keeps the form', async () => {
  await startNewTask('备份', '复制今天的文件');
  // The gateway can't start while this file is damaged.
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const runsFile = join(users, (await readdir(users))[0]!, 'rezuvevoviz/cron_runs.json');
  // The damage has to come before the kill, or a gateway started in between could still read the
  // file. A lone brace isn't valid JSON.
  await writeFile(runsFile, '{');
  const gateway = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-gateway'));
  // SIGKILL can't be handled, so the process has no chance to write the file anew on its way out.
  process.kill(gateway!.pid, 'SIGKILL');
  await expect(page.evaluate(() => zarn.cron.list())).rejects.toThrow();
  await button('保存').click();
  await editor().getByRole('alert').waitFor({ timeout: 40_000 });
  expect(await editor().getByRole('alert').textContent()).toMatch(/^助手.*请稍后重试$/);
  expect(await editor().getByLabel('任务内容').inputValue()).toBe('复制今天的文件');
});
