import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { claimInstance } from './instance.ts';
import type { Platform } from './platform.ts';
import { createPlatform } from './platform/create.ts';

let dataDir: string;
let platform: Platform;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'instance-'));
  platform = createPlatform({ dataDir });
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

test('a second launch waits for the window of the first and focuses it', async () => {
  const first = await claimInstance(platform, dataDir);
  const second = claimInstance(platform, dataDir);
  const window = { focus: vi.fn(async () => undefined) };
  first?.setWindow(window);
  expect(await second).toBeUndefined();
  expect(window.focus).toHaveBeenCalledOnce();
  await first?.dispose();
});

test('a launch gives up if the running instance hangs', async () => {
  const first = await claimInstance(platform, dataDir);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const second = expect(claimInstance(platform, dataDir)).rejects.toMatchObject({ code: 'INSTANCE_HANGS' });
  await vi.waitUntil(() => vi.getTimerCount() > 0);
  await vi.advanceTimersByTimeAsync(120_000);
  await second;
  vi.useRealTimers();
  await first?.dispose();
});

test('a launch during shutdown takes over the instance', async () => {
  const first = await claimInstance(platform, dataDir);
  first?.setWindow({ focus: async () => undefined });
  first?.setWindow(undefined);
  const second = claimInstance(platform, dataDir);
  await first?.dispose();
  const instance = await second;
  expect(instance).toBeDefined();
  await instance?.dispose();
});
