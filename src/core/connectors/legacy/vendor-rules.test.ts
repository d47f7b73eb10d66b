import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { addConnectorRows } from '#shared/connectors/catalog';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import type { ConnectorServiceOptions } from './context.ts';
import type { CommandOptions, CommandResult } from './runner.ts';
import { CLT_TARGET_DIR } from './sdk-home.ts';
import { createTestService, put } from './testing/service.ts';

type Tool = (command: string, options: CommandOptions) => Partial<CommandResult>;

const BRIDGE = { loginKind: 'remote-mcp', remoteMcp: { endpoint: 'https://mcp.example' } } as const;

/** `tool` plays the connector's program. A command fails unless its result says otherwise. */
function setUp(
  id: string,
  spec: Partial<ConnectorRuntimeSpec>,
  tool: Tool,
  options?: Partial<ConnectorServiceOptions>,
) {
  const defaults = {
    exeName: 'tool',
    skillDirs: ['skill'],
    statusProbe: { args: ['status'], expect: { type: 'exit-zero' } },
    loginKind: 'cli',
    loginArgs: ['login'],
    unbind: { kind: 'cli-logout', args: ['logout'] },
  } satisfies Partial<ConnectorRuntimeSpec>;
  addConnectorRows([{ definition: { id, name: '某某' }, spec: { id, ...defaults, ...spec } }]);
  const opened: string[] = [];
  const world = createTestService({
    commandRunner: async (_exe, args, given) => ({ code: 1, stdout: '', stderr: '', ...tool(args.join(' '), given) }),
    urlOpener: (url) => void opened.push(url),
    ...options,
  });
  const exe = world.platform.executable('tool');
  for (const file of [exe, 'skills/skill/SKILL.md']) put(join(world.dir, 'resources/connectors', id, file));
  return { ...world, opened, exe };
}

test.each([
  ['kdocs', {}, 1, '（超时或被取消），请使用 WPS 个人账号重试'],
  ['weibo', {}, 1, '（超时或被取消），请检查微博开发者认证'],
  ['camscanner', {}, 1, '（超时或被取消），请检查账号授权和网络后重试'],
  ['todoist', {}, 1, '（超时或被取消），请检查账号授权和网络后重试'],
  ['other', {}, 0, '某某 登录后仍未检测到绑定，请重试'],
  ['canva', BRIDGE, 1, '某某连接未完成：请检查网络及可画国内账号的 API 权限'],
  ['canva', BRIDGE, null, '某某连接未完成：尚未收到网页授权回调'],
])('the failed sign-in to %s with %j and exit code %s says why', async (id, spec, code, message) => {
  const { service } = setUp(id, spec, (command) => (command === 'status' ? {} : { code, stdout: 'raw output' }));
  await expect(service.login(id)).rejects.toThrow(message);
});

test.each([
  ['weibo', '\n'],
  ['weibo', ''],
  ['other', '\n'],
  ['other', ''],
])('the address of %s is opened whole when it comes in pieces and ends with %j', async (id, end) => {
  const pieces = ['https://sign-in.example/?code=', `1234${end}`];
  const { service, opened } = setUp(id, { loginUrlExtraction: true }, (command, options) => {
    if (command === 'login') for (const piece of pieces) options.onStdoutChunk?.(piece);
    return { stdout: pieces.join('') };
  });
  await service.login(id).catch(String);
  await expect.poll(() => opened).toEqual(['https://sign-in.example/?code=1234']);
});

test('a failed creation of the Lark app says that the app was saved nonetheless', async () => {
  let identity: Partial<CommandResult> = {
    stderr: JSON.stringify({ error: { type: 'config', subtype: 'not_configured', message: 'not configured' } }),
  };
  const { service } = setUp('feishu', { loginKind: 'lark', statusProbe: undefined }, (command) => {
    if (command.startsWith('whoami')) return identity;
    identity = { code: 0, stdout: '{"appId":"cli_a"}' };
    return { stderr: 'keychain write failed' };
  });
  await expect(service.login('feishu')).rejects.toThrow(
    /^飞书应用配置已保存，但后续校验失败。.*CREDENTIAL_STORE_FAILED/,
  );
});

test.each([
  ['weibo', true, '微博退出登录未完全成功'],
  ...['kdocs', 'camscanner', 'todoist', 'qcc'].map((id) => [id, true, '绑定状态和技能已保留'] as const),
  ['weibo', false, '微博运行时不可用'],
  ['todoist', false, 'Todoist 运行时不可用'],
] as const)(
  'unbinding %s (installed: %s) keeps everything if the tool has not signed out',
  async (id, isInstalled, message) => {
    const { service, skillsDir, skills } = setUp(id, {}, () => ({}));
    if (isInstalled) await service.install(id);
    else put(join(skillsDir, 'skill/SKILL.md'));
    await expect(service.unbind(id)).rejects.toThrow(message);
    expect(skills()).toEqual(['skill']);
  },
);

test("a failed logout of another tool is made up for by deleting the tool's files", async () => {
  const tool: Tool = (command) => ({ code: command === 'status' && existsSync(token) ? 0 : 1 });
  const spec = { credentialFiles: ['.tool/missing', '.tool/token'] };
  const { service, dir, skills } = setUp('notion', spec, tool, { credentialCleanupDeps: {} });
  const [token, settings] = [put(join(dir, '.tool/token')), put(join(dir, '.tool/settings'))];
  expect(await service.install('notion')).toMatchObject({ bound: true });
  expect(await service.unbind('notion')).toMatchObject({ bound: false });
  expect([skills(), existsSync(settings)]).toEqual([[], true]);
});

test.each([true, false])(
  'a bridge without its tool keeps its credential only during a request (%s)',
  async (isLocked) => {
    const { service, dir } = setUp('amap', BRIDGE, () => ({}));
    const credential = put(join(dir, 'connectors/amap/profile/auth.bin'));
    if (isLocked) put(join(dir, 'connectors/amap/profile/session.lock'));
    const outcome = await service.unbind('amap').then(() => 'unbound', String);
    expect(outcome).toContain(isLocked ? '请求仍在进行或运行时需要修复' : 'unbound');
    expect(existsSync(credential)).toBe(isLocked);
  },
);

test('a bridge runs with the proxy for its service', async () => {
  const tool = vi.fn<Tool>(() => ({}));
  const proxyUrlProvider = async (url: string) => (url === BRIDGE.remoteMcp.endpoint ? 'http://proxy:8080' : undefined);
  await setUp('amap', BRIDGE, tool, { proxyUrlProvider }).service.install('amap');
  expect(tool.mock.lastCall?.[1].env).toMatchObject({ NODE_USE_ENV_PROXY: '1', HTTPS_PROXY: 'http://proxy:8080' });
});

test('a tool that is in place counts as installed although the step failed afterwards', async () => {
  async function npmInstaller(folder: string) {
    put(join(folder, exe));
    throw new Error('EBUSY');
  }
  const { service, exe } = setUp('notion', { bundledDir: 'nothing' }, () => ({}), { npmInstaller });
  expect(await service.install('notion')).toMatchObject({ installed: true });
});

test('an SDK is unpacked from a tar archive if there is room, and replaces stale paths in the environment', async () => {
  const checks = ['vrx', 'zorvikw'].map((name) => ({ name, status: 'ok' }));
  const tool = vi.fn<Tool>(() => ({ code: 0, stdout: JSON.stringify({ checks }) }));
  let free = 2 ** 30;
  const { service, dir } = setUp('ovq', { cltPrereq: true }, tool, { freeBytesAt: async () => free });
  put(join(dir, 'command-line-tools/sdk/toolchains/vrx'));
  execFileSync('tar', ['-czf', 'tools.tar.gz', 'command-line-tools'], { cwd: dir });
  for (const name of ['TELVO_TOOLCHAIN_HOME', 'TELVO_NDK_HOME']) vi.stubEnv(name, join(dir, 'gone'));
  const install = () => service.install('ovq', { cltZipPath: '~/tools.tar.gz' });

  expect((await install()).warning).toContain('磁盘剩余空间不足：需约 8.0 GiB，当前仅 1.0 GiB');
  free = Infinity;
  expect(await install()).toEqual({ id: 'ovq', installed: true, bound: true, prereqReady: true });
  const { TELVO_TOOLCHAIN_HOME, TELVO_NDK_HOME } = tool.mock.lastCall![1].env!;
  expect([TELVO_TOOLCHAIN_HOME, TELVO_NDK_HOME]).toEqual([join(dir, CLT_TARGET_DIR, 'sdk/toolchains'), undefined]);
});
