import { expect, it, vi } from 'vitest';
import type { AuthStatus, PublicSession } from '#shared/account/account';
import { IPC } from '#shared/bridge/contract';
import { createAuthStore } from './auth-store.ts';
import { createMemoryStorage } from './testing/open-window.ts';
import { createScriptedPage } from './testing/scripted-page.ts';
import { UserSwitch } from './user-switch.ts';

const sessionOf = (uid: string): PublicSession => ({
  scope: '',
  expiresAt: 0,
  loggedInAt: 0,
  user: { unionId: `union-${uid}`, openid: '', uid },
});

it('reports each user change once', async () => {
  let status: AuthStatus = { phase: 'authenticated', session: sessionOf('1') };
  const page = createScriptedPage({
    auth: { getStatus: () => status, getReloginRequired: () => true, startLogin: () => sessionOf('2') },
  });
  const users: (string | undefined)[] = [];
  const store = createAuthStore({
    zarn: page.zarn,
    onUserChange: (uid) => void users.push(uid),
    onSignOutRequested() {},
  });
  await expect.poll(() => store.getState().reloginRequired).toBeTruthy();

  page.push(IPC.auth.event, status);
  page.push(IPC.auth.event, { phase: 'anonymous' });
  page.push(IPC.auth.reloginRequired, false);
  const session = await store.getState().startLogin();
  status = { phase: 'authenticated', session };
  page.push(IPC.auth.event, status);
  expect(users).toEqual(['1', undefined, '2']);
  expect(store.getState()).toMatchObject({ status, reloginRequired: false });
});

it('reports at the start that nobody is signed in, so that an interrupted deletion can end', async () => {
  const page = createScriptedPage({
    auth: { getStatus: () => ({ phase: 'anonymous' }), getReloginRequired: () => false },
  });
  const users: (string | undefined)[] = [];
  createAuthStore({ zarn: page.zarn, onUserChange: (uid) => void users.push(uid), onSignOutRequested() {} });
  await expect.poll(() => users).toEqual([undefined]);
});

it('deletes no stored data at a later sign-out if the one that should have deleted it failed', async () => {
  const page = createScriptedPage({
    auth: {
      getStatus: () => ({ phase: 'authenticated', session: sessionOf('1') }),
      getReloginRequired: () => false,
      logout: () => Promise.reject(new Error('the file is in use')),
    },
  });
  const storage = createMemoryStorage();
  const userSwitch = new UserSwitch(storage);
  userSwitch.register({ storageKeys: ['zarn.feature'] });
  const store = createAuthStore({
    zarn: page.zarn,
    onUserChange: (uid) => void userSwitch.switchTo(uid),
    onSignOutRequested: (deletesData) => userSwitch.expectDeletion(deletesData),
  });
  await expect.poll(() => userSwitch.lastUid).toBe('1');
  storage.setItem('zarn.feature', 'private');
  await expect(store.getState().logout({ deleteLocalData: true })).rejects.toThrow('in use');
  page.push(IPC.auth.event, { phase: 'anonymous' });
  expect(storage.getItem('zarn.feature')).toBe('private');
});

it('deletes no stored data at a later sign-out if the core ended before it began the one with deletion', async () => {
  const storage = createMemoryStorage();
  const start = (status: AuthStatus) => {
    const page = createScriptedPage({ auth: { getStatus: () => status, getReloginRequired: () => false } });
    const userSwitch = new UserSwitch(storage);
    userSwitch.register({ storageKeys: ['zarn.feature'] });
    const onUserChange = vi.fn((uid?: string) => void userSwitch.switchTo(uid));
    createAuthStore({ zarn: page.zarn, onUserChange, onSignOutRequested() {} });
    return vi.waitUntil(() => onUserChange.mock.calls.length > 0);
  };
  const signedIn: AuthStatus = { phase: 'authenticated', session: sessionOf('1') };
  await start(signedIn);
  storage.setItem('zarn.feature', 'private');
  new UserSwitch(storage).expectDeletion(true);
  await start(signedIn);
  await start({ phase: 'anonymous' });
  expect(storage.getItem('zarn.feature')).toBe('private');
});
