/*
 * Tests credentials and access tokens together, through sign-in, renewal, restart and logout. One
 * cloud serves the whole file, while each test gets its own data directory and a fresh login.
 * Tests set failures and delays on the cloud, move the date with `passTime`, and count requests
 * per path to tell which way a token was obtained.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Cloud } from '../../../dev/cloud/cloud.ts';
import { openTestAccount, readLogs, startTrustedCloud, visitor } from './test-account.ts';

const CREATE = '/credential/v1/create';
const TOKEN = '/oauth2/v3/token';
const GATEWAY = '/credential/v1/token';
const HOUR_MS = 3600_000;

let root: string;
let dataDir: string;
let cloud: Cloud;
let account: ReturnType<typeof openTestAccount>;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'credential-'));
  cloud = await startTrustedCloud(join(root, 'cloud'));
});

beforeEach(async () => {
  dataDir = await mkdtemp(join(root, 'data-'));
  account = openTestAccount(dataDir, cloud, visitor(['sign-in'], ['sign-in']));
  await account.handlers.startLogin();
  // Only the counters are reset. Other settings stay on the shared cloud, so a test that sets a
  // lasting delay or switch has to take it back.
  cloud.control.requests = {};
});

afterEach(() => {
  vi.useRealTimers();
  account.dispose();
});

afterAll(async () => {
  await cloud.close();
  await rm(root, { recursive: true, force: true });
});

/** Moves the clock of this process, and with it that of the cloud; timers go on as they are. */
function passTime(ms: number): void {
  // Cloud delays and `vi.waitFor` need real timers, so only `Date` is faked. Shifts add up: two
  // calls of one hour put the clock two hours ahead.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms });
}

const restart = async () => {
  // The old account must let go before another one opens the same data directory. The new one gets
  // no visitor, so it has to manage with what was stored.
  account.dispose();
  account = openTestAccount(dataDir, cloud);
  await account.start();
};

test('ten callers obtain one credential', async () => {
  const credentials = await Promise.all(Array.from({ length: 10 }, () => account.locker.ensure()));
  expect(new Set(credentials).size).toBe(1);
  // Rules out that all ten callers got null, which would also pass the check above.
  expect(credentials[0]).toBeTruthy();
  expect(cloud.control.requests[CREATE]).toBe(1);
});

test('a credential that arrives after the sign-out is dropped', async () => {
  cloud.control.delays[CREATE] = 300;
  const late = account.locker.ensure();
  // Makes sure that the creation is under way, so that the logout really overtakes it.
  await vi.waitFor(() => expect(cloud.control.requests[CREATE]).toBe(1), { interval: 5 });
  delete cloud.control.delays[CREATE];
  await account.handlers.logout();
  await account.locker.clear();
  expect(await late).toBeNull();
  expect(account.locker.get()).toBeNull();
  expect(await account.locker.ensure()).toBeNull();
  expect(await account.store.get('business-credential', 'default')).toBeNull();
});

test('a refused credential is replaced, unless it is as good as new', async () => {
  const first = await account.locker.ensure();
  await account.locker.invalidate();
  expect(account.locker.get()).toBe(first);
  // Two minutes exceed the 60-second cooldown within which a rejection is ignored.
  passTime(2 * 60_000);
  await account.locker.invalidate();
  expect(account.locker.get()).toBeNull();
  expect(await account.locker.ensure()).not.toBe(first);
});

test('an old credential is renewed in time, and kept when that fails', async () => {
  const first = await account.locker.ensure();
  expect(await account.locker.renewIfNeeded()).toBe(first);
  passTime(6.5 * 24 * HOUR_MS);
  cloud.control.failNext[CREATE] = 500;
  // The renewal fails while the old credential is still valid, so the old one is returned. The
  // failure is used up by this request, and the next call renews.
  expect(await account.locker.renewIfNeeded()).toBe(first);
  const renewed = await account.locker.renewIfNeeded();
  expect(renewed).not.toBe(first);
  passTime(8 * 24 * HOUR_MS);
  expect(await account.locker.ensure()).not.toBe(renewed);
});

test('the window is told once that the user must sign in again, and once that it is over', async () => {
  const told = () => account.pushes.filter(({ channel }) => channel === 'auth.reloginRequired').map((push) => push.payload);
  cloud.control.refuseAccessTokens = true;
  expect(await account.locker.ensure()).toBeNull();
  // A repeated refusal leaves the flag as it is, so the window isn't told again.
  expect(await account.locker.ensure()).toBeNull();
  cloud.control.refuseAccessTokens = false;
  expect(account.handlers.getReloginRequired()).toBe(true);
  expect(told()).toEqual([true]);
  expect(await account.locker.ensure()).toBeTruthy();
  expect(told()).toEqual([true, false]);

  cloud.control.failNext[CREATE] = 503;
  // Expires the credential, so that `ensure` has to ask the cloud and meets the 503, which isn't a
  // refusal of the sign-in.
  passTime(8 * 24 * HOUR_MS);
  expect(await account.locker.ensure()).toBeNull();
  expect(account.handlers.getReloginRequired()).toBe(false);
});

test('a credential left behind by a logout that was cut off is not taken up', async () => {
  await account.locker.ensure();
  // Ends the session without clearing the locker. At the next start the stored credential matches
  // no session and is wiped.
  await account.auth.logout();
  await restart();
  expect(account.locker.get()).toBeNull();
  expect(await account.store.get('business-credential', 'default')).toBeNull();
});

test('rotated refresh tokens are followed, also over a restart', async () => {
  cloud.control.rotateRefreshTokens = true;
  const tokens = new Set<string | null>();
  for (let round = 0; round < 3; round += 1) {
    // An hour is enough to make the access token due for renewal in every round.
    passTime(HOUR_MS);
    const [token, same] = await Promise.all([
      account.auth.ensureFreshAccessToken(),
      account.auth.ensureFreshAccessToken(),
    ]);
    expect(same).toBe(token);
    tokens.add(token);
    // The next round can only succeed if the rotated refresh token was stored before the restart.
    await restart();
  }
  cloud.control.rotateRefreshTokens = false;
  expect(tokens).not.toContain(null);
  expect(tokens.size).toBe(3);
  // Six calls in three rounds make three requests, because the two parallel calls share one.
  expect(cloud.control.requests[TOKEN]).toBe(3);
});

test('the credential renews tokens first; the account service serves when that fails', async () => {
  // The gateway route is used once there is a credential. The test above creates none, so its
  // renewals go to the account service.
  await account.locker.ensure();
  const first = await account.auth.ensureFreshAccessToken();
  passTime(HOUR_MS);
  const viaGateway = await account.auth.ensureFreshAccessToken();
  expect(viaGateway).not.toBe(first);
  expect(cloud.control.requests).toMatchObject({ [GATEWAY]: 1 });
  expect(cloud.control.requests[TOKEN]).toBeUndefined();

  // The gateway fails once, so this renewal falls back to the account service and raises its count
  // from none to one.
  cloud.control.failNext[GATEWAY] = 500;
  const direct = await account.auth.ensureFreshSkillAccessToken();
  expect(direct).toBeTruthy();
  expect(cloud.control.requests[TOKEN]).toBe(1);
  // Neither the tokens nor the credential may appear in the logs in full.
  for (const secret of [viaGateway, direct, account.locker.get()]) {
    expect(await readLogs(dataDir)).not.toContain(secret);
  }
});

test('a gateway may be the only way, and may be asked every time', async () => {
  const refused = () => Promise.reject(new Error('closed'));
  account.auth.setGatewayTokenRefresher(refused, { noFallback: true });
  const held = await account.auth.ensureFreshAccessToken();
  // Even a forced renewal returns the held token if the gateway fails while that token is still
  // valid.
  expect(await account.auth.ensureFreshAccessToken({ force: true })).toBe(held);
  account.auth.setGatewayTokenRefresher(async () => ' from the gateway ', { alwaysRefresh: true });
  // The gateway is asked although the held token is still valid, and blanks around its answer are
  // trimmed.
  expect(await account.auth.ensureFreshAccessToken()).toBe('from the gateway');
  account.auth.setGatewayTokenRefresher(refused, { noFallback: true });
  passTime(HOUR_MS);
  // An hour later the held token no longer serves, and without a fallback the result is null
  // rather than a request to the account service.
  expect(await account.auth.ensureFreshAccessToken()).toBeNull();
  expect(cloud.control.requests[TOKEN]).toBeUndefined();
});

test('a token that is renewed during the logout is dropped', async () => {
  passTime(HOUR_MS);
  cloud.control.delays[TOKEN] = 300;
  const late = account.auth.ensureFreshAccessToken();
  // The logout has to start while the renewal is pending, or there would be no late token to drop.
  await vi.waitFor(() => expect(cloud.control.requests[TOKEN]).toBe(1), { interval: 5 });
  delete cloud.control.delays[TOKEN];
  await account.auth.logout();
  expect(await late).toBeNull();
  expect(account.auth.ensureAuthenticated()).toBeNull();
  // A late token written to the store would bring the session back at the next start.
  expect(await account.store.get('auth-session', 'default')).toBeNull();
});
