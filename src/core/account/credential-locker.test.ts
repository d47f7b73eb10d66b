/*
 * Exercises the credential locker through a signed-in test account and a cloud that the tests
 * control. Each test starts after a login with the request counters emptied, so a count of 1 means
 * one request made by the test itself. Tests steer the cloud through delays, refusals and one-off
 * failures, move time with `advanceClock`, then compare what the locker returns, holds in memory
 * and leaves in the store.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type TestAccount, advanceClock, setUpCloud, browserUser } from './testing/account.ts';

const CREATE = '/credential/v1/create';
const TOKEN = '/oauth2/v3/token';
const HOUR_MS = 3600_000;

const fixture = setUpCloud();
let account: TestAccount;

beforeEach(async () => {
  account = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await account.handlers.startLogin();
  fixture.cloud.control.requests = {};
});

test('ten concurrent callers share one credential', async () => {
  const credentials = await Promise.all(Array.from({ length: 10 }, () => account.credential()));
  expect(new Set(credentials).size).toBe(1);
  // Ten nulls would also make a set of size one, so the value itself is checked too.
  expect(credentials[0]).toBeTruthy();
  expect(fixture.cloud.control.requests[CREATE]).toBe(1);
});

test('discards a credential that arrives after sign-out', async () => {
  fixture.cloud.control.delays[CREATE] = 300;
  const late = account.credential();
  // Signing out before the request has reached the cloud would miss the race that this test is
  // about.
  await vi.waitFor(() => expect(fixture.cloud.control.requests[CREATE]).toBe(1), { interval: 5 });
  delete fixture.cloud.control.delays[CREATE];
  // `clear` raises the generation, so the pending creation no longer counts as current and
  // resolves to null instead of storing its result.
  await Promise.all([account.locker.clear(), account.auth.logout()]);
  expect(await late).toBeNull();
  expect(account.locker.get()).toBeNull();
  expect(await account.credential()).toBeNull();
  expect(await account.store.get('business-credential', 'default')).toBeNull();
});

test('replaces a rejected credential unless it was just created', async () => {
  const first = await account.credential();
  await account.locker.invalidate();
  // The credential is younger than the 60-second cooldown, so the rejection is ignored. Two
  // minutes later the same call wipes it.
  expect(account.locker.get()).toBe(first);
  advanceClock(2 * 60_000);
  await account.locker.invalidate();
  expect(account.locker.get()).toBeNull();
  expect(await account.credential()).not.toBe(first);

  // After the computer's clock has been set back, nothing says how old it is.
  advanceClock(-HOUR_MS);
  // `createdAt` now lies about an hour ahead, so the age is negative and the cooldown doesn't
  // protect the credential.
  await account.locker.invalidate();
  expect(account.locker.get()).toBeNull();
});

test('renews a credential before it expires and keeps it if renewal fails', async () => {
  const first = await account.credential();
  expect(await account.locker.renewIfNeeded()).toBe(first);
  // The credential must now have less than 24 hours left but not be expired: an expired one would
  // be wiped first, and the failed renewal would return null.
  advanceClock(6.5 * 24 * HOUR_MS);
  fixture.cloud.control.failNext[CREATE] = 500;
  expect(await account.locker.renewIfNeeded()).toBe(first);
  const renewed = await account.locker.renewIfNeeded();
  expect(renewed).not.toBe(first);
  advanceClock(8 * 24 * HOUR_MS);
  expect(await account.credential()).not.toBe(renewed);
});

test('notifies the renderer once when a new sign-in is required and once when it no longer is', async () => {
  const pushed = () =>
    account.pushes.filter(({ channel }) => channel === 'auth.reloginRequired').map((push) => push.payload);
  fixture.cloud.control.refuseAccessTokens = true;
  expect(await account.credential()).toBeNull();
  expect(await account.credential()).toBeNull();
  fixture.cloud.control.refuseAccessTokens = false;
  // The flag outlasts the refusal itself. It is lowered only when a new credential is accepted or
  // the user changes.
  expect(account.handlers.getReloginRequired()).toBe(true);
  expect(pushed()).toEqual([true]);
  expect(await account.credential()).toBeTruthy();
  expect(pushed()).toEqual([true, false]);

  fixture.cloud.control.failNext[CREATE] = 503;
  advanceClock(8 * 24 * HOUR_MS);
  expect(await account.credential()).toBeNull();
  // A 503 says nothing about the sign-in, so the user isn't asked to repeat it.
  expect(account.handlers.getReloginRequired()).toBe(false);

  // The sign-in page tells the user that their account is locked.
  fixture.cloud.control.failNext[CREATE] = 403;
  expect(await account.credential()).toBeNull();
  // A 403 counts as a refusal only if it carries the service's own error code.
  expect(account.handlers.getReloginRequired()).toBe(true);
});

test.each([
  ['is unavailable', 8, 500, false],
  ['is busy', 8, 429, false],
  ['refuses every request for a moment', 8, 401, false],
  ['refuses the refresh token', 181, undefined, true],
])(
  'an expired sign-in must be repeated only if it was refused: the account service %s',
  async (_case, days, failure, isRequired) => {
    advanceClock(days * 24 * HOUR_MS);
    if (failure) fixture.cloud.control.failNext[TOKEN] = failure;
    expect(await account.credential()).toBeNull();
    expect(account.handlers.getReloginRequired()).toBe(isRequired);
    // The injected failure hits one request, so the second attempt succeeds, while a refused
    // refresh token stays refused.
    expect(Boolean(await account.credential())).toBe(!isRequired);
  },
);

test('ignores a credential left over from an interrupted logout', async () => {
  await account.credential();
  // Leaves out `locker.clear()`, so the stored credential outlives the session.
  await account.auth.logout();
  account = fixture.open();
  await account.start();
  expect(account.locker.get()).toBeNull();
  expect(await account.store.get('business-credential', 'default')).toBeNull();
});

test('gives the credential only to the services of the account', async () => {
  const { modelApi, conversationReport } = fixture.cloud.services.zones.prod;
  const host = new URL(modelApi).host;
  for (const own of [modelApi, `https://${host}/other`, conversationReport!]) {
    expect(await account.locker.ensure(own)).toBeTruthy();
  }
  // Compared by origin, these differ in scheme or host. In the `@` address the real host is mere
  // user information and the request would go to `a.test`.
  const foreign = [
    `http://${host}/`,
    'http://192.168.1.9:8080/v1',
    `https://${host}.test/`,
    `wss://${host}@a.test/`,
    '',
  ];
  for (const url of foreign) await expect(account.locker.ensure(url)).rejects.toThrow('登录凭据只发给账号自己的服务');
});
