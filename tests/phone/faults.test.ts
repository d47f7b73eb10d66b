import { beforeEach, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { deeplyNestedFrame } from '../../dev/cloud/socket-endpoint.ts';
import { computer, control, page, setUpJourney, startApp } from '../support/journey.ts';
import { signIn, startTask } from '../support/person.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';
import { processesOf } from '../support/processes.ts';
import {
  cloud,
  desktopSays,
  phoneButton,
  phoneSays,
  questions,
  startOnPhone,
  WAIT,
  waitForChannel,
  watchTurnEnds,
} from './both-devices.ts';

declare const zarn: ZarnApi;

setUpJourney({ perTest: true });
beforeEach(() => waitForChannel());

const relays = () => [...cloud().peers.phoneCloud];

test('a cut, a 401, duplicates, echoes, a deep frame and a late session leave each turn shown once', async () => {
  const phone = await openPhone();
  const turnEnds = await watchTurnEnds();
  await expect.poll(relays, WAIT).toHaveLength(1);
  const [first] = relays();
  Object.assign(control.phoneCloud, { nextHandshakes: [401], duplicate: true, echoes: true, syncShape: 'stream' });
  first!.cut();
  await expect.poll(() => relays().some((relay) => relay !== first), WAIT).toBe(true);
  relays()[0]!.send(deeplyNestedFrame());

  await startOnPhone(phone, '迟建会话的第一问');
  await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
  await askOnPhone(phone, '第二问');
  await expect.poll(turnEnds, WAIT).toEqual([1, 1]);
  await desktopSays('已完成');
  expect(await questions()).toEqual(['迟建会话的第一问', '第二问']);
  expect(await page.getByTestId('chat-answer').count()).toBe(2);
});

test('a turn that ends while the relay is cut, and its next handshake silent, still ends on the phone', async () => {
  const phone = await openPhone();
  await startOnPhone(phone, '慢慢说');
  control.phoneCloud.nextHandshakes = ['silent'];
  relays()[0]!.cut();
  await page.getByTestId('composer-stop').click();
  await desktopSays('已停止');
  await expect.poll(relays, WAIT).toHaveLength(1);
  await phoneSays(phone, '已停止');
});

test("the phone's approval of a desktop turn counts even if the computer was offline", async () => {
  const phone = await openPhone();
  await startTask(page, '写文件：离线.md');
  await phone.getByRole('button', { name: '写文件：离线' }).click();
  await phoneButton(phone, '本次允许').waitFor();
  Object.assign(control.phoneCloud, { handshake: 'close' });
  relays()[0]!.cut();
  await phoneButton(phone, '本次允许').click();
  await phoneButton(phone, '本次允许').waitFor({ state: 'detached' });
  Object.assign(control.phoneCloud, { handshake: 'accept' });
  await Promise.all([desktopSays('已完成'), phoneSays(phone, '已完成')]);
});

test.each(['is still open', 'has been answered'])(
  'a phone turn that is stopped here while the computer is offline ends on the phone if its card there %s',
  async (state) => {
    const phone = await openPhone();
    const allow = phoneButton(phone, '本次允许');
    await startOnPhone(phone, '写文件：不要写.md');
    await allow.waitFor();
    control.phoneCloud.handshake = 'close';
    control.reports.handshake = 'close';
    for (const peer of [...relays(), ...cloud().peers.reports]) peer.cut();
    if (state === 'has been answered') {
      await allow.click();
      await allow.waitFor({ state: 'detached' });
    }
    await page.getByTestId('composer-stop').click();
    await desktopSays('已停止');
    control.phoneCloud.handshake = 'accept';
    control.reports.handshake = 'accept';
    await phoneSays(phone, '已停止');
    await askOnPhone(phone, '接着问');
    await phoneSays(phone, '已完成');
    expect([await allow.count(), await phone.getByText('未完成').count()]).toEqual([0, 0]);
  },
);

test.runIf(process.platform === 'linux')('a turn ends on both devices when the gateway dies', async () => {
  const phone = await openPhone();
  await startOnPhone(phone, '慢慢说完');
  const gateway = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-gateway'));
  await phone.getByText('第 2 秒').waitFor();
  process.kill(gateway!.pid, 'SIGKILL');
  await phoneSays(phone, '本地服务已断开');
  await phoneSays(phone, '第 2 秒');
  await page.getByTestId('composer-stop').waitFor({ state: 'detached' });
  await waitForChannel(2);
  await askOnPhone(phone, '恢复了吗');
  await desktopSays('已完成');
});

test.runIf(process.platform === 'linux')(
  'a turn that waits for approval ends on both devices when the agent dies',
  async () => {
    const phone = await openPhone();
    await startOnPhone(phone, '写文件：没人批准.md');
    await phoneButton(phone, '本次允许').waitFor();
    const agent = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-agent'));
    process.kill(agent!.pid, 'SIGKILL');
    await phoneSays(phone, '本地服务已断开');
    await expect.poll(() => page.evaluate(() => zarn.chat.listOpenTurns()), WAIT).toEqual([]);
    expect(await page.evaluate(() => zarn.approvals.list())).toEqual([]);
  },
);

test.runIf(process.platform === 'linux').each(['SIGTERM', 'SIGKILL'])(
  'a turn that %s cuts off with the application counts as failed on both devices',
  async (signal) => {
    const phone = await openPhone();
    await startOnPhone(phone, '慢慢说完');
    await phone.getByText('第 2 秒').waitFor();
    process.kill(computer.pid, signal);
    await expect.poll(() => processesOf(computer.dir)).toEqual([]);
    await startApp();
    await page.getByRole('listitem').filter({ hasText: '慢慢说完' }).getByRole('img', { name: '执行失败' }).waitFor();
    await phoneSays(phone, '未完成');
    await phoneSays(phone, '第 2 秒');
  },
);

test('nothing of a running phone turn reaches the next user', async () => {
  const phone = await openPhone();
  await startOnPhone(phone, '慢慢说秘密');
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('button', { name: '确认退出' }).click();
  await phoneSays(phone, '本地服务已断开');
  await signIn(page, 'other');
  await waitForChannel(2);
  await phoneButton(phone, '返回').click();
  await phone.getByText('电脑不在线').waitFor();

  await phone.getByRole('combobox', { name: '账号' }).selectOption({ index: 1 });
  await startOnPhone(phone, '另一个人的问题');
  await desktopSays('已完成');
  const { conversations } = await page.evaluate(() => zarn.chat.listConversations());
  expect(conversations.map(({ title }) => title)).toEqual(['另一个人的问题']);
  await expect.poll(() => page.evaluate(() => zarn.chat.listOpenTurns()), WAIT).toEqual([]);
});

test('with random cuts and reordered frames, every turn is shown once and ends once on both devices', async () => {
  const phone = await openPhone();
  const turnEnds = await watchTurnEnds();
  await startOnPhone(phone, '第 1 问');
  await phoneSays(phone, '已完成');
  const asked = ['第 1 问', '第 2 问', '第 3 问', '第 4 问', '第 5 问'];
  Object.assign(control.phoneCloud, { reorder: true, duplicate: true, echoes: true });
  // The cloud refuses a prompt while the computer is offline, so the cuts begin once it has accepted one.
  const waiting = asked.slice(1);
  cloud().topics.onChange(({ update }) => {
    if (!waiting[0] || !JSON.stringify(update).includes(waiting[0])) return;
    waiting.shift();
    control.phoneCloud.cutChance = 0.2;
  });
  for (const [index, question] of asked.slice(1).entries()) {
    control.phoneCloud.cutChance = 0;
    await expect.poll(relays, WAIT).toHaveLength(1);
    await askOnPhone(phone, question);
    await phone
      .getByRole('article', { name: '回答' })
      .nth(index + 1)
      .filter({ hasText: '已完成' })
      .waitFor(WAIT);
  }
  await expect.poll(turnEnds, WAIT).toEqual(asked.map(() => 1));
  expect(await questions()).toEqual(asked);
  expect(await page.getByTestId('chat-answer').count()).toBe(asked.length);
  expect(await phone.getByRole('article', { name: '提问' }).allTextContents()).toEqual(asked);
});
