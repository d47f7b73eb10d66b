import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { FolderRules } from '#core/workspaces';
import { EMPTY_FS, EMPTY_NETWORK } from '#shared/agent/sandbox';
import type { PermissionProfile } from '#shared/chat/permission';
import { mayReadFile } from './readable-files.ts';

let dir: string;
beforeAll(async () => {
  dir = await mkdtemp(path.join(tmpdir(), 'readable-'));
  for (const folder of ['task/closed', 'task-2', 'shared']) {
    await mkdir(path.join(dir, folder), { recursive: true });
    await writeFile(path.join(dir, folder, 'page.html'), '');
  }
  // A junction needs no rights on Windows.
  await symlink(path.join(dir, 'task-2'), path.join(dir, 'task/link'), 'junction');
});
afterAll(() => rm(dir, { recursive: true, force: true }));

test.each<[string, PermissionProfile | undefined, boolean, boolean]>([
  // file, profile, allowed without the sandbox, allowed with it
  ['task/page.html', 'default', true, true],
  ['task', undefined, true, true],
  ['task/closed/page.html', 'default', true, false],
  ['task/link/page.html', 'default', false, false],
  ['task-2/page.html', undefined, false, false],
  ['shared/page.html', 'default', false, true],
  ['task-2/page.html', 'auto_approve', true, true],
  ['task/closed/page.html', 'full_access', true, false],
])('whether the agent may read %s with the profile %s', async (file, profile, ...expected) => {
  const inDir = (name: string) => path.join(dir, name);
  const filesystem = { ...EMPTY_FS, allowRead: [inDir('shared')], denyRead: [inDir('task/closed')] };
  const ask = (enabled: boolean) => {
    const deps = {
      folders: new FolderRules(path),
      profile: () => profile,
      sandbox: async () => ({ enabled, filesystem, network: EMPTY_NETWORK }),
      taskFolder: async (id: string) => (id === 'c' ? inDir('task') : undefined),
    };
    return mayReadFile(deps, 'c', inDir(file));
  };
  expect([await ask(false), await ask(true)]).toEqual(expected);
});
