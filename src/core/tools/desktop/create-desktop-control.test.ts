import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ToolError } from '#core/base';
import { resolveDovrinSkillsDir } from '#core/skills';
import { createPlatform } from '#shell';
import { installTestHost } from '../../../../dev/control-host/testing.ts';
import { type DesktopControlDeps, createDesktopControl } from './create-desktop-control.ts';

test('the host that a skill brings along runs only if the skill was signed, and not while its folder changes', async () => {
  const root = await mkdtemp(join(tmpdir(), 'skill-host-'));
  const skill = join(resolveDovrinSkillsDir(root), 'pelvodevu-computer-use-win');
  await mkdir(skill, { recursive: true });
  await writeFile(join(skill, 'SKILL.md'), '');
  const host = await installTestHost(skill);
  const platform = { ...createPlatform(), appDataDir: root };
  const warn = vi.fn();
  let changeLimits = () => {};
  const limits = {
    requireNoLimits: async () => Promise.reject(new ToolError(403, 'REFUSED_BY_SANDBOX', '')),
    onChange: (listener: () => void) => void (changeLimits = listener),
  };
  const { server, userArea, refresh, whileUnused } = createDesktopControl({
    appDir: root,
    resourcesDir: root,
    platform,
    shell: {} as DesktopControlDeps['shell'],
    runtime: { desktopAccess: { pipePath: platform.pipePath(root), token: 'token' }, limits },
    log: { info: vi.fn(), warn, error: vi.fn(), writeAudit: vi.fn() },
  });
  onTestFinished(async () => {
    await userArea.leave();
    await rm(root, { recursive: true, maxRetries: 5 });
  });
  await userArea.enter?.({ uid: 'u', key: 'u', root, signal: new AbortController().signal });

  await refresh();
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('找不到桌面控制宿主程序'));
  await writeFile(join(skill, '.zarn-origin.json'), JSON.stringify({ source: 'market', signed: true }));
  await refresh();
  const starts = () => host.events('listening');
  await expect.poll(starts).toHaveLength(1);

  const { pid } = starts()[0]!;
  await whileUnused('another-skill', async () => expect(platform.isAlive(pid)).toBe(true));
  await whileUnused('pelvodevu-computer-use-win', async () => {
    const onRefreshed = vi.fn();
    void refresh().then(onRefreshed);
    await expect.poll(() => platform.isAlive(pid)).toBe(false);
    expect(onRefreshed).not.toHaveBeenCalled();
  });
  await expect.poll(starts).toHaveLength(2);

  await server.start();
  onTestFinished(() => server.stop());
  const headers = { authorization: 'Bearer token' };
  const response = await fetch(`${server.origin}/desktop/client-token`, { method: 'POST', headers });
  expect([response.status, await response.json()]).toMatchObject([403, { error: { code: 'REFUSED_BY_SANDBOX' } }]);
  changeLimits();
  await expect.poll(starts).toHaveLength(3);
});
