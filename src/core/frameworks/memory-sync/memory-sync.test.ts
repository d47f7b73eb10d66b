import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { memoryContentHash } from '#core/runtime';
import { FUSED_GLOBAL_MEMORY_FILE_NAME } from '#shared/mirror/protocol';
import { MemoryCloudAdapter, type MemoryTransport } from './cloud-adapter.ts';
import { MemorySyncCoordinator } from './coordinator.ts';
import { createMemorySync } from './create-memory-sync.ts';
import { FusedMemoryFileStore } from './fused-file.ts';
import { MemorySyncSettingsStore } from './settings.ts';

let root: string;
let actions: string[];
let warnings: string[];
let answer: (action: string, body: { content?: string }) => unknown;
let coordinator: MemorySyncCoordinator;
let settings: MemorySyncSettingsStore;

const fusedPath = () => join(root, 'fused.md');
const settingsPath = () => join(root, 'ostrum/.pelvoruntime');

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'memory-sync-'));
  await mkdir(join(root, 'ostrum'));
  [actions, warnings] = [[], []];
  answer = (_, { content = '' }) => ({
    ok: true,
    bytesWritten: Buffer.byteLength(content),
    content: '融合',
    contentBytes: 6,
  });
  const transport: MemoryTransport = {
    isReady: () => true,
    cancelMemoryQueries() {},
    sendMemoryQuery: async (action, body) => (actions.push(action), { ans: answer(action, body) }),
  };
  const log = { info() {}, error() {}, warn: (line: string) => void warnings.push(line) };
  settings = new MemorySyncSettingsStore(root);
  coordinator = new MemorySyncCoordinator({
    userId: 'u1',
    log,
    settings,
    cloud: new MemoryCloudAdapter(transport, { deviceId: 'pc', deviceType: 'windows_pc' }),
    fusedFile: new FusedMemoryFileStore({ filePath: fusedPath(), maxBytes: 10, log }),
    load: async ({ userId }) => ({
      userId,
      summaryMarkdown: '本机',
      sourceHash: memoryContentHash('本机'),
      generatedAtMs: 1,
    }),
  });
});

afterEach(async () => {
  await coordinator.stop();
  await rm(root, { recursive: true, force: true });
});

test.each([
  [' MEMORYSYNC = True\r\nMEMORYSYNC=false', true],
  ['MEMORYSYNC=yes', false],
])('%j switches sync on: %s', async (text, isOn) => {
  await writeFile(settingsPath(), text);
  expect(await settings.isEnabled()).toBe(isOn);
});

test.each([
  ['recent', -60_000, ['MemoryFileRead']],
  ['old', -3600_000, ['MemoryFileWrite', 'MemoryFileRead']],
  ['future', 3600_000, ['MemoryFileWrite', 'MemoryFileRead']],
])('after a %s push', async (_, offset, expected) => {
  await writeFile(settingsPath(), 'MEMORYSYNC=true\n\nglobalSummaryFetchCycleTime=1\n');
  await settings.writeLastTime('push', Date.now() + offset);
  await coordinator.start();
  expect([actions, warnings]).toEqual([expected, []]);
  expect(await readFile(settingsPath(), 'utf8')).toMatch(
    /^MEMORYSYNC=true\nglobalSummaryFetchCycleTime=5\n.*PushCycleTime=30/s,
  );
});

test.each([
  ['too large', Buffer.alloc(11)],
  ['not UTF-8', Buffer.from([0xff])],
])('replaces a local file that is %s', async (_, bytes) => {
  await writeFile(fusedPath(), bytes);
  await coordinator.start();
  expect(await readFile(fusedPath(), 'utf8')).toBe('融合');
});

test('requests during a cycle give one more cycle, which does not push the same summary again', async () => {
  const succeed = answer;
  answer = (action, body) => (actions.length <= 2 && coordinator.requestRun('timer'), succeed(action, body));
  vi.spyOn(settings, 'writeLastTime').mockResolvedValue();
  await coordinator.start();
  expect(actions).toEqual(['MemoryFileWrite', 'MemoryFileRead', 'MemoryFileRead']);
});

test('refuses a link', async () => {
  await symlink(join(root, 'elsewhere'), fusedPath());
  await coordinator.start();
  expect(warnings).toEqual([expect.stringContaining('不是普通文件')]);
});

test('a cloud that counts characters changes nothing, and the failed push does not skip the fetch', async () => {
  await writeFile(fusedPath(), '旧');
  answer = (_, { content = '' }) => ({ ok: true, bytesWritten: content.length, content: '融合', contentBytes: 2 });
  await coordinator.start();
  expect(warnings).toEqual([
    expect.stringContaining('bytesWritten 不匹配'),
    expect.stringContaining('contentBytes 不匹配'),
  ]);
  expect(await readFile(fusedPath(), 'utf8')).toBe('旧');
});

test('a stop during the fetch writes nothing', async () => {
  const succeed = answer;
  answer = (action, body) => (action === 'MemoryFileRead' && void coordinator.stop(), succeed(action, body));
  await coordinator.start();
  await expect(readFile(fusedPath())).rejects.toThrow('ENOENT');
  expect(warnings).toEqual([]);
});

test('after a cycle, the statistics and the fused file show what was exchanged', async () => {
  const fusedFile = new FusedMemoryFileStore({ filePath: fusedPath(), maxBytes: 10, log: console });
  expect(await fusedFile.readCurrent()).toBeUndefined();
  await coordinator.start();
  expect(await fusedFile.readCurrent()).toBe('融合');
  expect(coordinator.getRuntimeStats()).toMatchObject({
    lastPushedSourceHash: memoryContentHash('本机'),
    lastFetchedContentHash: memoryContentHash('融合'),
  });
});

test('sync starts after all if the user has signed in without a network', async () => {
  await writeFile(settingsPath(), 'MEMORYSYNC=true\n');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let isOnline = false;
  const sync = createMemorySync({
    log: { info() {}, error() {}, writeAudit() {}, warn: (line) => void warnings.push(line) },
    deviceId: async () => 'pc',
    runtime: { ensureRunning: async () => undefined, getMemory: () => undefined } as never,
    client: {
      getState: () => ({ ready: true }) as never,
      cancelMemoryQueries() {},
      async sendMemoryQuery(action, body) {
        if (!isOnline) throw new Error('offline');
        return { ans: answer(action, body) } as never;
      },
    },
  });
  await sync.userAreas[0]!.enter({ uid: 'u1', key: 'u1', root, signal: new AbortController().signal });
  sync.onSignIn();
  await vi.waitFor(() => expect(warnings).toEqual([expect.stringContaining('跳过本周期')]));
  isOnline = true;
  await vi.advanceTimersByTimeAsync(30 * 60_000);
  const fused = join(root, 'ostrum', FUSED_GLOBAL_MEMORY_FILE_NAME);
  await vi.waitFor(async () => expect(await readFile(fused, 'utf8')).toBe('融合'));
  await sync.dispose();
});
