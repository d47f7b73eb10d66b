import { expect, onTestFinished, test, vi } from 'vitest';
import { runGithubDeviceFlow } from './device-flow.ts';

const GRANT = { device_code: 'device', user_code: 'ABCD', verification_uri: 'https://github.example/device' };
const PENDING = { error: 'authorization_pending' };

function run(grant: object, ...polls: object[]) {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const replies = [{ ...GRANT, ...grant }, ...polls];
  const waits: number[] = [];
  const token = runGithubDeviceFlow({
    clientId: 'app',
    poster: async () => ({ status: 200, text: JSON.stringify(replies.shift() ?? PENDING) }),
    openUrl: () => Promise.reject(new Error('no browser')),
    sleep: async (ms) => void (waits.push(ms), vi.setSystemTime(Date.now() + ms)),
  });
  return { token, waits };
}

test('each "slow_down" lengthens all later waits', async () => {
  const slow = { error: 'slow_down' };
  const { token, waits } = run({ interval: 0 }, slow, slow, PENDING, { access_token: 'token' });
  expect(await token).toBe('token');
  expect(waits).toEqual([1000, 6000, 11_000, 11_000]);
});

test('the wait ends when the code expires', async () => {
  const { token, waits } = run({ expires_in: 300 });
  await expect(token).rejects.toThrow('GitHub 授权超时');
  expect(waits).toHaveLength(60);
});

test.each([
  [{ user_code: '' }, {}, '缺少必要字段'],
  [{}, { error: 'expired_token' }, '授权码已过期'],
  [{}, {}, 'GitHub 授权失败: 未知错误'],
])('the grant %j with the reply %j fails', async (grant, reply, message) => {
  await expect(run(grant, reply).token).rejects.toThrow(message);
});
