import { expect, it, test } from 'vitest';
import type { Workspace } from '#shared/files/workspace';
import { normalizeWorkspaceName, toWorkspaceName } from '#shared/files/workspace-names';
import { filterWorkspacesWithExistingHostDir, folderNameFromPath, sameHostPath } from './host-folders.ts';

it.each([
  ['C:\\工作\\报告', 'c:/工作/报告/', true],
  ['\\\\server\\Share', '\\\\SERVER\\share\\', true],
  ['C:\\工作', 'D:\\工作', false],
  ['/home/a/Work', '/home/a/Work/', true],
  ['/home/a/Work', '/home/a/work', false],
  ['/', '/home', false],
])('compares %s with %s by the rules of their platform', (a, b, same) => {
  expect(sameHostPath(a, b)).toBe(same);
});

it.each([
  ['C:\\工作\\季度报告\\', '季度报告'],
  ['/home/a/新项目', '新项目'],
  ['D:\\', 'D'],
  ['/', '工作空间'],
  [`/home/a/${'长'.repeat(39)}😀`, '长'.repeat(39)],
  ['/home/a/草稿: 第 1 版.', '草稿  第 1 版'],
])('names a workspace after the folder %s', (path, name) => {
  expect(toWorkspaceName(folderNameFromPath(path))).toBe(name);
  expect(normalizeWorkspaceName(name)).toBe(name);
});

test('omits folders that are missing or fail the check, and keeps the order of the rest', async () => {
  const workspaces = ['1', '2', '3', '4'].map((id) => ({ id }) as Workspace);
  const checks: Record<string, Promise<boolean>> = {
    1: new Promise((resolve) => setTimeout(resolve, 5, true)),
    2: Promise.reject(new Error('check failed')),
    3: Promise.resolve(true),
    4: Promise.resolve(false),
  };
  const existing = await filterWorkspacesWithExistingHostDir(workspaces, (id) => checks[id]!);
  expect(existing.map(({ id }) => id)).toEqual(['1', '3']);
});
