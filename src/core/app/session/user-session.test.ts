import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { UserArea, UserScope } from '#core/base';
import { UserSessionCoordinator } from './user-session.ts';

let dataDir: string;
let steps: string[];
let failOnce: string | undefined;
let users: UserSessionCoordinator;

const area = (name: string): UserArea => ({
  async enter(user) {
    if (failOnce === name) {
      failOnce = undefined;
      throw new Error(`${name} failed`);
    }
    steps.push(`${name} in ${user.uid}`);
  },
  async leave() {
    await new Promise((resolve) => setImmediate(resolve));
    steps.push(`${name} out`);
  },
});

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'users-'));
  steps = [];
  failOnce = undefined;
  users = createUsers();
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

function createUsers(): UserSessionCoordinator {
  const log = { info() {}, warn() {}, error() {}, writeAudit() {} };
  return new UserSessionCoordinator({
    dataDir,
    log,
    areas: () => [area('files'), area('agent')],
    deleteUserFolders: async (root) => {
      if (failOnce === 'folders') throw new Error('disk full');
      steps.push(`folders of ${root}`);
    },
    clearWebviewPartitions: async () => void steps.push('partitions cleared'),
  });
}

test('leaves all areas of the previous user before entering the next', async () => {
  await users.enterUser('1');
  const first = users.activeUser() as UserScope;
  steps = [];
  await Promise.all([users.enterUser('2'), users.enterUser('2'), users.leaveUser()]);
  expect(first.signal.aborted).toBe(true);
  expect(steps).toEqual([
    'agent out',
    'files out',
    'partitions cleared',
    'files in 2',
    'agent in 2',
    'agent out',
    'files out',
    'partitions cleared',
  ]);
  expect(users.activeUser()).toBeUndefined();
});

test('a switch that fails halfway leaves no active user and can be retried', async () => {
  failOnce = 'agent';
  await expect(users.enterUser('1')).rejects.toThrow('agent failed');
  expect(users.activeUser()).toBeUndefined();
  steps = [];
  await users.enterUser('1');
  expect(steps).toContain('agent in 1');
});

test('deletes only the data of the user signing out, and only on request', async () => {
  await users.enterUser('1');
  const { root } = users.activeUser()!;
  const other = join(dataDir, 'users', 'other');
  for (const folder of [root, other]) {
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'x'), 'x');
  }
  await users.leaveUser();
  expect((await stat(root)).isDirectory()).toBe(true);

  await users.enterUser('1');
  await users.leaveUser({ deleteData: true });
  await expect(stat(root)).rejects.toThrow('ENOENT');
  expect((await stat(other)).isDirectory()).toBe(true);
  expect(steps).toContain(`folders of ${root}`);
});

test('a deletion that was interrupted is finished at the next start, unless the user is back', async () => {
  await users.enterUser('1');
  const { root, key } = users.activeUser()!;
  const start = async () => {
    await mkdir(join(dataDir, 'deletions'), { recursive: true });
    await writeFile(join(dataDir, 'deletions', key), '');
    return createUsers();
  };
  await (await start()).finishSignOut();
  await expect(stat(root)).rejects.toThrow('ENOENT');
  expect(steps).toContain(`folders of ${root}`);

  users = await start();
  await users.enterUser('1');
  await users.leaveUser();
  await users.finishSignOut();
  expect((await stat(root)).isDirectory()).toBe(true);
});

test('deletes the user root even if their task folders could not be cleared', async () => {
  await users.enterUser('1');
  const { root } = users.activeUser()!;
  failOnce = 'folders';
  await users.leaveUser({ deleteData: true });
  await expect(stat(root)).rejects.toThrow('ENOENT');
});
