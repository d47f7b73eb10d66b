/*
 * Runs the account handlers against a simulated cloud and checks sign-in, restored sessions,
 * switching, cancelling, logout and migration. A scripted browser user supplies the clicks for the
 * authorization pages, one list per page in the order the pages open. Opening the fixture again
 * within a test plays the part of a restart, because the new instance finds what the earlier one
 * stored. Several tests replace a method of the store or of the users object to make one step fail
 * or to observe the state in the middle of an operation.
 */
import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { directRoutes } from '#core/base';
import { createPlatform } from '#shell';
import type { Dialect } from '../../../dev/dialect.ts';
import { type Click, readLogs, setUpCloud, browserUser } from './testing/account.ts';

const UID = '260086000111';
/**
 * Larger than Number.MAX_SAFE_INTEGER (9007199254740991), so a uid that passed through a
 * JavaScript number would come back with different digits.
 */
const OTHER_UID = '9007199254740993123';

const fixture = setUpCloud();

test.each<Dialect>(['usual', 'alternate'])(
  'signs in through two pages, restores the session and keeps tokens in the core (%s dialect)',
  async (dialect) => {
    fixture.cloud.control.dialect = dialect;
    const first = fixture.open(browserUser(['sign-in'], ['sign-in']));
    await first.start();
    expect(first.handlers.getStatus()).toEqual({ phase: 'anonymous' });
    const session = await first.handlers.startLogin();
    expect(session.user).toMatchObject({ uid: UID, displayName: '林晓' });
    expect(first.users.active).toBe(UID);
    // Fetching the credential here also fills the locker, which the list of secrets below relies
    // on.
    expect(await first.credential()).toBeTruthy();

    const secrets = [...first.auth.collectSecretValuesForLogGuard(), first.locker.get()!];
    // Six values from the auth object plus the locker's credential. The exact count keeps the loop
    // below from passing on an incomplete list.
    expect(secrets).toHaveLength(7);
    // Everything collected here leaves the core: the login's reply, the status, the pushed events
    // and the logs.
    const seen =
      JSON.stringify([session, first.handlers.getStatus(), first.pushes]) + (await readLogs(fixture.dataDir));
    for (const secret of secrets) expect(seen).not.toContain(secret);

    // Opened without a browser user, so the session has to come from storage and not from a new
    // sign-in.
    const second = fixture.open();
    await second.start();
    expect(second.handlers.getStatus()).toEqual({ phase: 'authenticated', session });
    expect(second.locker.get()).toBe(first.locker.get());
  },
);

test.each<[string, Click[][], string]>([
  ['closes the first page', [], '用户取消了登录'],
  ['closes the second page', [['sign-in']], '用户取消了登录'],
  ['denies access', [['refuse']], 'Quendra授权失败：你拒绝了授权'],
  ['uses two different accounts', [['sign-in'], ['other-account', 'sign-in']], '技能侧授权账号与登录账号不一致'],
])('stays signed out when the user %s', async (_case, pages, message) => {
  // An empty or short list means that the user closes the next page: no lists closes the first
  // page, one list closes the second.
  const { handlers, pushes, users, store } = fixture.open(browserUser(...pages));
  await expect(handlers.startLogin()).rejects.toThrow(message);
  expect(handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(handlers.getWebLoginState()).toEqual({ phase: 'idle' });
  expect(pushes.at(-1)).toEqual({ channel: 'auth.event', payload: { phase: 'anonymous' } });
  expect(users.active).toBeNull();
  // A login that fails halfway must not leave the first grant in the store, or the next start
  // could find half a session.
  expect(await store.get('auth-session', 'default')).toBeNull();
});

test.each([
  ['ENOTFOUND', 'getaddrinfo ENOTFOUND account.example', '连接不上 Quendra 账号服务，请检查网络设置后重试'],
  ['TIMEOUT', '请求超时', '连接不上 Quendra 账号服务，请检查网络设置后重试'],
  [
    'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
    'unable to verify the first certificate',
    'Quendra 账号服务的证书不受信任，请检查电脑的日期和网络',
  ],
])('explains a login that fails with %s', async (code, text, explanation) => {
  const { handlers } = fixture.open(browserUser(['sign-in'], ['sign-in']));
  const unreachable = Object.assign(new Error(text), { code });
  // The spy sits on a shared module object, so it is restored when the test finishes, even if an
  // expectation fails.
  const request = vi.spyOn(directRoutes, 'requestWithProxyFallback').mockRejectedValue(unreachable);
  onTestFinished(() => request.mockRestore());
  await expect(handlers.startLogin()).rejects.toThrow(explanation);
  // The user reads the explanation, while the log keeps the original error text for diagnosis.
  expect(await readLogs(fixture.dataDir)).toContain(text);
});

test('preserves every digit of a uid and keeps no state from the previous account', async () => {
  // "other-account" toggles the account, and the choice carries over to later pages. The first
  // login therefore uses OTHER_UID on both pages, and the third list switches back to UID for the
  // second login.
  const pages = browserUser(['other-account', 'sign-in'], ['sign-in'], ['other-account', 'sign-in'], ['sign-in']);
  const { handlers, users, locker, credential } = fixture.open(pages);
  await handlers.startLogin();
  expect(users.active).toBe(OTHER_UID);
  const first = await credential();
  await handlers.startLogin();
  expect(users.active).toBe(UID);
  // The switch empties the locker. The new account's credential appears only once it is requested
  // in the next line.
  expect(locker.get()).toBeNull();
  expect(await credential()).not.toBe(first);
  expect(locker.getUid()).toBe(UID);
});

test('a failed account switch leaves the user signed out, also after a restart', async () => {
  const pages = browserUser(['sign-in'], ['sign-in'], ['other-account', 'sign-in'], ['sign-in']);
  const { handlers, users } = fixture.open(pages);
  await handlers.startLogin();
  // Replaced after the first login, so only the switch to the other account fails. The first user
  // must not remain signed in as a fallback.
  users.enterUser = () => Promise.reject(new Error('the store is locked'));
  await expect(handlers.startLogin()).rejects.toThrow('the store is locked');
  expect(handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(users.active).toBeNull();
  expect(await readLogs(fixture.dataDir)).toMatch(/auth\.user-switch.*failed/);

  // The failed switch must not leave a session in the store either, or the restart would bring a
  // user back.
  const second = fixture.open();
  await second.start();
  expect(second.handlers.getStatus()).toEqual({ phase: 'anonymous' });
});

test('keeps the login for this run when a session cannot be stored, and stores it once that works', async () => {
  // Only the timeout functions are faked, so the retry can be triggered at will while dates and
  // other timers stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { handlers, store } = fixture.open(browserUser(['sign-in'], ['sign-in']));
  const { set } = store;
  // Only the second grant's session fails to be stored. The original method is called with the
  // store as its receiver, which it lost when it was taken out of the object.
  store.set = async function (this: typeof store, service, ...rest) {
    if (service === 'skill-auth-session') throw new Error('disk full');
    return set.call(this, service, ...rest);
  };
  await handlers.startLogin();
  expect(handlers.getStatus()).toMatchObject({ phase: 'authenticated' });

  const second = fixture.open();
  await second.start();
  expect(second.handlers.getStatus()).toEqual({ phase: 'anonymous' });
  // No reason is offered here, whereas a start that finds just the second grant missing gives one,
  // as a later test shows.
  expect(second.handlers.consumeReauthReason()).toBeNull();

  store.set = set;
  // Advancing the clock by a minute fires the pending retry. The write may still be running
  // afterwards, hence the poll.
  await vi.advanceTimersByTimeAsync(60_000);
  await expect.poll(() => store.get('skill-auth-session', 'default')).not.toBeNull();
  const third = fixture.open();
  await third.start();
  expect(third.handlers.getStatus()).toMatchObject({ phase: 'authenticated' });
});

test('cancels a login that is waiting for the user or for the cloud', async () => {
  // This page ends only through the abort signal, and with an error of its own. The login must
  // still report the cancellation and not "page is gone".
  const waiting = fixture.open((_url, _callback, signal) => {
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(new Error('page is gone'))));
  });
  const login = waiting.handlers.startLogin();
  // A second start during a running login returns the very same promise, so no second set of pages
  // opens.
  expect(waiting.handlers.startLogin()).toBe(login);
  await expect.poll(() => waiting.handlers.getWebLoginState()).toMatchObject({ phase: 'authorizing' });
  await waiting.handlers.cancelLogin();
  await expect(login).rejects.toThrow('用户取消了登录');

  const exchanging = fixture.open(browserUser(['sign-in'], ['sign-in']));
  const { control } = fixture.cloud;
  const path = '/oauth2/v3/token';
  // Remembered before the login starts, since the path may already have been requested. A changed
  // value shows that the code exchange has reached the cloud.
  const requests = control.requests[path];
  control.delays[path] = 15_000;
  // The expectation is attached before the cancellation, so the rejection already has a handler
  // when it occurs.
  const isCancelled = expect(exchanging.handlers.startLogin()).rejects.toThrow('用户取消了登录');
  await vi.waitFor(() => expect(control.requests[path]).not.toBe(requests));
  await exchanging.handlers.cancelLogin();
  await isCancelled;
  delete control.delays[path];
});

test('a logout during the user switch waits for the switch and then takes effect', async () => {
  const { handlers, users, store } = fixture.open(browserUser(['sign-in'], ['sign-in']));
  let logout: unknown;
  const { enterUser } = users;
  users.enterUser = async (uid) => {
    // The logout is started but not awaited here. It waits for the user switch, which is this very
    // function, so awaiting it would block both forever.
    logout = handlers.logout();
    await enterUser(uid);
  };
  await handlers.startLogin();
  await logout;
  expect(users.active).toBeNull();
  expect(handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(await store.get('auth-session', 'default')).toBeNull();
});

test('a page that opens during a logout finds nobody signed in', async () => {
  const { handlers, users } = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await handlers.startLogin();
  const seen: unknown[] = [];
  // Samples the status at the moment the user is being left, as a page opened just then would. The
  // status must already be anonymous by that time.
  users.leaveUser = async () => void seen.push(await handlers.getStatus());
  await handlers.logout();
  expect(seen).toEqual([{ phase: 'anonymous' }]);
});

test('signs out at startup when the second grant is missing, but not when it is only unreadable', async () => {
  const signedIn = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await signedIn.handlers.startLogin();

  const unreadable = fixture.open();
  const { read } = unreadable.store;
  // Throws for the second grant only. A read error says nothing about whether the grant exists, so
  // the user stays signed in.
  unreadable.store.read = async function (this: typeof unreadable.store, service, account) {
    if (service === 'skill-auth-session') throw new Error('registry tool timed out');
    return read.call(this, service, account);
  };
  await unreadable.start();
  expect(unreadable.handlers.getStatus()).toMatchObject({ phase: 'authenticated' });

  const incomplete = fixture.open();
  // Now the second grant is really absent while the first is still stored, which ends the session
  // and leaves a reason for the login page.
  await incomplete.store.remove('skill-auth-session', 'default');
  await incomplete.start();
  expect(incomplete.handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(incomplete.handlers.consumeReauthReason()).toBe('云空间功能已升级，请重新登录后使用');
  // Reading the reason clears it, so it is shown once.
  expect(incomplete.handlers.consumeReauthReason()).toBeNull();
});

test.each([
  [Object.assign(new Error('EBUSY: resource busy'), { code: 'EBUSY' }), '文件正被其他程序占用，请稍后重试'],
  [new TypeError('x is undefined'), '本机数据无法读取'],
])('the login page says why a sign-in could not be restored: %s', async (error, cause) => {
  const signedIn = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await signedIn.handlers.startLogin();
  const restarted = fixture.open();
  await restarted.start();
  // Called directly with the error. EBUSY gets its own explanation, and an unexpected TypeError
  // gets the general one without its message.
  await restarted.auth.giveUpRestored(error);
  expect(restarted.handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(restarted.handlers.consumeReauthReason()).toBe(`没能恢复上次的登录（${cause}），请重新登录`);
});

test('migrates the files of an earlier version once', async () => {
  const first = fixture.open(browserUser(['sign-in'], ['sign-in']));
  await first.handlers.startLogin();
  await first.credential();
  // Maps the service name in today's store to the file that held the same secret before.
  const files = { 'auth-session': 'auth-session.dat', 'business-credential': 'credential-locker.json' };
  const platform = createPlatform({ dataDir: fixture.dataDir });
  // Moves both secrets back into protected files and removes them from the store. The second grant
  // stays in the store, because a start without it would sign the user out.
  for (const [service, file] of Object.entries(files)) {
    const secret = await first.store.get(service, 'default');
    await writeFile(join(fixture.dataDir, file), await platform.protect(secret!));
    await first.store.remove(service, 'default');
  }
  const second = fixture.open();
  await second.start();
  expect(second.handlers.getStatus()).toEqual(first.handlers.getStatus());
  expect(second.locker.get()).toBe(first.locker.get());
  // The files are deleted once they have been read, so a later start cannot import them again.
  for (const file of Object.values(files)) expect(existsSync(join(fixture.dataDir, file))).toBe(false);
});
