import { beforeEach, expect, test, vi } from 'vitest';
import { type TestAccount, passTime, setUpCloud, visitor } from './testing/account.ts';

const CREATE = '/credential/v1/create';
const HOUR_MS = 3600_000;

const place = setUpCloud();
let account: TestAccount;

beforeEach(async () => {
  account = place.open(visitor(['sign-in'], ['sign-in']));
  await account.handlers.startLogin();
  place.cloud.control.requests = {};
});

test('ten concurrent callers share one credential', async () => {
  const credentials = await Promise.all(Array.from({ length: 10 }, () => account.locker.ensure()));
  expect(new Set(credentials).size).toBe(1);
  expect(credentials[0]).toBeTruthy();
  expect(place.cloud.control.requests[CREATE]).toBe(1);
});

test('discards a credential that arrives after sign-out', async () => {
  place.cloud.control.delays[CREATE] = 300;
  const late = account.locker.ensure();
  await vi.waitFor(() => expect(place.cloud.control.requests[CREATE]).toBe(1), { interval: 5, timeout: 10_000 });
  delete place.cloud.control.delays[CREATE];
  await Promise.all([account.locker.clear(), account.auth.logout()]);
  expect(await late).toBeNull();
  expect(account.locker.get()).toBeNull();
  expect(await account.locker.ensure()).toBeNull();
  expect(await account.store.get('business-credential', 'default')).toBeNull();
});

test('replaces a rejected credential unless it was just created', async () => {
  const first = await account.locker.ensure();
  await account.locker.invalidate();
  expect(account.locker.get()).toBe(first);
  passTime(2 * 60_000);
  await account.locker.invalidate();
  expect(account.locker.get()).toBeNull();
  expect(await account.locker.ensure()).not.toBe(first);
});

test('renews a credential before it expires and keeps it if renewal fails', async () => {
  const first = await account.locker.ensure();
  expect(await account.locker.renewIfNeeded()).toBe(first);
  passTime(6.5 * 24 * HOUR_MS);
  place.cloud.control.failNext[CREATE] = 500;
  expect(await account.locker.renewIfNeeded()).toBe(first);
  const renewed = await account.locker.renewIfNeeded();
  expect(renewed).not.toBe(first);
  passTime(8 * 24 * HOUR_MS);
  expect(await account.locker.ensure()).not.toBe(renewed);
});

test('notifies the renderer once when a new sign-in is required and once when it no longer is', async () => {
  const told = () =>
    account.pushes.filter(({ channel }) => channel === 'auth.reloginRequired').map((push) => push.payload);
  place.cloud.control.refuseAccessTokens = true;
  expect(await account.locker.ensure()).toBeNull();
  expect(await account.locker.ensure()).toBeNull();
  place.cloud.control.refuseAccessTokens = false;
  expect(account.handlers.getReloginRequired()).toBe(true);
  expect(told()).toEqual([true]);
  expect(await account.locker.ensure()).toBeTruthy();
  expect(told()).toEqual([true, false]);

  place.cloud.control.failNext[CREATE] = 503;
  passTime(8 * 24 * HOUR_MS);
  expect(await account.locker.ensure()).toBeNull();
  expect(account.handlers.getReloginRequired()).toBe(false);
});

test('ignores a credential left over from an interrupted logout', async () => {
  await account.locker.ensure();
  await account.auth.logout();
  account = place.open();
  await account.start();
  expect(account.locker.get()).toBeNull();
  expect(await account.store.get('business-credential', 'default')).toBeNull();
});
