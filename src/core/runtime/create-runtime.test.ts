/*
 * Exercises the assembled runtime with a test agent in a temporary folder, from sign-in to
 * restart. Before each test a runtime is created and one user enters its areas; afterwards the
 * areas are left in reverse order and everything is removed. The tests act through the runtime's
 * handlers and services, then look at what the started agents recorded, what was pushed to the
 * window and what lies on disk. Dependencies are kept in a shared variable, so that a test can
 * rebuild the runtime on the same data with a few of them replaced.
 */
import { once } from 'node:events';
import { copyFile, mkdir, mkdtemp, readFile, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { type Logger, type UserScope, createLogger } from '#core/base';
import { createPlatform } from '#shell';
import { type Runtime, type RuntimeDeps, createRuntime } from './create-runtime.ts';
import { AppProxy } from './network/app-proxy.ts';
import { installTestAgent, readTestRuns } from './testing/agent.ts';
import { memoryStore } from './testing/memory-store.ts';

/**
 * Blank fields common to the zones; each zone adds its own model API below.
 */
const zone = {
  platformAgentId: '',
  modelQuery: '',
  skillApi: '',
  billing: { taskStatus: '' },
  fileUpload: '',
  pluginChannel: '',
};
const zones = {
  prod: { ...zone, modelApi: 'https://models.test/v1' },
  green: { ...zone, modelApi: 'https://green.test/v1' },
  blue: { ...zone, modelApi: 'https://blue.test/v1' },
};

let root: string;
let log: Logger;
let deps: RuntimeDeps;
let runtime: Runtime;
let user: UserScope;
let pushes: [string, unknown][];

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'runtime-'));
  log = createLogger(join(root, 'logs'));
  const platform = createPlatform({ dataDir: root });
  await installTestAgent(join(root, 'resources'), platform);
  const secrets = memoryStore(new Map());
  pushes = [];
  deps = {
    dataDir: root,
    resourcesDir: join(root, 'resources'),
    platform,
    log,
    secrets,
    services: { zones },
    account: {
      // No credential and no user by default. A test that needs an account overrides these.
      ensure: async () => null,
      invalidate: async () => {},
      getUid: () => null,
      isReloginRequired: () => false,
      getDeviceId: async () => 'd1',
    },
    network: new AppProxy({ dataDir: root, platform, secrets, log }),
    expectMissedRuns: async () => {},
    onPermissionsRestored: () => {},
    onRulesBroken: () => {},
    onConnectionNeeded: () => {},
    onAgentExit: () => {},
    endTurnsForRestart: async () => {},
    hasOpenTurn: () => false,
    userFolders: async () => [],
    folders: { path: platform.path, isPathUnderRoots: () => false },
    profileOf: () => undefined,
    taskFolder: async () => undefined,
    onPermissionChoice: async () => undefined,
    // Records the pushes in order, for the tests to search.
    broadcast: (channel, payload) => void pushes.push([channel, payload]),
  };
  runtime = await createRuntime(deps);
  // Nobody keeps the controller, so this signal never aborts.
  user = { uid: 'u1', key: 'k1', root: join(root, 'users/k1'), signal: new AbortController().signal };
  for (const area of runtime.userAreas) await area.enter?.(user);
});

afterEach(async () => {
  // Waits for the areas' pending writes.
  for (const area of runtime.userAreas.toReversed()) await area.leave();
  // Comes after the areas are left and before the log and the folder go, since the runtime uses
  // both.
  await runtime.dispose();
  log.dispose();
  await rm(root, { recursive: true, force: true });
});

/**
 * Simulates an app restart: folder and secret store stay, while the areas are entered anew by the
 * same user. The changes replace whole entries, so a caller that alters part of "account" or
 * "zones" has to spread the rest.
 */
async function recreate(changes: Partial<RuntimeDeps> = {}): Promise<void> {
  await runtime.dispose();
  runtime = await createRuntime({ ...deps, ...changes });
  for (const area of runtime.userAreas) await area.enter?.(user);
}

/**
 * Reads the runs from the current user's workspace, so after a switch of users the count begins at
 * zero again.
 */
const startedAgents = () => readTestRuns(runtime.service.workspaceDir()).filter(({ role }) => role === 'agent');

test('the first sign-in writes the settings and starts the agent once', async () => {
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1));
  expect(startedAgents()[0]?.settings).toContain(`API_BASE="${runtime.modelProxy.apiBase}"`);

  const { getModelConfig, setModelConfig } = runtime.handlers.rezuvevoviz;
  const config = await getModelConfig();
  expect(await setModelConfig({ ...config, apiKey: 'sk-of-the-user' })).toEqual({ ok: true });
  // The same process is still running: a new API key alone does not restart the agent, whereas the
  // new model name below does.
  expect(runtime.getAgent(user)?.child.pid).toBe(startedAgents()[0]?.pid);

  expect(await setModelConfig({ ...config, modelName: 'another' })).toEqual({ ok: true });
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(2));
  expect(startedAgents()[1]?.settings).toContain('MODEL_NAME="another"');
});

test("the next user's agent starts with their own model service", async () => {
  const { getModelConfig, setModelConfig } = runtime.handlers.rezuvevoviz;
  const config = { ...(await getModelConfig()), apiBase: 'http://127.0.0.1:9', modelName: 'own' };
  expect(await setModelConfig({ ...config, customHeaders: '{"X-Key":"1"}' })).toEqual({ ok: true });
  // Areas are left in the reverse of the order in which they were entered, as in the cleanup.
  for (const area of runtime.userAreas.toReversed()) await area.leave();

  const next = { ...user, uid: 'u2', key: 'k2', root: join(root, 'users/k2') };
  for (const area of runtime.userAreas) await area.enter?.(next);
  // Neither the address nor the headers of the first user may show up for the second, who gets the
  // production zone's API.
  expect(await getModelConfig()).toMatchObject({ apiBase: 'https://models.test/v1', customHeaders: '' });
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1));
  expect(startedAgents()[0]?.settings).toContain('MODEL_NAME="Auto-Model"');
});

test('pushes repair progress and health changes to the window', async () => {
  await runtime.handlers.setup.repair();
  expect(pushes).toContainEqual(['setup.progress', { message: '本地服务已恢复', percent: 100 }]);
  expect(pushes).toContainEqual(['rezuvevoviz.healthChanged', await runtime.handlers.rezuvevoviz.health()]);
});

test('no secret is written to a file', async () => {
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1));
  const [run] = startedAgents();
  // One secret belongs to the gateway, the other is the proxy key that the agent receives in its
  // first frame.
  const secrets = [runtime.getAgent(user)!.token, run!.firstFrame.proxyKey as string];
  // Logs both secrets on purpose. The log folder lies under the searched root, so the test fails
  // unless the logger masks them.
  log.info(`a careless line with ${secrets.join()}`);

  for (const name of await readdir(root, { recursive: true })) {
    // The test agent records the secrets it received in this file.
    if (name.endsWith('runs.jsonl') || !(await stat(join(root, name))).isFile()) continue;
    const text = await readFile(join(root, name), 'utf8');
    // Lists the secrets found, with the file's name as the message, so a failure tells where the
    // leak is.
    expect(
      secrets.filter((secret) => text.includes(secret)),
      name,
    ).toEqual([]);
  }
});

test('the model proxy listens on the pipe that the agent is told', async () => {
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1));
  const { model } = startedAgents()[0]!.firstFrame.pipes as { model: string };
  // The request carries no key, so 401 is the expected answer; it proves that the proxy is
  // listening on this pipe.
  const [response] = await once(get({ socketPath: model, agent: false }), 'response');
  expect(response.statusCode).toBe(401);
});

test('takes over plain-text secrets, removes them from their files, and uses a stored upload URL', async () => {
  const localAuth = { ak: 'old-ak', sk: 'old-sk', agentId: 'old-id' };
  // The old files lie in the data folder itself, while the test later reads them in the user's
  // folder, so the runtime has to move them as well.
  await writeFile(join(root, 'model-proxy.json'), JSON.stringify({ proxyKey: 'old-key' }));
  await writeFile(join(root, 'cloud-relay.json'), JSON.stringify({ localAuth, fileUploadUrl: 'https://up.test' }));
  // Setup has already created a runtime with this store. Without the removal, secrets stored by
  // then could take precedence over the old ones.
  await deps.secrets.remove('model-proxy', 'proxyKey');
  await deps.secrets.remove('local-relay', 'default');
  await recreate();
  expect(await deps.secrets.get('model-proxy', 'proxyKey')).toBe('old-key');
  expect(await deps.secrets.get('local-relay', 'default')).toBe(JSON.stringify(localAuth));
  for (const name of ['model-proxy.json', 'cloud-relay.json']) {
    // All the old secrets begin with "old-", so one search covers the key and the three fields of
    // the relay's login.
    expect(await readFile(join(user.root, name), 'utf8')).not.toContain('old-');
  }
  expect(runtime.uploadBase()).toBe('https://up.test');
});

test('a source checkout never falls back to the installed agent', async () => {
  const sourceRoot = join(root, 'checkout');
  await recreate({ sourceRoot });
  // An agent is installed in the resources folder, yet the missing virtual environment has to be
  // reported instead of starting that one.
  expect((await runtime.service.ensureRunning()).error).toContain('源码 venv 未就绪');

  const python = join(sourceRoot, deps.platform.kind === 'windows' ? '.venv/Scripts/python.exe' : '.venv/bin/python');
  await mkdir(dirname(python), { recursive: true });
  // Puts the test agent's executable where the checkout's Python is expected, so starting "Python"
  // leaves a record too.
  await copyFile(await installTestAgent(join(root, 'resources'), deps.platform), python);
  await runtime.service.ensureRunning();
  await vi.waitFor(() => expect(startedAgents()).toHaveLength(1));
  const { env } = startedAgents()[0]!;
  expect(env).toMatchObject({ ZARN_RUNTIME_SOURCE: 'source', ZARN_PYTHON_EXE: python });
  // The environment's folder has to come first, so that its programs win over others on the path.
  expect(env.PATH?.startsWith(dirname(python))).toBe(true);
});

test('a choice of permissions survives a restart, and gives no more than the page shows', async () => {
  await runtime.handlers.permissions.setLimit('lowered', 'default');
  await runtime.handlers.permissions.setLimit('raised', 'full_access');
  await recreate();
  runtime.permissionLimits.noteShown('lowered', 'full_access');
  runtime.permissionLimits.noteShown('raised', 'auto_approve');
  runtime.permissionLimits.noteShown('other', 'full_access');
  // The stricter of choice and shown profile counts. "lowered" keeps its chosen "default" below
  // "full_access", "raised" is cut from "full_access" to "auto_approve", and "other", without a
  // choice, takes what is shown.
  expect(runtime.permissionLimits.list()).toEqual({
    lowered: 'default',
    raised: 'auto_approve',
    other: 'full_access',
  });
});

test("a sign-in fetches the account's models, also without a window", async () => {
  const modelList = [{ modelName: 'One', modelValue: 'one' }];
  // Answers any request with the same list, in the nested form that the model query returns.
  const market = createServer((_, response) => response.end(JSON.stringify({ contents: [{ modelList }] })));
  // Port 0 lets the system pick a free port, which is read back for the URL.
  await once(market.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void market.close());
  const modelQuery = `http://127.0.0.1:${(market.address() as AddressInfo).port}`;
  await recreate({
    account: { ...deps.account, ensure: async () => 'credential', getUid: () => 'u1' },
    services: { zones: { ...zones, prod: { ...zones.prod, modelQuery } } },
  });
  await runtime.onSignIn?.(user.signal);
  // Polls, as the list may arrive after the sign-in call has returned. The names and values are
  // also mapped to shorter keys.
  await expect.poll(() => runtime.catalogs.getModelCatalog().models).toEqual([{ name: 'One', value: 'one' }]);
});
