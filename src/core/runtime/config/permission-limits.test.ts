import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { UserScope } from '#core/base';
import { holdFile } from '#core/base/testing';
import type { PermissionProfile } from '#shared/chat/permission';
import { PermissionLimits } from './permission-limits.ts';

test('a turn that starts before the file can be read does not restore access that the user has withdrawn', async () => {
  const root = await mkdtemp(join(tmpdir(), 'limits-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const user = { root } as UserScope;
  const limits = new PermissionLimits({ warn() {} }, async () => undefined);
  await limits.enter(user);
  await limits.set('withdrawn', 'default');
  await limits.leave();

  const release = holdFile(join(root, 'permission-limits.json'));
  await limits.enter(user);
  limits.noteShown('withdrawn', 'full_access');
  limits.noteShown('new', 'full_access');
  release();
  await limits.leave();
  await limits.enter(user);
  expect(limits.list()).toEqual({ withdrawn: 'default', new: 'full_access' });
  limits.noteShown('withdrawn', 'full_access');
  expect(limits.of('withdrawn')).toBe('default');
  await limits.leave();
});

test('access that the agent gives itself in the file is void at the next start too', async () => {
  const root = await mkdtemp(join(tmpdir(), 'limits-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const limits = new PermissionLimits({ warn() {} }, async () => undefined);
  await limits.enter({ root } as UserScope);
  await writeFile(join(root, 'permission-limits.json'), '{"c":"full_access"}');
  await limits.leave();
  await limits.enter({ root } as UserScope);
  expect(limits.list()).toEqual({});
  await limits.leave();
});

test('a refused choice gives no new access, and leaves withdrawn access withdrawn', async () => {
  const root = await mkdtemp(join(tmpdir(), 'limits-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const onChoice = vi.fn(async (_id: string, _profile: PermissionProfile) => {});
  const limits = new PermissionLimits({ warn() {} }, onChoice);
  await limits.enter({ root } as UserScope);
  await limits.set('withdrawn', 'full_access');
  onChoice.mockRejectedValue(new Error('The settings of the agent are held'));
  await expect(limits.set('new', 'full_access')).rejects.toThrow('held');
  await expect(limits.set('withdrawn', 'default')).rejects.toThrow('held');
  expect(limits.list()).toEqual({ new: 'default', withdrawn: 'default' });
  // A running turn had the access already.
  expect(onChoice.mock.calls).toEqual([
    ['withdrawn', 'full_access'],
    ['new', 'full_access'],
    ['new', 'default'],
    ['withdrawn', 'default'],
  ]);
  await limits.leave();
});
