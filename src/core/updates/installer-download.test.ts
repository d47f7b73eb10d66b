import type * as FileSystem from 'node:fs/promises';
import { mkdtemp, readFile, readdir, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { commitPartialFile, removeOldDownloads, safeDownloadName } from './installer-download.ts';

vi.mock('node:fs/promises', async (original) => {
  const files = await original<typeof FileSystem>();
  return { ...files, rename: vi.fn(files.rename) };
});

test('saves under another name when the previous installer is still running', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'installer-'));
  const [part, running] = [join(dir, 'x.part'), join(dir, 'setup.exe')];
  await writeFile(part, 'new');
  await writeFile(running, 'running');
  const move = vi.mocked(rename).getMockImplementation()!;
  vi.mocked(rename).mockImplementation(async (from, to) => {
    if (to === running) throw Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' });
    await move(from, to);
  });
  const path = await commitPartialFile(part, running);
  expect(path).toMatch(/-setup\.exe$/);
  expect(await readFile(path, 'utf8')).toBe('new');
  expect(await readdir(dir)).toHaveLength(2);
  await rm(dir, { recursive: true });
});

test('removes earlier installers and interrupted downloads, but no new or running one', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'installer-'));
  const yesterday = new Date(Date.now() - 24 * 3600_000);
  for (const name of ['running.part', 'new.exe', 'abandoned.part', 'old.exe']) {
    await writeFile(join(dir, name), name);
    if (/abandoned|old/.test(name)) await utimes(join(dir, name), yesterday, yesterday);
  }
  await removeOldDownloads(dir);
  expect((await readdir(dir)).toSorted()).toEqual(['new.exe', 'running.part']);
  await rm(dir, { recursive: true });
});

test.each([
  ['https://x/a/', `attachment; filename*=UTF-8''%E6%9B%B4%E6%96%B0.exe`, '更新.exe'],
  ['https://x/a/', `attachment; filename*=utf-8'zh-CN'%E6%9B%B4%E6%96%B0.exe`, '更新.exe'],
  ['https://x/a/', undefined, 'update.exe'],
  ['https://x/100%.exe', 'inline', '100%.exe'],
  ['https://x/y', 'attachment; filename="a:b?.exe"', 'a_b_.exe'],
  ['https://x/y', 'attachment; filename="..%2F..%2Fa"', '.._.._a'],
  ['https://x/y', 'attachment; filename=..', 'update.exe'],
])('derives the file name from %s and %s', (url, disposition, name) => {
  expect(safeDownloadName(new URL(url), disposition)).toBe(name);
});
