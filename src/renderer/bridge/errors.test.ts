/*
 * Checks how failures cross the bridge: the client restores the core's error from its record, ends
 * a user's calls at sign-out, and the formatter turns what is left into text for the user.
 */
import { expect, it } from 'vitest';
import { BRIDGE_ERROR_MARKER, type ZarnApi } from '#shared/bridge/contract';
import { ZarnError } from '#shared/lib/errors';
import { UserCalls, createBridgeClient } from './client.ts';
import { friendlyIpcErrorMessage, reviveZarnIpcError } from './errors.ts';

// The text after each record tests where reading stops: at the first line break, then at the last
// brace before it. The second message holds braces and an escaped line break, which must not cut
// it short.
it.each([
  ['{"message":"余额不足","code":"LOW","nativeStatus":-2}', { message: '余额不足', code: 'LOW', nativeStatus: -2 }],
  ['{"message":"a }\\n{","code":7}', { message: 'a }\n{' }],
])('rejects with the error code and message from the core: %s', async (record, expected) => {
  const failure = new Error(`${BRIDGE_ERROR_MARKER}${record} and more\n}`);
  const api = { chat: { abort: () => Promise.reject(failure), onStream: () => 'subscribed' } };
  const client = createBridgeClient(api as unknown as ZarnApi);
  await expect(client.chat.abort('1')).rejects.toMatchObject(expected);
  expect(client.chat.onStream(() => {})).toBe('subscribed');
});

it("ends a user's pending calls when they leave, and no others", async () => {
  const replies: ((value: string) => void)[] = [];
  const member = () => new Promise<string>((resolve) => replies.push(resolve));
  const userCalls = new UserCalls();
  // `skills` belongs to the user and `auth` is a shared area, so only the former is followed by
  // `userCalls`.
  const client = createBridgeClient({ skills: { list: member }, auth: { logout: member } } as never, userCalls);
  const late = client.skills.list();
  const logout = client.auth.logout();
  userCalls.end();
  // Called after `end`, this belongs to the next user and must survive although the same
  // `UserCalls` is reused.
  const next = client.skills.list();
  // The reply to `late` arrives after its rejection and has no effect.
  for (const reply of replies) reply('reply');
  await expect(late).rejects.toMatchObject({ code: 'USER_CHANGED' });
  expect(await Promise.all([logout, next])).toEqual(['reply', 'reply']);
});

// The first has a marker and brace but no valid JSON, the second no brace right after the marker,
// the third no marker. Each must return the very same object.
it.each([['ZARN_ERR::{broken}'], ['ZARN_ERR:: later'], ['just this']])('leaves %s unchanged', (message) => {
  const failure = new Error(message);
  expect(reviveZarnIpcError(failure)).toBe(failure);
});

it('keeps the original message when the record has none', () => {
  const message = 'ZARN_ERR::{"message":"","code":"STALE"}';
  expect(reviveZarnIpcError(new Error(message))).toMatchObject({ message, code: 'STALE' });
});

// A known code wins over the message. `FRAMEWORK_DISCONNECTED` has no entry in `TEXT_BY_CODE`, so
// its replacement can't come from there. A bare prefix leaves nothing and gives the fallback.
it.each([
  [new Error('TypeError: 没有权限'), '没有权限'],
  [new Error('Error: '), '失败了'],
  [undefined, '失败了'],
  [' 直接的话 ', '直接的话'],
  [new ZarnError('换 token 失败: HTTP 500', 'ACCOUNT_UNAVAILABLE'), '账号服务暂时不可用，请稍后重试'],
  [new ZarnError('连接断开（未收到 connection.ack）', 'FRAMEWORK_DISCONNECTED'), '助手在启动时中断，请稍后重试'],
  ['请先选择工作空间', '这个文件在工作空间之外，请用其他应用打开'],
  [new Error('model gateway is busy'), '模型服务当前使用人数较多，请稍后重试'],
])('formats %s for the user', (error, text) => {
  expect(friendlyIpcErrorMessage(error, '失败了')).toBe(text);
});
