/*
 * Tests token refresh through a signed-in account and counts the requests that reach each endpoint
 * of the development cloud. Every test starts after a sign-in with cleared counters, so the counts
 * cover only its own requests. Tokens expire by moving the date, not by waiting. The table at the
 * end calls the response parser directly.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type TestAccount, advanceClock, readLogs, setUpCloud, browserUser } from './testing/account.ts';
import { parseRefreshTokenResponse } from './token-refresh.ts';

const TOKEN = '/oauth2/v3/token';
const GATEWAY = '/credential/v1/token';
const HOUR_MS = 3600_000;

const fixture = setUpCloud();
let account: TestAccount;

beforeEach(async () => {
  // Two browser visits are answered with one click each. A further visit would be closed at once.
  account = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await account.handlers.startLogin();
  fixture.cloud.control.requests = {};
});

test('uses rotated refresh tokens, also after a restart', async () => {
  fixture.cloud.control.rotateRefreshTokens = true;
  const tokens = new Set<string | null>();
  for (let round = 0; round < 3; round += 1) {
    advanceClock(HOUR_MS);
    // Both calls start before either ends, so they share one refresh. That is why three rounds
    // make three requests, not six.
    const [token, same] = await Promise.all([
      account.auth.ensureFreshAccessToken(),
      account.auth.ensureFreshAccessToken(),
    ]);
    expect(same).toBe(token);
    tokens.add(token);
    // The reopened account has only the data directory to go on, so the next round works only if
    // the rotated refresh token was saved.
    account = fixture.open();
    await account.start();
  }
  // The shared setup doesn't reset this switch, so it is turned off here for the tests that
  // follow.
  fixture.cloud.control.rotateRefreshTokens = false;
  expect(tokens).not.toContain(null);
  expect(tokens.size).toBe(3);
  expect(fixture.cloud.control.requests[TOKEN]).toBe(3);
});

test('refreshes through the gateway first and falls back to the account service', async () => {
  // Prepares the gateway route. The test above skips this call and expects its refreshes at TOKEN.
  await account.credential();
  const first = await account.auth.ensureFreshAccessToken();
  advanceClock(HOUR_MS);
  const viaGateway = await account.auth.ensureFreshAccessToken();
  expect(viaGateway).not.toBe(first);
  expect(fixture.cloud.control.requests).toMatchObject({ [GATEWAY]: 1 });
  expect(fixture.cloud.control.requests[TOKEN]).toBeUndefined();

  // Fails one gateway request. The other grant's token is out of date too, so its refresh tries
  // the gateway and then reaches TOKEN once.
  fixture.cloud.control.failNext[GATEWAY] = 500;
  const direct = await account.auth.ensureFreshSkillAccessToken();
  expect(direct).toBeTruthy();
  expect(fixture.cloud.control.requests[TOKEN]).toBe(1);
  for (const secret of [viaGateway, direct, account.locker.get()]) {
    expect(await readLogs(fixture.dataDir)).not.toContain(secret);
  }
});

test('supports gateway-only and always-refresh modes', async () => {
  const refused = () => Promise.reject(new Error('closed'));
  account.auth.setGatewayTokenRefresher(refused, { noFallback: true });
  const held = await account.auth.ensureFreshAccessToken();
  // The forced refresh fails without a fallback, but the held token has not expired, so it is
  // returned.
  expect(await account.auth.ensureFreshAccessToken({ force: true })).toBe(held);
  // The held token is still valid here. `alwaysRefresh` replaces it anyway, and the spaces around
  // the new one are trimmed.
  account.auth.setGatewayTokenRefresher(async () => ' from the gateway ', { alwaysRefresh: true });
  expect(await account.auth.ensureFreshAccessToken()).toBe('from the gateway');
  account.auth.setGatewayTokenRefresher(refused, { noFallback: true });
  advanceClock(HOUR_MS);
  // Now the held token has expired as well, so the result is null and not an outdated token.
  expect(await account.auth.ensureFreshAccessToken()).toBeNull();
  expect(fixture.cloud.control.requests[TOKEN]).toBeUndefined();
});

test('discards a token that is refreshed during logout', async () => {
  advanceClock(HOUR_MS);
  fixture.cloud.control.delays[TOKEN] = 300;
  const late = account.auth.ensureFreshAccessToken();
  // Waits until the delayed request has reached the cloud, so that the logout happens in the
  // middle of the refresh. Only the date is faked, so this polling runs in real time.
  await vi.waitFor(() => expect(fixture.cloud.control.requests[TOKEN]).toBe(1), { interval: 5 });
  delete fixture.cloud.control.delays[TOKEN];
  await account.auth.logout();
  // The session is no longer the one that the refresh started from, so its result is dropped and
  // must not be written back to the store.
  expect(await late).toBeNull();
  expect(account.auth.ensureAuthenticated()).toBeNull();
  expect(await account.store.get('auth-session', 'default')).toBeNull();
});

// The parser looks for JSON first, then for an error, then for the token. Numeric error codes
// become text, an empty error counts as none, a lifetime of "600" becomes 600, and a missing one
// becomes 3600.
test.each([
  ['<html>', { ok: false, error: 'invalid_response', errorDescription: '刷新响应非 JSON' }],
  ['{"expires_in":5}', { ok: false, error: 'invalid_response', errorDescription: '刷新响应缺少 access_token' }],
  ['{"error":5,"sub_error":7}', { ok: false, error: '5', errorDescription: 'sub_error=7' }],
  [
    '{"error":"e","error_description":"why","sub_error":7}',
    { ok: false, error: 'e', errorDescription: 'why sub_error=7' },
  ],
  ['{"access_token":"a","expires_in":"600"}', expect.objectContaining({ expiresIn: 600 })],
  ['{"access_token":"a","error":""}', expect.objectContaining({ ok: true, accessToken: 'a', expiresIn: 3600 })],
])('parses the refresh response %s', (body, expected) => {
  expect(parseRefreshTokenResponse(body)).toEqual(expected);
});
