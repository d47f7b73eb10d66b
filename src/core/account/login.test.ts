import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Cloud } from '../../../dev/cloud/cloud.ts';
import { type Click, openTestAccount, readLogs, startTrustedCloud, visitor } from './test-account.ts';

const UID = '260086000111';
const OTHER_UID = '9007199254740993123';

let root: string;
let dataDir: string;
let cloud: Cloud;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'login-'));
  cloud = await startTrustedCloud(join(root, 'cloud'));
});

beforeEach(async () => {
  dataDir = await mkdtemp(join(root, 'data-'));
});

afterAll(async () => {
  await cloud.close();
  await rm(root, { recursive: true, force: true });
});

test('a user signs in by two pages, is known after a restart, and no token leaves the core', async () => {
  const first = openTestAccount(dataDir, cloud, visitor(['sign-in'], ['sign-in']));
  await first.start();
  expect(first.handlers.getStatus()).toEqual({ phase: 'anonymous' });
  const session = await first.handlers.startLogin();
  expect(session.user).toMatchObject({ uid: UID, nickname: '林晓' });
  expect(first.users.active).toBe(UID);
  expect(await first.locker.ensure()).toBeTruthy();

  const secrets = [...first.auth.collectSecretValuesForLogGuard(), first.locker.get()!];
  expect(secrets).toHaveLength(7);
  const seen = JSON.stringify([session, first.handlers.getStatus(), first.pushes]) + (await readLogs(dataDir));
  for (const secret of secrets) expect(seen).not.toContain(secret);
  first.dispose();

  const second = openTestAccount(dataDir, cloud);
  await second.start();
  expect(second.handlers.getStatus()).toEqual({ phase: 'authenticated', session });
  expect(second.locker.get()).toBe(first.locker.get());
  second.dispose();
});

test.each<[string, Click[][], string]>([
  ['closes the first page', [], '用户取消了登录'],
  ['closes the second page', [['sign-in']], '用户取消了登录'],
  ['refuses', [['refuse']], 'Quendra授权失败：你拒绝了授权'],
  ['takes two accounts', [['sign-in'], ['other-account', 'sign-in']], '技能侧授权账号与登录账号不一致'],
])('nobody is signed in when the user %s', async (_case, pages, message) => {
  const { handlers, pushes, users, store, dispose } = openTestAccount(dataDir, cloud, visitor(...pages));
  await expect(handlers.startLogin()).rejects.toThrow(message);
  expect(handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(handlers.getWebLoginState()).toEqual({ phase: 'idle' });
  expect(pushes.at(-1)).toEqual({ channel: 'auth.event', payload: { phase: 'anonymous' } });
  expect(users.active).toBeNull();
  expect(await store.get('auth-session', 'default')).toBeNull();
  dispose();
});

test('an account keeps every digit of its uid, and the next one finds nothing of it', async () => {
  const pages = visitor(['other-account', 'sign-in'], ['sign-in'], ['other-account', 'sign-in'], ['sign-in']);
  const { handlers, users, locker, dispose } = openTestAccount(dataDir, cloud, pages);
  await handlers.startLogin();
  expect(users.active).toBe(OTHER_UID);
  const credential = await locker.ensure();
  await handlers.startLogin();
  expect(users.active).toBe(UID);
  expect(locker.get()).toBeNull();
  expect(await locker.ensure()).not.toBe(credential);
  expect(locker.getUid()).toBe(UID);
  dispose();
});

test('a failed user switch fails the login and leaves no session', async () => {
  const { handlers, users, dispose } = openTestAccount(dataDir, cloud, visitor(['sign-in'], ['sign-in']));
  users.enterUser = () => Promise.reject(new Error('no room for the user'));
  await expect(handlers.startLogin()).rejects.toThrow('no room for the user');
  expect(handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(await readLogs(dataDir)).toMatch(/auth\.user-switch.*failed/);
  dispose();
});

test('a cancel ends a login that is waiting for the user or for the cloud', async () => {
  const waiting = openTestAccount(dataDir, cloud, (_url, _callback, signal) => {
    return new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(new Error('page is gone'))));
  });
  const login = waiting.handlers.startLogin();
  expect(waiting.handlers.startLogin()).toBe(login);
  await vi.waitFor(() => expect(waiting.handlers.getWebLoginState()).toMatchObject({ phase: 'authorizing' }));
  await waiting.handlers.cancelLogin();
  await expect(login).rejects.toThrow('用户取消了登录');
  waiting.dispose();

  const exchanging = openTestAccount(dataDir, cloud, visitor(['sign-in'], ['sign-in']));
  const path = '/oauth2/v3/token';
  const requests = cloud.control.requests[path];
  cloud.control.delays[path] = 10_000;
  const isCancelled = expect(exchanging.handlers.startLogin()).rejects.toThrow('用户取消了登录');
  await vi.waitFor(() => expect(cloud.control.requests[path]).not.toBe(requests));
  await exchanging.handlers.cancelLogin();
  await isCancelled;
  delete cloud.control.delays[path];
  exchanging.dispose();
});

test('a logout that comes during the user switch waits for it and then holds', async () => {
  const { handlers, users, store, dispose } = openTestAccount(dataDir, cloud, visitor(['sign-in'], ['sign-in']));
  let logout: unknown;
  const { enterUser } = users;
  users.enterUser = async (uid) => {
    logout = handlers.logout();
    await enterUser(uid);
  };
  await handlers.startLogin();
  await logout;
  expect(users.active).toBeNull();
  expect(handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(await store.get('auth-session', 'default')).toBeNull();
  dispose();
});

test('a start signs out when the second grant is missing, but not when it only could not be read', async () => {
  const signedIn = openTestAccount(dataDir, cloud, visitor(['sign-in'], ['sign-in']));
  await signedIn.handlers.startLogin();
  signedIn.dispose();

  const unreadable = openTestAccount(dataDir, cloud);
  const { read } = unreadable.store;
  unreadable.store.read = async function (this: typeof unreadable.store, service, account) {
    if (service === 'skill-auth-session') throw new Error('the registry tool took too long');
    return read.call(this, service, account);
  };
  await unreadable.start();
  expect(unreadable.handlers.getStatus()).toMatchObject({ phase: 'authenticated' });
  unreadable.dispose();

  const incomplete = openTestAccount(dataDir, cloud);
  await incomplete.store.remove('skill-auth-session', 'default');
  await incomplete.start();
  expect(incomplete.handlers.getStatus()).toEqual({ phase: 'anonymous' });
  expect(incomplete.handlers.consumeReauthReason()).toBe('云空间功能已升级，请重新登录后使用');
  expect(incomplete.handlers.consumeReauthReason()).toBeNull();
  incomplete.dispose();
});
