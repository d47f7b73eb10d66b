import { mkdtemp, readdir, readlink, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createPlatform } from '#shell';
import { FolderGuard } from './folder-guard.ts';

let dir: string;
let guard: FolderGuard;
const platform = { path: posix, holdsWorkingFolders: true, killTree: createPlatform().killTree };

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'guard-'));
  guard = new FolderGuard({ platform, node: process.execPath });
});
afterEach(async () => {
  await guard.dispose();
  await rm(dir, { recursive: true, force: true });
});

/** Returns the ids of the processes whose working directory is `dir`. */
async function holders(): Promise<number[]> {
  const pids = (await readdir('/proc')).map(Number).filter(Boolean);
  const folders = await Promise.all(pids.map((pid) => readlink(`/proc/${pid}/cwd`).catch(() => '')));
  return pids.filter((_, index) => folders[index] === dir);
}

test.runIf(process.platform === 'linux')('shares one holder process between all locks on a folder', async () => {
  expect(await Promise.all([guard.lock(dir), guard.lock(` ${dir} `)])).toEqual([true, true]);
  expect(await holders()).toHaveLength(1);
  await guard.unlock(dir);
  expect(guard.isLocked(dir)).toBe(true);
  await guard.unlock(dir);
  expect(guard.isLocked(dir)).toBe(false);
  expect(await holders()).toEqual([]);

  await guard.lock(dir);
  await guard.lock(dir);
  const [pid] = await holders();
  process.kill(pid!, 'SIGKILL');
  await expect.poll(() => guard.isLocked(dir)).toBe(false);
  expect(await guard.lock(dir)).toBe(true);
  await guard.unlock(dir);
  expect(await holders()).toEqual([]);

  await guard.lock(dir);
  await guard.lock(dir);
  await guard.unlock(dir, { force: true });
  expect(await holders()).toEqual([]);
});

test('returns false when a folder cannot be locked', async () => {
  expect(await guard.lock(join(dir, 'missing'))).toBe(false);
  expect(await new FolderGuard({ platform, node: join(dir, 'no-node') }).lock(dir)).toBe(false);
  const elsewhere = { ...platform, holdsWorkingFolders: false };
  expect(await new FolderGuard({ platform: elsewhere, node: process.execPath }).lock(dir)).toBe(false);
  await guard.unlock(dir);
});
