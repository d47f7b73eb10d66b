/*
 * Checks that a change to a topic on one side reaches the other: names, deletions, read marks,
 * permission modes and new turns, also when the computer was closed or cut off meanwhile. The
 * tests act through the desktop page, a phone page or the cloud's topics directly, and then wait
 * for the effect on the opposite side. Tasks are looked up by their titles, so the tests use
 * distinct ones. Where a test goes on to change a topic in the cloud, it first waits until the
 * cloud has the finished turn.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { uidToKey } from '#core/base';
import type { ZarnApi } from '#shared/bridge/contract';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { ask, signIn, startTask } from '../support/person.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';
import { NOT_TODAY } from '../support/schedule.ts';
import {
  cloud,
  desktopSays,
  phoneButton,
  phoneSays,
  questions,
  startOnPhone,
  taskRow,
  UID,
  WAIT,
  waitForChannel,
} from './both-devices.ts';

declare const zarn: ZarnApi;

setUpJourney();
beforeAll(() => waitForChannel());

/**
 * Takes the first topic whose title contains the name. The exclamation mark hides that there may
 * be none yet, which is why several polls still use ?. on the result.
 */
const topicNamed = (name: string) =>
  cloud()
    .topics.list(UID)
    .find(({ title }) => title.includes(name))!;

async function chooseInMenu(task: string, item: string): Promise<void> {
  await taskRow(task).click({ button: 'right' });
  await page.getByRole('menuitem', { name: item }).click();
}

test('renames and deletions follow in both directions', async () => {
  const phone = await openPhone();
  await startOnPhone(phone, '手机的话题');
  await desktopSays('已完成');
  await phoneButton(phone, '重命名').click();
  await phone.getByRole('textbox', { name: '话题名称' }).fill('手机改的名');
  await phoneButton(phone, '保存').click();
  // Looking for the row under the phone's name also proves that the first rename has arrived on
  // the desktop.
  await chooseInMenu('手机改的名', '重命名');
  await page.getByRole('dialog').getByRole('textbox').fill('电脑改的名');
  await page.getByRole('button', { name: '保存', exact: true }).click();
  await phone.getByRole('heading', { name: '电脑改的名' }).waitFor();
  await chooseInMenu('电脑改的名', '删除');
  await page.getByRole('dialog').getByRole('button', { name: '删除', exact: true }).click();
  await phone.getByText('还没有话题').waitFor();

  await startTask(page, '电脑的话题');
  await desktopSays('已完成');
  await phone.getByRole('button', { name: '电脑的话题' }).click();
  await phoneButton(phone, '删除').click();
  // The deleted task was open on the desktop, so its chat page has to close as well.
  await page.getByTestId('chat-page').waitFor({ state: 'detached' });
  expect((await page.evaluate(() => zarn.chat.listConversations())).conversations).toEqual([]);
});

test('read marks follow in both directions', async () => {
  const phone = await openPhone();
  const onDesktop = page.getByRole('img', { name: '未读' });
  const onPhone = phone.getByRole('img', { name: '未读' });
  await startTask(page, '还没读的话题');
  await desktopSays('已完成');
  // The user may have left the computer with the task open.
  await onPhone.waitFor();
  // A mouse movement shows that somebody is at the computer. Only then does the open task count as
  // read, and the phone drops its mark.
  await page.mouse.move(500, 300);
  await onPhone.waitFor({ state: 'detached' });
  // The task is open, so the last part of the page's address is its id.
  const id = page.url().split('/').at(-1)!;
  // Leaves the task before the question is sent, since an answer in an open task could be read at
  // once. The prompt goes through the bridge because the composer now belongs to a new task.
  const answerInBackground = async () => {
    await page.getByRole('button', { name: '新建任务' }).click();
    await page.evaluate((task) => zarn.chat.send(task, '再说一遍', { permissionProfile: 'default' }), id);
    await Promise.all([onDesktop.waitFor(), onPhone.waitFor()]);
  };

  await answerInBackground();
  await phone.getByRole('button', { name: '还没读的话题' }).click();
  await onDesktop.waitFor({ state: 'detached' });
  // Closes the topic on the phone, so that the next answer can be unread there again.
  await phoneButton(phone, '返回').click();

  await answerInBackground();
  await page.getByRole('link', { name: '还没读的话题' }).click();
  await onPhone.waitFor({ state: 'detached' });
});

test('a deleted turn and a permission mode reach the desktop', async () => {
  await startTask(page, '留下的一问');
  await desktopSays('已完成');
  await ask(page, '删掉的一问');
  // The second turn must exist in the cloud and be finished before its id is used for the
  // deletion.
  await expect.poll(() => topicNamed('留下的一问').interactions[1]?.finish_time, WAIT).toBeDefined();
  const { conv_id, interactions } = topicNamed('留下的一问');
  cloud().topics.deleteTurn(UID, conv_id, interactions[1]!.sync_interaction_id);
  cloud().topics.setPermissionMode(UID, conv_id, 'full_access');
  await expect.poll(questions, WAIT).toEqual(['留下的一问']);
  await page.getByTestId('composer-permission').filter({ hasText: '完全访问' }).waitFor();
  // After a reload the window has to load the task anew, which shows that the deletion was stored
  // and not just applied to the view.
  await page.reload();
  await expect.poll(questions, WAIT).toEqual(['留下的一问']);
});

test('a permission mode chosen on the phone is saved while no window listens', async () => {
  await startTask(page, '另一个任务');
  await desktopSays('已完成');
  await expect.poll(() => topicNamed('另一个任务')?.interactions[0]?.finish_time, WAIT).toBeDefined();
  const debug = await page.context().newCDPSession(page);
  await debug.send('Debugger.enable');
  // Halts the scripts of the window, so it can't handle the new mode. Whatever gets saved now has
  // been saved without its help.
  await debug.send('Debugger.pause');
  const { conv_id } = topicNamed('另一个任务');
  cloud().topics.setPermissionMode(UID, conv_id, 'full_access');
  const limits = join(computer.dataDir, 'pelvoDevuDebug/users', uidToKey(UID), 'permission-limits.json');
  // A file that doesn't exist yet reads as an empty object. If it is caught half written,
  // JSON.parse fails and the poll tries again.
  const savedModes = () => readFile(limits, 'utf8').then(JSON.parse, () => ({}));
  await expect.poll(savedModes, WAIT).toMatchObject({ [conv_id]: 'full_access' });
  // Ending the debugger session lets the window's scripts run again.
  await debug.detach();
});

test('a cloud topic of the phone appears on the desktop with its answer', async () => {
  const phone = await openPhone();
  await phoneButton(phone, '新建云端话题').click();
  await askOnPhone(phone, '调研行业');
  await phoneSays(phone, '已完成');
  await taskRow('调研行业').click();
  await page.getByText('行业近三年平均增长').waitFor();
  // The follow-up has to join the same task, so the desktop lists both questions in order.
  await askOnPhone(phone, '再补充一点');
  await expect.poll(questions, WAIT).toEqual(['调研行业', '再补充一点']);
});

test('what changes while the computer is off arrives at its next start', async () => {
  const names = ['删掉的任务', '改名的任务', '收回权限的任务'];
  for (const name of names) {
    await startTask(page, name);
    await desktopSays('已完成');
    await expect.poll(() => topicNamed(name)?.interactions[0]?.finish_time, WAIT).toBeDefined();
  }
  // The ids are taken in the order of the names, and before the rename below, after which the old
  // title would no longer find its topic.
  const [deleted, renamed, limited] = names.map((name) => topicNamed(name).conv_id);
  cloud().topics.setPermissionMode(UID, limited!, 'full_access');
  const showsPermission = (name: string) => page.getByTestId('composer-permission').filter({ hasText: name }).waitFor();
  // The task started last is still open, so its composer shows the mode. The computer must have
  // taken over full access before it closes, or there would be nothing to withdraw.
  await showsPermission('完全访问');
  await computer.closeWindow(page);
  cloud().topics.delete(UID, deleted!);
  cloud().topics.rename(UID, renamed!, '关机时改的名');
  // Tries to raise the access of one task while the computer is off, whereas the next step lowers
  // that of another. Only the lowering may last.
  cloud().topics.setPermissionMode(UID, renamed!, 'full_access');
  cloud().topics.setPermissionMode(UID, limited!, 'auto_approve');
  // This topic wasn't started on the desktop, so its text can be found there only if the start
  // fetches it.
  cloud().topics.addTurn(UID, { conv_id: 'elsewhere', title: '别处的任务' }, '白鹭仪器的报价', '还没有');
  await startApp();
  await taskRow('关机时改的名').waitFor();
  await taskRow('删掉的任务').waitFor({ state: 'detached' });
  await taskRow('收回权限的任务').click();
  await showsPermission('自动批准');
  // Access can't be given while the computer is off, so the phone takes it back.
  await expect.poll(() => topicNamed('关机时改的名').permission_mode, WAIT).toBe('auto_approve');
  const found = await page.evaluate(async () => {
    const { conversations } = await zarn.chat.listConversations();
    const conversationIds = conversations.map(({ id }) => id);
    return zarn.chat.searchMessages({ requestId: 'search', query: '白鹭', conversationIds });
  });
  // The word 白鹭 occurs only in the question of the topic from elsewhere, hence a total of 1.
  expect(found).toMatchObject({ total: 1, failedConversationIds: [] });
});

test('access that the phone takes away while the computer is offline in a turn stays away', async () => {
  const { peers, control } = cloud();
  await startTask(page, '断网的任务');
  await desktopSays('已完成');
  await expect.poll(() => topicNamed('断网的任务')?.interactions[0]?.finish_time, WAIT).toBeDefined();
  const { conv_id } = topicNamed('断网的任务');
  const showsPermission = (name: string) => page.getByTestId('composer-permission').filter({ hasText: name }).waitFor();
  cloud().topics.setPermissionMode(UID, conv_id, 'full_access');
  await showsPermission('完全访问');
  await ask(page, '慢慢讲');
  // The second turn must have reached the cloud and still be running when the connections are cut.
  await expect.poll(() => topicNamed('断网的任务').interactions.length, WAIT).toBe(2);
  // Both channels refuse new handshakes before the peers are cut. The other way round, the
  // computer could reconnect before the mode changes.
  control.phoneCloud.handshake = 'close';
  control.reports.handshake = 'close';
  for (const peer of [...peers.phoneCloud, ...peers.reports]) peer.cut();
  cloud().topics.setPermissionMode(UID, conv_id, 'auto_approve');
  control.phoneCloud.handshake = 'accept';
  control.reports.handshake = 'accept';
  await showsPermission('自动批准');
  await page.getByTestId('composer-stop').click();
  await expect.poll(() => topicNamed('断网的任务').interactions[1]!.finish_time, WAIT).toBeDefined();
  // The turn began with full access. Its end must not bring that mode back to the cloud.
  expect(topicNamed('断网的任务').permission_mode).toBe('auto_approve');
});

test("the phone lists the computer's scheduled tasks, and the heartbeat its workspaces", async () => {
  const phone = await openPhone();
  // The function runs inside the page and can't see this module's variables, so the schedule is
  // passed as an argument.
  await page.evaluate(async (schedule) => {
    await zarn.workspaces.create('手机可见的项目');
    await zarn.cron.create({ name: '每日简报', prompt: '你好', schedule });
  }, NOT_TODAY);
  await phoneButton(phone, '定时任务').click();
  await phone.getByRole('list', { name: '定时任务' }).getByText('每日简报').waitFor();
  expect(JSON.stringify(cloud().control.phoneCloud.received.at(-1))).toContain('手机可见的项目');
});

test('a task that the phone goes on with after its data was deleted here keeps its name', async () => {
  await startTask(page, '季度的总结');
  await desktopSays('已完成');
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('checkbox', { name: '同时删除本机数据' }).check();
  await page.getByRole('button', { name: '确认退出' }).click();
  await signIn(page);
  // The log has been emptied, too.
  await waitForChannel();
  // The prompt below needs a computer to go to, so the renewed connection is awaited first.
  await expect.poll(() => cloud().peers.phoneCloud.size, WAIT).toBe(1);
  const phone = await openPhone();
  await phone.getByRole('button', { name: '季度的总结' }).click();
  await askOnPhone(phone, '接着写');
  await phoneSays(phone, '已完成');
  // The task is created anew on the desktop by the prompt 接着写, but must carry the topic's title
  // and not the words of that prompt.
  await taskRow('季度的总结').waitFor();
});
