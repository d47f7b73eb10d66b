import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createPlatform } from '#shell';
import { installTestHost } from '../../../../dev/control-host/testing.ts';
import { DesktopAgentService, type DesktopAgentOptions } from './desktop-agent-service.ts';
import { parseProbeOutput } from './host-program.ts';
import { sweepStaleHosts } from './leftovers.ts';

async function setUp(options: Partial<DesktopAgentOptions> = {}) {
  const dir = await mkdtemp(join(tmpdir(), 'control-host-'));
  const host = await installTestHost(dir);
  const platform = { appDataDir: dir, listProcesses: vi.fn(async () => []), isAlive: () => true, runElevated: vi.fn() };
  const log = { info: vi.fn(), warn: vi.fn() };
  const service = new DesktopAgentService(log, {
    skillInstalled: () => true,
    skillHostExe: () => undefined,
    resourceDirs: [dir],
    pipePath: createPlatform().pipePath(dir),
    tempDir: dir,
    platform,
    mainWindow: async () => ({}),
    keepAliveMs: 50,
    ...options,
  });
  onTestFinished(async () => {
    await service.shutdownHost();
    await rm(dir, { recursive: true, maxRetries: 5 });
  });
  async function start() {
    await service.refresh();
    await expect.poll(() => host.events('listening')).toHaveLength(1);
  }
  return { service, host, platform, log, start };
}

test('concurrent callers share one mint, whose lifetime is clamped', async () => {
  const { service, host, start } = await setUp();
  await start();
  const [first, second] = await Promise.all([service.mintClientToken(1), service.mintClientToken()]);
  expect(second).toBe(first);
  expect(host.events('mint')).toMatchObject([{ token: first?.token, ttlMs: 120_000 }]);
});

test('gives no token for a wrong, expired, refused or missing result', async () => {
  const { service, host, start } = await setUp({ requestTimeoutMs: 300 });
  await start();
  for (const mode of ['wrong-id', 'expired-token', 'refuse', 'no-answer'] as const) {
    host.mode = mode;
    expect(await service.mintClientToken(), mode).toBeNull();
  }
});

test('drops a token that arrives after its host was shut down', async () => {
  const { service, start } = await setUp();
  await start();
  const minting = service.mintClientToken();
  await service.shutdownHost();
  expect(await minting).toBeNull();
});

test('a session counts as stopped only if the host was reached', async () => {
  const { service, host } = await setUp();
  await service.refresh();
  await expect.poll(() => service.isHostReady()).toBe(true);
  // It hasn't opened its pipe yet.
  expect(await service.stopSession()).toBe(false);
  await expect.poll(() => host.events('listening')).toHaveLength(1);
  expect(await service.stopSession()).toBe(true);
});

test('the host has half a second to end its session before it is killed', async () => {
  const { service, log, start } = await setUp();
  await start();
  const startedAt = performance.now();
  void service.shutdownHost();
  await expect.poll(() => log.warn.mock.calls.flat()).toContainEqual(expect.stringContaining('exited'));
  expect(performance.now() - startedAt).toBeGreaterThan(490);
});

test('keeps retrying while another host holds the lock, and sweeps once', async () => {
  const { service, host, platform, log } = await setUp();
  host.mode = 'locked';
  await service.refresh();
  const exits = () => log.warn.mock.calls.filter(([line]) => line === '[ruzuza-zeri] exited code=3').length;
  await expect.poll(exits).toBeGreaterThan(1);
  expect(platform.listProcesses).toHaveBeenCalledOnce();
});

test('a sweep ends only the hosts whose owner is gone', async () => {
  const [orphan, owned] = [1, 2].map(() => spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60000)']));
  onTestFinished(() => void owned!.kill());
  const entry = (pid = 0, owner = 0) => ({ pid, ppid: 0, exe: '', cmd: `--host --owner-pid ${owner}` });
  const listProcesses = async () => [entry(owned!.pid, 2), entry(orphan!.pid, 3)];
  const warn = vi.fn();
  const exited = once(orphan!, 'exit');
  await sweepStaleHosts({ listProcesses, isAlive: (pid) => pid === 2 }, { warn });
  await exited;
  expect(warn.mock.calls).toEqual([[expect.stringContaining(`pid=${orphan!.pid} owner=3`)]]);
});

test('reports a missing host', async () => {
  const { service } = await setUp({ resourceDirs: [join(tmpdir(), 'no-resources')] });
  await service.refresh();
  expect(service.getState().state).toBe('error');
  expect(await service.enableChildSessions()).toEqual({ ok: false, error: service.getState().errorMessage });
});

test('asks for elevation only while child sessions are off', async () => {
  const { service, host, platform } = await setUp();
  platform.runElevated.mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  expect(await service.enableChildSessions()).toEqual({ ok: false, error: '用户取消授权或启用失败（需要管理员权限）' });
  expect(await service.enableChildSessions()).toEqual({ ok: true });
  host.record('child-sessions-enabled');
  expect(await service.enableChildSessions()).toEqual({ ok: true, already: true });
  host.mode = 'probe-fails';
  await expect(service.probe()).rejects.toThrow('退出码 1');
});

test('reads a probe report leniently', () => {
  const report = parseProbeOutput('log\n{"ok":true,"currentSessionId":"2","multiSessionHint":"yes"}\nlog');
  expect(report).toMatchObject({ ok: true, currentSessionId: -1, multiSessionHint: 'unknown', mstscPath: null });
  expect(report).not.toHaveProperty('childSessionsEnabled');
  expect(() => parseProbeOutput('} {')).toThrow('未找到 JSON');
});
