/*
 * Runs the file helpers on real files in a temporary folder that each test gets anew. `rename` and
 * `realpath` are mocks that pass through to the real functions, and single calls are made to fail
 * where a test needs an error. The tests then look at what is left on disk or returned.
 */
import * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readTextFile, writeFileAtomic } from './atomic-file.ts';
import { retryBusySync } from './busy.ts';
import { directorySize } from './directory-size.ts';
import { realPath } from './real-path.ts';

// Only Windows fails a rename while another program has the file open, and can't resolve links on some disks.
vi.mock('node:fs/promises', async (importOriginal) => {
  const real = await importOriginal<typeof fs>();
  return { ...real, rename: vi.fn(real.rename), realpath: vi.fn(real.realpath) };
});

let dir: string;
let path: string;

beforeEach(async () => {
  dir = await fs.mkdtemp(join(tmpdir(), 'files-'));
  // The folder "deep" doesn't exist yet, so the first write has to create it.
  path = join(dir, 'deep', 'state.json');
});

afterEach(() => fs.rm(dir, { recursive: true }));

const busy = () => Promise.reject(Object.assign(new Error('in use'), { code: 'EPERM' }));

test('retries a write while the file is briefly busy', async () => {
  await writeFileAtomic(path, 'old');
  // Two renames fail and the third goes through to the real function.
  vi.mocked(fs.rename).mockImplementationOnce(busy).mockImplementationOnce(busy);
  await writeFileAtomic(path, 'new', { mode: 0o600 });
  expect(await readTextFile(path)).toBe('new');
  if (process.platform === 'linux') expect((await fs.stat(path)).mode & 0o777).toBe(0o600);
});

test('a synchronous operation is retried only while the file is busy', () => {
  // The first two codes count as busy and are retried. The third doesn't, so it is thrown and the
  // list ends up empty.
  const failures = ['EPERM', 'EACCES', 'ENOSPC'].map((code) => Object.assign(new Error(code), { code }));
  const fail = () => {
    throw failures.shift();
  };
  expect(() => retryBusySync(fail)).toThrow('ENOSPC');
  expect(retryBusySync(() => 'done')).toBe('done');
});

test('a failed write leaves the old content and no temporary file', async () => {
  await writeFileAtomic(path, 'old');
  // Without a code, the error doesn't count as busy and must come through at once.
  vi.mocked(fs.rename).mockRejectedValueOnce(new Error('broken'));
  await expect(writeFileAtomic(path, 'new')).rejects.toThrow('broken');
  expect(await readTextFile(path)).toBe('old');
  expect(await fs.readdir(join(dir, 'deep'))).toEqual(['state.json']);
});

test('finds the real path on a disk where the system fails to', async () => {
  await writeFileAtomic(path, '');
  await fs.symlink(join(dir, 'deep'), join(dir, 'link'));
  const fail = (code: string) => vi.mocked(fs.realpath).mockRejectedValueOnce(Object.assign(new Error(code), { code }));
  fail('EISDIR');
  // The failure is used up by the first call, so the expected value comes from the real function.
  // It isn't simply `path`, because the temporary folder may itself be behind a link.
  expect(await realPath(join(dir, 'link/state.json'))).toBe(await fs.realpath(path));
  fail('ENOENT');
  await expect(realPath(path)).rejects.toThrow('ENOENT');
});

test('the last of several overlapping writes wins', async () => {
  // The first text has 200,000 characters and the last only 20,000, so without an order the last
  // could finish early and be overwritten.
  const contents = Array.from({ length: 20 }, (_, i) => String(i).repeat((20 - i) * 10_000));
  await Promise.all(contents.map((content) => writeFileAtomic(path, content)));
  expect(await readTextFile(path)).toBe(contents.at(-1));
});

test('sums the file sizes under a folder without following symlinks', async () => {
  await writeFileAtomic(path, 'x'.repeat(1000));
  await writeFileAtomic(join(dir, 'a'), 'x'.repeat(24));
  // Following this link would lead back to the top again and again. Only the two files count: 1000
  // + 24 = 1024.
  await fs.symlink(dir, join(dir, 'deep', 'loop'));
  await fs.symlink(path, join(dir, 'link'));
  expect(await directorySize(dir)).toBe(1024);
  expect(await directorySize(join(dir, 'nowhere'))).toBe(0);
});
