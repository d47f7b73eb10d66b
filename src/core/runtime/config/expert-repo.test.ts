import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ExpertRepoConfig } from './expert-repo.ts';

test('an external repository is checked, restarts the agent and passes to a user without their own', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'expert-repo-'));
  onTestFinished(() => rm(dir, { recursive: true }));
  let user = '';
  const restart = vi.fn(async () => {});
  const config = new ExpertRepoConfig(
    { workspaceDir: () => join(dir, user), isRunning: () => true, restart },
    { info: () => {} },
  );
  const enter = async (name: string) => {
    user = name;
    await config.enter();
    return config.readExpertRepoConfig();
  };
  await enter('a');
  await expect(config.setExpertRepoConfig({ url: 'file:///x' })).rejects.toThrow('仓库地址格式不正确');
  await config.setExpertRepoConfig({ url: ' http://repo:1// ' });
  expect(restart).toHaveBeenCalledOnce();
  expect(await enter('b')).toBe('http://repo:1');
  await config.setExpertRepoConfig({ url: '' });
  expect(await enter('a')).toBe('http://repo:1');
});
