import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { parse } from 'yaml';
import { AGENT_ENV_FILE, templateStamp } from '#shared/agent/agent-files';
import { AgentConfig } from './agent-config.ts';

const TEMPLATE = '# settings of the agent\nlanguage: zh\n';

let root: string;
let workspaceDir: string;
let lines: string[];
let endpoint: { apiBase: string; modelName: string; provider: string };
let config: AgentConfig;
let relayUrl: string | undefined;
let onLog: (line: string) => void;

const read = (name: string) => readFile(join(workspaceDir, name), 'utf8');

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'agent-config-'));
  workspaceDir = join(root, 'workspace');
  await mkdir(join(root, 'packaged'));
  await writeFile(join(root, 'packaged/config.yaml'), TEMPLATE);
  lines = [];
  relayUrl = undefined;
  onLog = () => undefined;
  const logLine = (line: string) => {
    lines.push(line);
    onLog(line);
  };
  endpoint = { apiBase: 'http://127.0.0.1:4000/v1', modelName: 'm"1\\', provider: 'OpenAI' };
  config = new AgentConfig({
    agent: {
      workspaceDir: () => workspaceDir,
      packagedResourcesDir: () => join(root, 'packaged'),
      isRunning: () => false,
      restart: async () => {},
    },
    modelEndpoint: () => endpoint,
    phoneChannel: () => ({ enabled: true, uid: 'u1', relayUrl, fileUploadUrl: 'pipe://upload' }),
    hasMemory: async () => true,
    log: { info: logLine, warn: logLine, error: logLine, writeAudit: () => {} },
  });
});

afterEach(() => rm(root, { recursive: true, force: true }));

test('a new user gets the template with the auto-approve profile', async () => {
  await config.prepare();
  const text = await read('config.yaml');
  expect(text.startsWith(TEMPLATE)).toBe(true);
  expect(parse(text).permissions).toMatchObject({ enabled: true, permission_mode: 'normal' });
});

test('a sign-out waits until the fetched model is written', async () => {
  await config.prepare();
  endpoint.modelName = 'fetched';
  void config.syncModelEndpoint();
  await config.leave();
  expect(await read(AGENT_ENV_FILE)).toContain('fetched');
});

test('the phone channel counts as changed until its new settings are written', async () => {
  const { signal } = new AbortController();
  await config.prepare();
  await writeFile(join(workspaceDir, '.config-template'), `${templateStamp(TEMPLATE, '')}\n`);
  await config.applyPostSyncRuntimePatches(signal);
  expect(await config.hasPelvoChanged()).toBe(false);
  relayUrl = 'ws://127.0.0.1:4100';
  expect(await config.hasPelvoChanged()).toBe(true);
  await config.applyPostSyncRuntimePatches(signal);
  expect(await read('config.yaml')).toContain(relayUrl);
  expect(await config.hasPelvoChanged()).toBe(false);
});

test('without a template the file contains only the permissions', async () => {
  await rm(join(root, 'packaged/config.yaml'));
  await config.prepare();
  expect(Object.keys(parse(await read('config.yaml')))).toEqual(['permissions']);
});

test('reapplies the core settings after the agent has updated its file', async () => {
  await config.prepare();
  await config.applyPermissionProfile('default');
  const strict = await read('config.yaml');

  const settled = config.applyPostSyncRuntimePatches(new AbortController().signal);
  await expect.poll(() => lines.join()).toContain('等待 Agent 写完模板戳');
  const updated = `${strict.replace('strict', 'normal')}sandbox:\n  enabled: true\n`;
  await writeFile(join(workspaceDir, 'config.yaml'), updated);
  await writeFile(join(workspaceDir, '.config-template'), `${templateStamp(TEMPLATE, '')}\n`);
  expect(await settled).toBe(true);

  const settings = parse(await read('config.yaml'));
  expect(settings).toMatchObject({
    language: 'zh',
    permissions: parse(strict).permissions as object,
    sandbox: { enabled: false },
    auto_memory_enabled: false,
    mcp: { servers: [{ name: 'tamsel-memory' }] },
    channels: { pelvo: { enabled: false, uid: '${PELVO_CHANNEL_UID}' } },
  });
});

test('a profile that a turn applies during a start of the gateway is not replaced by the earlier one', async () => {
  await config.prepare();
  await writeFile(join(workspaceDir, '.config-template'), `${templateStamp(TEMPLATE, '')}\n`);
  let applied: Promise<boolean> | undefined;
  onLog = (line) => {
    // The last line before the profile is applied again.
    if (line.includes('pelvo 渠道已写入')) applied = config.applyPermissionProfile('default');
  };
  await config.applyPostSyncRuntimePatches(new AbortController().signal);
  expect(await applied).toBe(true);
  expect(parse(await read('config.yaml')).permissions).toMatchObject({ permission_mode: 'strict' });
});

test('a profile that the agent would not read from its file is reported', async () => {
  await config.prepare();
  await writeFile(join(workspaceDir, 'config.yaml'), 'permissions:\n  enabled: true\npermissions:\n  enabled: false\n');
  await expect(config.applyPermissionProfile('default')).rejects.toThrow(/^权限模式未能生效: .*请检查或删除这个文件/);
});

test('distinguishes an unchanged profile from a failed write', async () => {
  await config.prepare();
  expect(await config.applyPermissionProfile('default')).toBe(true);
  expect(await config.applyPermissionProfile('default')).toBe(false);

  await rm(join(workspaceDir, 'config.yaml'));
  await mkdir(join(workspaceDir, 'config.yaml'));
  await expect(config.applyPermissionProfile('default')).rejects.toThrow('权限模式未能生效');
});

test('points the agent at the model proxy and preserves the rest of its file', async () => {
  await mkdir(workspaceDir);
  await writeFile(
    join(workspaceDir, '.env'),
    '# mine\r\nMODEL_NAME = old\r\nAPI_KEY="sk-plain"\r\nOTHER=1\r\nMODEL_NAME=second\r\nCUSTOM_HEADERS="{}"\r\n\r\n',
  );
  expect(await config.syncModelEndpoint()).toBe(true);
  expect(await read('.env')).toBe(
    [
      '# mine',
      'MODEL_NAME="m\\"1\\\\"',
      'OTHER=1',
      'MODEL_NAME=second',
      'CUSTOM_HEADERS=""',
      'API_BASE="http://127.0.0.1:4000/v1"',
      'MODEL_PROVIDER="OpenAI"',
      '',
    ].join('\n'),
  );
  expect(await config.syncModelEndpoint()).toBe(false);
});
