import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { UserArea, UserScope } from '#core/base';
import { UserSessionCoordinator } from './user-session.ts';

let dataDir: string;
let steps: string[];
let failOnce: string | undefined;
/** How long the deletion of a user's folders takes. */
let deleting: Promise<void> | undefined;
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
  failOnce = deleting = undefined;
  users = createUsers();
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

function createUsers(): UserSessionCoordinator {
  const log = { info() {}, warn() {}, error() {}, writeAudit() {} };
  return new UserSessionCoordinator({
    dataDir,
    log,
    areas: () => [area('files'), area('agent')],
    emptyLogs: async () => void steps.push('logs emptied'),
    deleteUserFolders: async (root) => {
      steps.push(`folders of ${root}`);
      await deleting;
      const isOpenInWord = failOnce === 'folders';
      failOnce = undefined;
      return isOpenInWord ? [join(root, 'workspaces.json')] : [];
    },
    keptFiles: (root) => [join(root, 'downloads', 'own')],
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

const isThere = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

test('a deletion that was interrupted is finished at the next start, unless the user is back', async () => {
  await users.enterUser('1');
  const { root, key } = users.activeUser()!;
  const start = async () => {
    await mkdir(join(dataDir, 'deletions'), { recursive: true });
    await writeFile(join(dataDir, 'deletions', key), '');
    return createUsers();
  };
  // Somebody else has signed in since, and doesn't wait for it.
  users = await start();
  let finish = () => {};
  deleting = new Promise((resolve) => (finish = resolve));
  await users.enterUser('2');
  const finishing = users.finishSignOut();
  await expect.poll(() => steps).toContain(`folders of ${root}`);
  await users.leaveUser();
  await users.enterUser('3');
  finish();
  await finishing;
  expect(await isThere(root)).toBe(false);

  users = await start();
  await users.enterUser('1');
  await users.leaveUser();
  await users.finishSignOut();
  expect(await isThere(root)).toBe(true);
});

test("keeps the user's own files, and what names a folder that is in use until that could be deleted", async () => {
  await users.enterUser('1');
  const { root } = users.activeUser()!;
  const files = ['identity.json', 'workspaces.json', 'downloads/opened/a', 'downloads/own/b'].map((file) =>
    join(root, file),
  );
  for (const file of files) {
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, '');
  }
  failOnce = 'folders';
  await users.leaveUser({ deleteData: true });
  expect(await Promise.all(files.map(isThere))).toEqual([false, true, false, true]);
  await createUsers().finishSignOut();
  expect(await Promise.all(files.map(isThere))).toEqual([false, false, false, true]);
  expect(steps.filter((step) => step === 'logs emptied')).toHaveLength(1);
});
