import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FolderRules } from '#core/workspaces';
import { noteChosenPath } from '#shell';
import { withCloudArtifacts } from './artifacts.ts';
import { modificationTime, openLocalPath } from './open-path.ts';

let home: string;

beforeEach(async () => {
  home = await mkdtemp(path.join(tmpdir(), 'local-files-'));
});
afterEach(() => rm(home, { recursive: true, force: true }));

test('hands the desktop only an absolute, existing, local path', async () => {
  const platform = { path, openPath: vi.fn(async () => {}), showInFolder: vi.fn(async () => {}) };
  for (const refused of ['', '--help', '../..', `file://${home}`, `/${home}`, '\\\\host\\share', `${home}/gone`]) {
    await expect(openLocalPath(platform, refused), refused).rejects.toThrow(/路径无效|不存在/);
  }
  await openLocalPath(platform, home);
  expect(platform.openPath.mock.calls).toEqual([[home]]);
  // POSIX resolves the network form to the local folder.
  noteChosenPath(`/${home}`);
  await openLocalPath(platform, `/${home}`);
  expect(platform.openPath).toHaveBeenCalledTimes(2);
});

test('a file counts as missing only if that is known', async () => {
  await writeFile(path.join(home, 'a'), '');
  expect(await modificationTime(path.join(home, 'a'))).toBeGreaterThan(0);
  for (const missing of ['gone', 'a/b', '']) expect(await modificationTime(path.join(home, missing))).toBeUndefined();
  await expect(modificationTime('\\\\host\\share\\a')).rejects.toThrow('路径无效');
  await expect(modificationTime(path.join(home, 'x'.repeat(300)))).rejects.toThrow('无法读取该文件');
});

test.each([
  ['季度报告.pdf', '%PDF-1.7', 'openPath'],
  ['空白', '', 'openPath'],
  ['季度报告\u202Efdp.exe', 'MZ', 'showInFolder'],
  ['报告.pdf.LNK ', 'L', 'showInFolder'],
  ['工具.desktop', '[Desktop Entry]', 'showInFolder'],
  ['报告', '#!/bin/sh', 'showInFolder'],
  ['报告.docx', '\x7fELF\x02', 'showInFolder'],
] as const)('%j is passed to %3$s', async (name, content, operation) => {
  const calls: string[][] = [];
  const note = (called: string) => async (file: string) => void calls.push([called, file]);
  const file = path.join(home, name);
  await writeFile(file, content);
  await openLocalPath({ path, openPath: note('openPath'), showInFolder: note('showInFolder') }, file);
  expect(calls).toEqual([[operation, file]]);
});

test.skipIf(process.platform === 'win32')('a link to a program is shown in its folder', async () => {
  const platform = { path, openPath: vi.fn(async () => {}), showInFolder: vi.fn(async () => {}) };
  await writeFile(path.join(home, 'tool.exe'), 'MZ');
  await symlink(path.join(home, 'tool.exe'), path.join(home, '报告.pdf'));
  await openLocalPath(platform, path.join(home, '报告.pdf'));
  expect(platform.openPath).not.toHaveBeenCalled();
});

test("adds a sandbox's deliverables to the listing, except those that a conversation has", async () => {
  const folders = new FolderRules(path);
  const sandbox = path.join(home, 'pelvodevu-sandbox-1');
  await mkdir(sandbox);
  await writeFile(path.join(sandbox, 'a.pdf'), 'a');
  const first = await withCloudArtifacts({ ok: true, entries: [], truncated: false }, folders, () => [], [home]);
  if (!first.ok) throw new Error(first.error);

  await writeFile(path.join(sandbox, 'b.pdf'), 'bb');
  const entries = [{ ...first.entries[0]!, conversationId: 'c', modifiedAt: null }];
  expect(await withCloudArtifacts({ ...first, entries }, folders, () => [], [home])).toMatchObject({
    entries: [
      { name: 'b.pdf', size: 2, conversationId: '', origin: 'cloud' },
      { name: 'a.pdf', conversationId: 'c' },
    ],
  });
});
