import { mkdtemp, readFile, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type Logger, type UserScope, createLogger } from '#core/base';
import { createPlatform } from '#shell';
import type { SecretStore } from './contract.ts';
import { type Runtime, createRuntime } from './create-runtime.ts';
import { AppProxy } from './network/app-proxy.ts';
import { installTestAgent, readTestRuns } from './testing/agent.ts';

const zone = { modelQuery: '', skillApi: '', billing: { taskStatus: '' }, fileUpload: '', pluginChannel: '' };
const zones = {
  prod: { ...zone, modelApi: 'https://models.test/v1' },
  green: { ...zone, modelApi: 'https://green.test/v1' },
  blue: { ...zone, modelApi: 'https://blue.test/v1' },
};

let root: string;
let log: Logger;
let runtime: Runtime;
let user: UserScope;
let pushes: [string, unknown][];

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'runtime-'));
  log = createLogger(join(root, 'logs'));
  const platform = createPlatform({ dataDir: root });
  await installTestAgent(join(root, 'resources'), platform);
  const stored = new Map<string, string>();
  const secrets: SecretStore = {
    get: async (service, account) => stored.get(`${service}/${account}`) ?? null,
    set: async (service, account, secret) => void stored.set(`${service}/${account}`, secret),
    remove: async (service, account) => void stored.delete(`${service}/${account}`),
  };
  pushes = [];
  runtime = await createRuntime({
    dataDir: root,
    resourcesDir: join(root, 'resources'),
    platform,
    log,
    secrets,
    services: { zones, platformAgentId: '' },
    account: {
      ensure: async () => null,
      invalidate: async () => {},
      getUid: () => null,
      getDeviceId: async () => 'd1',
    },
    network: new AppProxy({ dataDir: root, platform, secrets, log }),
    onConnectionNeeded: () => {},
    broadcast: (channel, payload) => void pushes.push([channel, payload]),
  });
  user = { uid: 'u1', key: 'k1', root: join(root, 'users/k1'), signal: new AbortController().signal };
  for (const area of runtime.userAreas) await area.enter(user);
});

afterEach(async () => {
  await runtime.dispose();
  log.dispose();
  await rm(root, { recursive: true, force: true });
});

const startedAgents = () => readTestRuns(runtime.service.workspaceDir()).filter(({ role }) => role === 'agent');

test('the first sign-in writes the settings and starts the agent once', async () => {
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1), 5000);
  expect(startedAgents()[0]?.settings).toContain(`API_BASE="${runtime.modelProxy.apiBase}"`);

  const { getModelConfig, setModelConfig } = runtime.handlers.rezuvevoviz;
  const config = await getModelConfig();
  expect(await setModelConfig({ ...config, apiKey: 'sk-of-the-user' })).toEqual({ ok: true });
  expect(runtime.getAgent(user)?.child.pid).toBe(startedAgents()[0]?.pid);

  expect(await setModelConfig({ ...config, modelName: 'another' })).toEqual({ ok: true });
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(2), 5000);
  expect(startedAgents()[1]?.settings).toContain('MODEL_NAME="another"');
});

test('pushes repair progress and health changes to the window', async () => {
  await runtime.handlers.setup.repair();
  expect(pushes).toContainEqual(['setup.progress', { message: '本地服务已恢复', percent: 100 }]);
  expect(pushes).toContainEqual(['rezuvevoviz.healthChanged', await runtime.handlers.rezuvevoviz.health()]);
});

test('no secret is written to a file', async () => {
  await runtime.channel.signIn('u1');
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1), 5000);
  const [run] = startedAgents();
  const secrets = [runtime.getAgent(user)!.token, run!.firstFrame.proxyKey as string];
  log.info(`a careless line with ${secrets.join()}`);

  for (const name of await readdir(root, { recursive: true })) {
    // The test agent records the secrets it received in this file.
    if (name.endsWith('runs.jsonl') || !(await stat(join(root, name))).isFile()) continue;
    const text = await readFile(join(root, name), 'utf8');
    expect(
      secrets.filter((secret) => text.includes(secret)),
      name,
    ).toEqual([]);
  }
});
