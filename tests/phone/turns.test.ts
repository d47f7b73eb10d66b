/*
 * Follows single turns across both devices: where a prompt starts, where it streams, who stops it,
 * who approves it or answers its questions, and how it ends. The first group repeats for two
 * dialects, the second runs with the default journey. Lost connections are staged by refusing
 * handshakes and cutting the peers, and slow or failing services through the delays and faults of
 * the control objects. A turn counts as settled when both the desktop and the phone show its final
 * state, so the two are often awaited together.
 */
import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { DRIVE_FILES_PATH } from '#shared/drive/protocol';
import { DIALECTS } from '../support/dialects.ts';
import { chooseForRow, openMyFiles, saveElsewhere, storedDrive } from '../support/drive.ts';
import { computer, control, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';
import {
  cloud,
  desktopSays,
  phoneAnswer,
  phoneButton,
  phoneSays,
  questions,
  startOnPhone,
  taskRow,
  WAIT,
  waitForChannel,
  watchTurnEnds,
} from './both-devices.ts';

declare const zarn: ZarnApi;

/**
 * Reads page at each call, so that it also fits the page of a later start.
 */
const approvalCard = () => page.getByTestId('approval-card');

/** Returns what the core has stored as approved by the user. */
async function approvalsOfTask(prompt: string): Promise<object[] | undefined> {
  // The file lies somewhere below the users directory, so it is searched by name. Without one, the
  // empty object leads to undefined, and a polling caller tries again.
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const name = (await readdir(users, { recursive: true })).find((path) => path.endsWith('cron-job-meta.json'));
  const metas = JSON.parse(name ? await readFile(join(users, name), 'utf8') : '{}') as Record<string, Meta>;
  return Object.values(metas).find(({ taskPrompt }) => taskPrompt === prompt)?.approvals;
}
interface Meta {
  taskPrompt?: string;
  approvals?: object[];
}

describe.each(DIALECTS.slice(0, 2))('dialect: $dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });
  beforeAll(() => waitForChannel());

  test('a phone prompt streams in both places once, and the desktop stops it and asks on', async () => {
    const phone = await openPhone();
    // Has to start watching before the first prompt, or the end of an early turn could be missed.
    const turnEnds = await watchTurnEnds();
    await startOnPhone(phone, '慢一点说');
    // Both sides must have shown part of the answer before the stop, which proves that it streams
    // and isn't just delivered at the end.
    await Promise.all([phoneSays(phone, '第 2 秒'), page.getByText('第 2 秒').first().waitFor()]);
    await page.getByTestId('composer-stop').click();
    await Promise.all([desktopSays('已停止'), phoneSays(phone, '已停止')]);

    await askOnPhone(phone, '手机接着问');
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    await ask(page, '电脑接着问');
    await phone.getByRole('article', { name: '提问' }).getByText('电脑接着问').waitFor();
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    const all = ['慢一点说', '手机接着问', '电脑接着问'];
    expect(await questions()).toEqual(all);
    // The lists are compared in full, so a prompt that one side showed twice, or in another place,
    // would fail here.
    expect(await phone.getByRole('article', { name: '提问' }).allTextContents()).toEqual(all);
    // Three turns have run, the stopped one and two finished ones, hence three ones.
    await expect.poll(turnEnds, WAIT).toEqual([1, 1, 1]);

    // The binding is stored, so the phone finds the same task after a restart.
    await restartApp();
    await waitForChannel(2);
    await taskRow('慢一点说').click();
    // The phone's prompt has to wait until the restarted computer is connected to the cloud again.
    await expect.poll(() => cloud().peers.phoneCloud.size, WAIT).toBe(1);
    await askOnPhone(phone, '重启后再问');
    await expect.poll(questions, WAIT).toEqual([...all, '重启后再问']);
    await desktopSays('已完成');
  });

  test('a phone turn that the phone stops while the computer is offline ends here once the connection is back', async () => {
    const phone = await openPhone();
    await startOnPhone(phone, '慢慢说完');
    await phoneSays(phone, '第 2 秒');
    // Handshakes are refused before the cut, so the computer can't come back by itself while the
    // phone stops the turn.
    control.phoneCloud.handshake = 'close';
    for (const relay of cloud().peers.phoneCloud) relay.cut();
    await phoneButton(phone, '停止').click();
    await phoneSays(phone, '已停止');
    control.phoneCloud.handshake = 'accept';
    // The stop was made while the computer was away, so the desktop can learn of it only after the
    // handshake is accepted again.
    await desktopSays('已停止');
    await phoneSays(phone, '已停止');
  });

  test('a stop that the cloud has sent to a lost connection ends the phone turn here, too', async () => {
    const phone = await openPhone();
    await startOnPhone(phone, '慢慢说完');
    await phoneSays(phone, '第 2 秒');
    const [relay] = cloud().peers.phoneCloud;
    // Replaces the send of the cloud's end of the connection: the message is swallowed, and the
    // promise resolves with it. To the cloud the stop looks sent, unlike in the test above, where
    // the connection is already gone.
    const lost = new Promise<unknown>((resolve) => (relay!.send = resolve));
    await phoneButton(phone, '停止').click();
    await lost;
    // The cut comes only after the stop has been swallowed. The computer then has to learn of it
    // in another way than by that message.
    relay!.cut();
    await phoneSays(phone, '已停止');
    await headline(page).filter({ hasText: '已停止' }).waitFor(WAIT);
  });

  test.each([
    ['desktop', 'phone'],
    ['phone', 'phone'],
    ['phone', 'desktop'],
    ['desktop', 'desktop'],
  ])('the approval of a %s turn is given on the %s and closes on both', async (origin, approver) => {
    const phone = await openPhone();
    // Each row gets a text of its own, for example 'phone desktop', by which approvalsOfTask later
    // finds the scheduled task of just this row.
    const prompt = `${origin} ${approver}`;
    const text = `创建定时任务：${prompt}`;
    if (origin === 'phone') await startOnPhone(phone, text);
    else {
      await startTask(page, text);
      // A topic from the desktop has to be opened on the phone first, or its approval card
      // wouldn't be in view.
      await phone.getByRole('button', { name: text }).click();
    }
    const phoneCard = phone.getByRole('group', { name: '权限审批' });
    // Both cards must be open before one is answered. Otherwise the zero counts below could also
    // come from a card that never appeared.
    await Promise.all([phoneCard.waitFor(), approvalCard().waitFor()]);
    if (approver === 'phone') await phoneButton(phone, '本次允许').click();
    else await approve(page);
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    expect([await phoneCard.count(), await approvalCard().count()]).toEqual([0, 0]);
    // The answer also lets the scheduled task run with full access.
    await expect.poll(() => approvalsOfTask(prompt), WAIT).toHaveLength(1);
  });

  test('the phone shows why a desktop turn has failed, after what it had answered', async () => {
    const phone = await openPhone();
    await startTask(page, '断线');
    await phone.getByRole('button', { name: '断线' }).click();
    await ask(page, '模型错误 429');
    // Both turns fail, so two errors are awaited before their texts are read.
    await expect.poll(() => page.getByTestId('chat-error').count(), WAIT).toBe(2);
    const reasons = await page.getByTestId('chat-error').allInnerTexts();
    const answers = phone.getByRole('article', { name: '回答' });
    await answers.nth(1).filter({ hasText: '未完成' }).waitFor();
    const texts = await answers.allInnerTexts();
    expect(texts[0]).toContain('说到一半');
    // Errors and answers are paired by position, which works because each of the two turns has
    // failed. Only the first line of the desktop's message has to appear on the phone.
    for (const [index, reason] of reasons.entries()) expect(texts[index]).toContain(reason.split('\n')[0]);
  });

  test('the phone gets the file that a desktop turn has written', async () => {
    const phone = await openPhone();
    await startTask(page, '写文件 给手机.md');
    await phone.getByRole('button', { name: '写文件 给手机' }).click();
    await approve(page);
    await phoneAnswer(phone).getByRole('link', { name: '给手机.md' }).waitFor();
  });

  test('a phone turn reads the present version of a drive file that its task has got', async () => {
    const phone = await openPhone();
    storedDrive().addFile('报价.md', '单价 100');
    await openMyFiles();
    await chooseForRow('报价.md', '添加到任务');
    await ask(page, '核对单价');
    await desktopSays('已完成');
    const sent = page.getByTestId('chat-user').getByRole('button', { name: '报价.md' });
    // The title attribute gives the path of the copy that the task received, and the prompt below
    // names it.
    const copy = await sent.locator('[title]').first().getAttribute('title');
    // The copy was made at 单价 100. If the phone turn read it unrefreshed, the final check for 单价
    // 120 would fail.
    await saveElsewhere('报价.md', '单价 120');
    await phone.getByRole('button', { name: '核对单价' }).click();
    await askOnPhone(phone, `读取 ${copy}`);
    await phoneButton(phone, '本次允许').click();
    await phoneSays(phone, '单价 120');
  });

  test('a stop that the computer misses counts for a question that still waits for the drive', async () => {
    const phone = await openPhone();
    storedDrive().addFile('运价.md', '运价 100');
    await openMyFiles();
    await chooseForRow('运价.md', '添加到任务');
    await ask(page, '核对运价');
    await desktopSays('已完成');
    await phone.getByRole('button', { name: '核对运价' }).click();
    const entry = `${DRIVE_FILES_PATH}/${storedDrive().find('运价.md')!.id}`;
    let answerDrive = () => {};
    // Holds back the drive's reply for this file until answerDrive is called. The promise runs its
    // callback at once, so answerDrive is already the real resolver in the next line.
    control.delays[entry] = new Promise((resolve) => (answerDrive = resolve));
    // Earlier steps may have requested the same path, so only the increase counts: from 2
    // requests, say, to 3.
    const before = control.requests[entry] ?? 0;
    await askOnPhone(phone, '慢慢说完');
    // The new request shows that the phone's question has arrived and is now waiting for the
    // drive. Only then is the connection cut.
    await expect.poll(() => control.requests[entry], WAIT).toBe(before + 1);
    control.phoneCloud.handshake = 'close';
    for (const relay of cloud().peers.phoneCloud) relay.cut();
    await phoneButton(phone, '停止').click();
    await phoneSays(phone, '已停止');
    control.phoneCloud.handshake = 'accept';
    // The computer is connected again before the drive answers, so it has the chance to hear of
    // the stop while the question still waits.
    await expect.poll(() => cloud().peers.phoneCloud.size, WAIT).toBe(1);
    answerDrive();
    delete control.delays[entry];
    await desktopSays('已停止');
  });

  test("a phone turn's card survives a reload and a failed answer", async () => {
    const phone = await openPhone();
    const { faults } = cloud().control.reports;
    await startOnPhone(phone, '手机提问');
    const card = page.getByTestId('ask-user-card');
    await card.waitFor();
    // The locator is resolved anew at each use, so the same card variable also finds the card
    // after the reload.
    await page.reload();
    await card.getByText('演示', { exact: true }).click();
    await card.getByText('风险', { exact: true }).click();
    await card.getByRole('button', { name: '下一题' }).last().click();
    await card.getByLabel('自定义回答').fill('不要太长');
    // Makes the first submission fail. The second one sends the same input without filling it in
    // again, so the text on the phone also proves that the card has kept it.
    faults.InvokeRsp = 'error';
    await card.getByRole('button', { name: '提交' }).click();
    await page.getByText('未能提交').waitFor();
    delete faults.InvokeRsp;
    await card.getByRole('button', { name: '提交' }).click();
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '不要太长')]);
  });
});

describe('both devices', () => {
  setUpJourney();
  beforeAll(() => waitForChannel());

  test('a desktop turn streams to the phone, which stops it and asks on in the same task', async () => {
    const phone = await openPhone();
    await startTask(page, '慢慢讲');
    await phone.getByRole('list', { name: '话题' }).getByRole('button').first().click();
    await phoneSays(phone, '第 2 秒');
    // The answer is still being written, so the stop below hits a running turn.
    expect(await phoneAnswer(phone).getAttribute('aria-busy')).toBe('true');
    await phoneButton(phone, '停止').click();
    await Promise.all([desktopSays('已停止'), phoneSays(phone, '已停止')]);

    await askOnPhone(phone, '换个话题');
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    expect(await questions()).toEqual(['慢慢讲', '换个话题']);
  });

  test('a desktop turn that waits for approval ends when the phone stops it or asks something else', async () => {
    const phone = await openPhone();
    const turnEnds = await watchTurnEnds();
    const openTurns = () => page.evaluate(() => zarn.chat.listOpenTurns());
    await startTask(page, '运行 被停止');
    await approvalCard().waitFor();
    await phone.getByRole('button', { name: '运行 被停止' }).click();
    await phoneButton(phone, '停止').click();
    // The card alone could vanish from view, so the bridge is asked whether the turn itself has
    // ended.
    await expect.poll(openTurns, WAIT).toEqual([]);
    await Promise.all([desktopSays('已停止'), phoneSays(phone, '已停止')]);

    await ask(page, '运行 被取代');
    await approvalCard().waitFor();
    // Nobody answers the card this time: the new question has to end the waiting turn by itself.
    await askOnPhone(phone, '换个话题');
    await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
    await expect.poll(openTurns, WAIT).toEqual([]);
    expect(await approvalCard().count()).toBe(0);
    // One for the stopped turn, one for the replaced turn and one for the question that replaced
    // it.
    expect(await turnEnds()).toEqual([1, 1, 1]);
  });

  test("a phone turn doesn't inherit the full access of the desktop's last turn", async () => {
    const phone = await openPhone();
    await page.getByRole('button', { name: '新建任务' }).click();
    await page.getByTestId('composer-permission').click();
    await page.getByRole('menuitem', { name: '完全访问' }).click();
    await page.getByRole('button', { name: '允许' }).click();
    await ask(page, '运行 不用问');
    await desktopSays('已完成');
    // The desktop turn ran without an approval. The same kind of prompt from the phone must now
    // bring up the card.
    await startOnPhone(phone, '运行 要先问');
    await approvalCard().waitFor();
    await phoneButton(phone, '停止').click();
    await desktopSays('已停止');
    expect(await approvalCard().count()).toBe(0);
  });

  test('a phone turn with full access asks nothing while a desktop turn has stricter permissions', async () => {
    const phone = await openPhone();
    await startOnPhone(phone, '手机先说');
    await desktopSays('已完成');
    await page.getByTestId('composer-permission').click();
    await page.getByRole('menuitem', { name: '完全访问' }).click();
    await page.getByRole('button', { name: '允许' }).click();
    // Opens a second task and keeps its slow turn running, so that two turns with different
    // permissions overlap.
    await startTask(page, '慢慢说');
    await page.getByText('第 2 秒').waitFor();
    await askOnPhone(phone, '运行 手机不用问');
    await taskRow('手机先说').click();
    // This task already shows 已完成 from its first turn, so the new question must be visible before
    // that text means anything.
    await page.getByTestId('chat-user').filter({ hasText: '手机不用问' }).waitFor();
    await desktopSays('已完成');
    // Nothing in this test gives an approval, so a turn that asked for one would not have
    // finished.
    expect(await approvalCard().count()).toBe(0);
    await taskRow('慢慢说').click();
    // The slow turn can still be stopped here, so the phone's turn did run beside it.
    await page.getByTestId('composer-stop').click();
    await desktopSays('已停止');
  });

  test("the phone answers a desktop turn's questions", async () => {
    const phone = await openPhone();
    await startTask(page, '电脑提问');
    // Leaves a half-written answer in the desktop's card, whose fate is checked after the phone
    // has answered.
    await page.getByTestId('ask-user-card').getByLabel('自定义回答').fill('正在写');
    await phone.getByRole('button', { name: '电脑提问' }).click();
    await phone.getByLabel('表格').check();
    await phone.getByLabel('其他回答').last().fill('周五之前');
    await phoneButton(phone, '提交').click();
    await page.getByTestId('chat-answer').filter({ hasText: '表格' }).filter({ hasText: '周五之前' }).waitFor();
    // Types without clicking anywhere first. The draft must have moved into the composer together
    // with the focus: 正在写 plus 的话 gives 正在写的话.
    await page.keyboard.type('的话');
    expect(await page.getByTestId('composer-input').innerText()).toBe('正在写的话');
  });

  test('with phone access switched off, a phone prompt is refused', async () => {
    const phone = await openPhone();
    await page.getByRole('button', { name: '设置', exact: true }).click();
    await page.getByRole('button', { name: '本机', exact: true }).click();
    await page.getByRole('switch', { name: '允许手机连接', checked: true }).click();
    await phone.getByText('不允许手机连接').waitFor();
    await phoneButton(phone, '新建电脑话题').click();
    await askOnPhone(phone, '不该执行');
    await phoneSays(phone, '未允许移动端连接');
    // A refused prompt must not leave a task behind on the desktop.
    expect(await taskRow('不该执行').count()).toBe(0);

    // Matching the switch in its off state makes sure that the click turns it on.
    await page.getByRole('switch', { name: '允许手机连接', checked: false }).click();
    // Waits until the last message that the cloud has received reports the permission. A prompt
    // sent earlier could still be refused.
    await expect
      .poll(() => cloud().control.phoneCloud.received.at(-1), WAIT)
      .toMatchObject({ allowMobileConnect: true });
    await askOnPhone(phone, '现在可以了');
    await phoneSays(phone, '现在可以了');
    await phoneSays(phone, '已完成');
  });
});
