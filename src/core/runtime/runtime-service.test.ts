import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UserScope } from '#core/base';
import type { HealthPhase, RuntimeHealth } from '#shared/agent/runtime';
import { delay } from '#shared/lib/async';
import { type Platform, createPlatform } from '#shell';
import { ProvidedRuntimes } from './provided/provided-runtimes.ts';
import { RuntimeService } from './runtime-service.ts';
import { OstrumRuntime } from './sidecar/ostrum-runtime.ts';
import { type TestRun, installTestAgent, readTestRuns } from './testing/agent.ts';

/** Variable names allowed in a child's environment. */
const KNOWN_NAMES =
  /^((REZUVEVOVIZ|AGENT|GATEWAY|WEB|ZARN|PELVO)_.+|PYTHON.+|.+_proxy|OVQ_TIMEOUT|GIT_BASH|LC_ALL|HOME|LANG|PATH|TZ|TEMP|TMP)$/i;

let root: string;
let platform: Platform;
let program: string;
let lines: string[];
let phases: HealthPhase[];
let onConnectionNeeded: ReturnType<typeof vi.fn<() => void>>;
let applyPostSyncRuntimePatches: (signal: AbortSignal) => Promise<void>;
let hasOpenTurn: boolean;
let proxy: Record<string, string>;
let endTurnsForRestart: () => Promise<void>;
let runtime: RuntimeService;
let userLeaves: AbortController;

function runs(role: TestRun['role']): TestRun[] {
  return readTestRuns(join(root, 'user/rezuvevoviz')).filter((run) => run.role === role);
}

/** Waits for the running process of each role to record its start. */
async function started(role: TestRun['role'], count = 1): Promise<TestRun> {
  await vi.waitFor(() => expect(runs(role)).toHaveLength(count));
  return runs(role).at(-1)!;
}

async function enter(): Promise<void> {
  userLeaves = new AbortController();
  const user: UserScope = { uid: 'u1', key: 'k1', root: join(root, 'user'), signal: userLeaves.signal };
  await runtime.enter(user);
}

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'runtime-'));
  platform = createPlatform({ dataDir: root });
  program = await installTestAgent(join(root, 'resources'), platform);
  lines = [];
  phases = [];
  hasOpenTurn = false;
  proxy = { http_proxy: 'http://proxy.test:1' };
  endTurnsForRestart = async () => {};
  applyPostSyncRuntimePatches = async () => {};
  onConnectionNeeded = vi.fn();
  const logLine = (line: string) => void lines.push(line);
  const log = { info: logLine, warn: logLine, error: logLine, writeAudit: () => {} };
  const resourcesDir = join(root, 'resources');
  runtime = new RuntimeService({
    resourcesDir,
    logDir: join(root, 'logs'),
    flavor: 'prod',
    platform,
    log,
    runtimes: new ProvidedRuntimes({ resourcesDir, dataDir: root, platform, log }),
    createMemory: (user) =>
      new OstrumRuntime({
        resourcesDir,
        dataDir: user.root,
        pipePath: platform.pipePath('memory'),
        serviceToken: 'osq',
        userId: user.uid,
        modelProxyBase: '',
        platform,
        log,
      }),
    files: { prepare: async () => {}, applyPostSyncRuntimePatches: (signal) => applyPostSyncRuntimePatches(signal) },
    buildSecretsFrame: (role) => ({ role, secret: 'never-shown' }),
    proxyEnvironment: async () => proxy,
    isCurrentProxy: async (environment) => environment === proxy,
    agentEnvironment: () => ({ ZARN_SKILL_TOKEN: 'skt' }),
    onHealthChange: (health: RuntimeHealth) => void phases.push(health.phase),
    onConnectionNeeded,
    onAgentExit: () => {},
    endTurnsForRestart: () => endTurnsForRestart(),
    hasOpenTurn: () => hasOpenTurn,
  });
  await enter();
});

afterEach(async () => {
  await runtime.leave();
  const left = readTestRuns(join(root, 'user/rezuvevoviz')).filter(({ pid }) => platform.isAlive(pid));
  await rm(root, { recursive: true, force: true });
  expect(left).toEqual([]);
});

test('starts the agent and gateway, and passes secrets only on stdin', async () => {
  vi.stubEnv('CORE_TOKEN', 'of the core');
  vi.stubEnv('REZUVEVOVIZ_INHERITED', 'of another run');
  expect(await runtime.ensureRunning()).toMatchObject({ phase: 'connecting', framework: 'rezuvevoviz' });
  expect(phases).toEqual(['probing', 'starting', 'connecting']);
  vi.unstubAllEnvs();

  for (const role of ['agent', 'gateway'] as const) {
    const { args, env, firstFrame } = await started(role);
    expect(firstFrame).toEqual({ role, secret: 'never-shown' });
    expect(JSON.stringify({ args, env })).not.toContain('never-shown');
    // Windows needs many more variables, and adds some to every process.
    if (process.platform === 'linux') expect(Object.keys(env).filter((name) => !KNOWN_NAMES.test(name))).toEqual([]);
    expect(env).not.toHaveProperty('CORE_TOKEN');
    expect(env).not.toHaveProperty('REZUVEVOVIZ_INHERITED');
    expect(env.REZUVEVOVIZ_HOME).toBe(runtime.workspaceDir());
    expect(env.REZUVEVOVIZ_EXPERT_REPO_URL).toBe('pipe://expertRepo');
  }
  expect(lines.join('\n')).not.toContain('never-shown');
});

test('starting again reuses the running processes and keeps the connection', async () => {
  await runtime.ensureRunning();
  runtime.acceptFrameworkHealth({ phase: 'running', framework: 'rezuvevoviz', checkedAt: 1 });
  const { pid } = runtime.getAgentChild()!;
  expect((await runtime.ensureRunning()).phase).toBe('running');
  expect(runtime.getAgentChild()!.pid).toBe(pid);
  expect(lines.filter((line) => line.includes('spawn'))).toHaveLength(2);
});

test('restarts the agent and gateway immediately when they die, and requests a connection', async () => {
  await runtime.ensureRunning();
  runtime.acceptFrameworkHealth({ phase: 'running', framework: 'rezuvevoviz', checkedAt: 1 });
  const gateway = await started('gateway');

  process.kill((await started('agent')).pid, 'SIGKILL');
  await started('agent', 2);
  await expect.poll(() => onConnectionNeeded).toHaveBeenCalledOnce();
  expect(runtime.current().phase).toBe('connecting');

  process.kill(gateway.pid, 'SIGKILL');
  await started('gateway', 2);
  expect(runs('agent')).toHaveLength(2);
});

test('while tasks go to the cloud, only the gateway is restarted', async () => {
  await runtime.ensureRunning();
  runtime.setCloudActive(true);
  process.kill((await started('gateway')).pid, 'SIGKILL');
  await started('gateway', 2);

  process.kill(runtime.getAgentChild()!.pid!, 'SIGKILL');
  await expect.poll(() => runtime.isRunning()).toBe(false);
  await runtime.settled();
  expect(runs('agent')).toHaveLength(1);
});

test('two quick restarts run sequentially', async () => {
  await runtime.restart();
  expect(runtime.isRunning()).toBe(false);

  await runtime.ensureRunning();
  await started('agent');
  await Promise.all([runtime.restart(), runtime.restart()]);
  await expect.poll(() => runs('agent').at(-1)?.pid === runtime.getAgentChild()?.pid).toBe(true);
  expect(runs('agent').some((run) => run.overlaps)).toBe(false);
  expect(onConnectionNeeded).toHaveBeenCalledTimes(2);
});

test('sign-out cancels a start or restart in progress', async () => {
  const settling = vi.fn();
  applyPostSyncRuntimePatches = (signal) => {
    settling();
    return new Promise((resolve) => signal.addEventListener('abort', () => resolve()));
  };
  const start = runtime.ensureRunning();
  const restart = runtime.restart();
  await vi.waitFor(() => expect(settling).toHaveBeenCalled(), { timeout: 20_000 });
  userLeaves.abort();
  await runtime.leave();
  await Promise.all([start, restart]);
  expect(runtime.isRunning()).toBe(false);
  expect((await runtime.ensureRunning()).phase).toBe('stopped');
  expect(lines.filter((line) => line.includes('spawn'))).toHaveLength(1);
});

test('never starts a tampered executable, and repair reports why', async () => {
  await writeFile(program, '#!/bin/sh\n');
  const health = await runtime.ensureRunning();
  expect(health).toMatchObject({ phase: 'error', error: expect.stringMatching(/已损坏或被改动.*请重新安装/) });
  expect(await runtime.probe()).toMatchObject({ phase: 'error', error: health.error });
  expect(health.error).not.toMatch(/rezuvevoviz/i);
  await expect(runtime.repair(() => {})).rejects.toThrow('已损坏或被改动');
  expect(runs('agent')).toEqual([]);

  await installTestAgent(join(root, 'resources'), platform);
  const percents: number[] = [];
  await runtime.repair(({ percent }) => void percents.push(percent));
  expect(percents.at(-1)).toBe(100);
  await started('agent');

  await rm(program);
  await expect(runtime.repair(() => {})).rejects.toThrow('本地运行时未安装，请重新安装');
  expect(runtime.current().phase).toBe('framework-missing');
});

test('the first start reports unpacking, and a broken runtime blocks startup until repaired', async () => {
  const { archive } = platform.runtimes.git;
  await mkdir(join(root, 'resources/git'));
  await writeFile(join(root, 'resources', archive), 'broken');
  const error = '内置运行时不可用：Git，不会回退到本机 PATH';
  expect(await runtime.ensureRunning()).toMatchObject({ phase: 'framework-missing', error });
  expect(phases).toEqual(['probing', 'preparing', 'framework-missing']);
  expect(runs('agent')).toEqual([]);
  await rm(join(root, 'resources', archive));
  await runtime.repair(() => {});
  expect(runtime.isRunning()).toBe(true);
});

test('stops the agent when its settings cannot be written', async () => {
  applyPostSyncRuntimePatches = async () => {
    throw new Error('busy');
  };
  expect(await runtime.ensureRunning()).toMatchObject({ phase: 'error', error: 'busy' });
  expect([runtime.isRunning(), runs('gateway')]).toEqual([false, []]);
  applyPostSyncRuntimePatches = async () => {};
  expect((await runtime.ensureRunning()).phase).toBe('connecting');
});

test('a restart that the user did not ask for waits until no turn is open', async () => {
  await runtime.restartWhenIdle();
  await runtime.ensureRunning();
  const first = await started('agent');
  hasOpenTurn = true;
  const restart = runtime.restartWhenIdle();
  // Queued behind anything that the restart has begun.
  await runtime.ensureRunning();
  expect(runtime.getAgentChild()?.pid).toBe(first.pid);
  hasOpenTurn = false;
  await restart;
  await started('agent', 2);
});

test('a new turn waits for a restart, also while turns are being ended or the memory sidecar is stopping', async () => {
  await runtime.ensureRunning();
  const first = runtime.getAgentChild()!;
  const turns: Promise<number | undefined>[] = [];
  const begin = async () => {
    await delay(1);
    turns.push(runtime.readyForTurn('r1').then(() => runtime.getAgentChild()?.pid));
    await delay(50);
  };
  endTurnsForRestart = begin;
  vi.spyOn(runtime.getMemory()!, 'shutdown').mockImplementationOnce(() => begin().then(() => true));
  await runtime.restart();
  const { pid } = runtime.getAgentChild()!;
  expect(await Promise.all(turns)).toEqual([pid, pid]);
  expect(pid).not.toBe(first.pid);
});

test('a waiting restart is dropped if the agent has restarted since', async () => {
  await runtime.ensureRunning();
  hasOpenTurn = true;
  const restart = runtime.restartWhenIdle();
  await runtime.restart();
  const second = runtime.getAgentChild();
  hasOpenTurn = false;
  await restart;
  expect(runtime.getAgentChild()).toBe(second);
});

test('reapplies the settings before a gateway is respawned', async () => {
  await runtime.ensureRunning();
  const gateway = await started('gateway');
  const patched = vi.fn(async () => {});
  applyPostSyncRuntimePatches = patched;
  process.kill(gateway.pid, 'SIGKILL');
  await started('gateway', 2);
  expect(patched).toHaveBeenCalledOnce();
});

test('restarts only the gateway, with the current settings, and only if it is outdated', async () => {
  await runtime.ensureRunning();
  await started('gateway');
  const agent = runtime.getAgentChild();
  const patched = vi.fn(async () => {});
  applyPostSyncRuntimePatches = patched;
  await runtime.restartGatewayIf(async () => false);
  expect(patched).not.toHaveBeenCalled();
  await runtime.restartGatewayIf(async () => true);
  await started('gateway', 2);
  expect(patched).toHaveBeenCalledOnce();
  expect(runtime.getAgentChild()).toBe(agent);
});

test('starts the portable Python form, and checks its entry script too', async () => {
  const portable = join(root, 'resources/runtime');
  const entry = join(portable, 'rezuvevoviz_entry.py');
  await mkdir(portable);
  for (const file of [platform.executable(join(portable, 'python')), entry]) {
    await copyFile(program, file);
    await copyFile(`${program}.sha256`, `${file}.sha256`);
  }
  await rm(program);
  await runtime.ensureRunning();
  const { args, env } = await started('agent');
  expect(args.slice(0, 2)).toEqual([entry, '--desktop-run-agent']);
  expect(env).toMatchObject({ PELVO_PROMPT_ASSETS: 'required', ZARN_SHADOW_HOST_PROTOCOL: '1' });
  expect(env.REZUVEVOVIZ_LOG_DIR).toMatch(/logs.\d{4}-\d\d-\d\d$/);
  expect(runtime.packagedResourcesDir()).toBe(join(portable, 'Lib/site-packages/rezuvevoviz/resources'));

  await writeFile(entry, 'changed');
  await expect(runtime.repair(() => {})).rejects.toThrow('程序文件已损坏');
});

test('a proxy that changes reaches the agent before the next turn, and not again and again', async () => {
  await runtime.ensureRunning();
  const first = await started('agent');
  await runtime.readyForTurn('r1');
  expect(runtime.getAgentChild()?.pid).toBe(first.pid);

  proxy = { http_proxy: 'http://home.test:1' };
  hasOpenTurn = true;
  await runtime.readyForTurn('r2');
  expect(runtime.getAgentChild()?.pid).toBe(first.pid);
  hasOpenTurn = false;
  await runtime.readyForTurn('r3');
  expect((await started('agent', 2)).env.http_proxy).toBe('http://home.test:1');

  proxy = { http_proxy: 'http://proxy.test:1' };
  const { pid } = runtime.getAgentChild()!;
  await runtime.readyForTurn('r4');
  expect(runtime.getAgentChild()?.pid).toBe(pid);
});

test('a question is sent even if the agent with the old proxy could not be ended properly', async () => {
  await runtime.ensureRunning();
  await started('agent');
  const { killTree } = platform;
  vi.spyOn(platform, 'killTree').mockImplementationOnce(async (pid) => {
    await killTree(pid);
    throw new Error('access denied');
  });
  proxy = { http_proxy: 'http://home.test:1' };
  await runtime.readyForTurn('r1');
  expect(await runtime.ensureRunning()).toMatchObject({ phase: 'connecting' });
  expect((await started('agent', 2)).env.http_proxy).toBe('http://home.test:1');
});

test('on a slow computer, a question does not wait until the agent has started with another proxy', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  await runtime.ensureRunning();
  const { pid } = runtime.getAgentChild()!;
  vi.setSystemTime(Date.now() + 120_000);
  runtime.acceptFrameworkHealth({ phase: 'running', framework: 'rezuvevoviz', checkedAt: Date.now() });
  proxy = { http_proxy: 'http://home.test:1' };
  await runtime.readyForTurn('r1');
  expect(runtime.getAgentChild()?.pid).toBe(pid);
});
