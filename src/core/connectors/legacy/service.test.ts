import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join, win32 } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { addConnectorRows } from '#shared/connectors/catalog';
import type { ConnectorDefinition } from '#shared/connectors/connectors';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { normalizeArchivePath } from './install/prerequisite.ts';
import { createTestService, put } from './testing/service.ts';
import { cleanupCredentials } from './unbind/credentials.ts';

const SPEC: ConnectorRuntimeSpec = {
  id: 'lark',
  exeName: 'lark',
  loginKind: 'none',
  unbind: { kind: 'local-cleanup' },
};

function define(spec: Partial<ConnectorRuntimeSpec>, flags: Partial<ConnectorDefinition> = {}): void {
  addConnectorRows([{ definition: { id: 'lark', name: '云雀', ...flags }, spec: { ...SPEC, ...spec } }]);
}

function setUp(files: string[], stdout = '') {
  const world = createTestService({ commandRunner: async () => ({ code: 0, stdout, stderr: '' }) });
  for (const file of [world.platform.executable('lark'), ...files])
    put(join(world.dir, 'resources/connectors/lark', file));
  return world;
}

test("a user's own skill with the connector's prefix survives sync, unbind and retirement", async () => {
  const { service, dir, skills, skillsDir, log } = setUp(['skills/lark-doc/SKILL.md', 'skills/lark-weekly/SKILL.md']);
  put(join(skillsDir, 'lark-weekly/SKILL.md'), 'mine');
  define({ skillPrefix: 'lark-' });
  await service.install('lark');
  expect(skills()).toEqual(['lark-doc', 'lark-weekly']);
  expect(log()).toContain('lark-weekly 与用户的技能同名');
  await service.unbind('lark');
  expect(skills()).toEqual(['lark-weekly']);

  await service.install('lark');
  const root = { skillPrefix: 'lark-', skillRootDirName: 'lark', connectorSkillsSubDir: 'all' };
  define(root);
  put(join(dir, 'connectors/lark/skills/all/SKILL.md'));
  await service.resyncSkills();
  expect(skills()).toEqual(['lark', 'lark-weekly']);

  define(root, { retired: true });
  await service.resyncSkills();
  expect(skills()).toEqual(['lark-weekly']);
  await expect(service.install('lark')).rejects.toThrow('云雀连接器已下架');
});

test.each([{ skillRootDirName: 'lark' }, { skillDirs: ['lark'] }, { bundledSkillNames: ['lark'] }])(
  "a user's own skill with the name that %o gives the connector's is never replaced or removed",
  async (spec) => {
    const files = ['skills/SKILL.md', 'skills/lark/SKILL.md', 'bundled-skills/lark/SKILL.md'];
    const { service, skillsDir } = setUp(files);
    put(join(skillsDir, 'lark/SKILL.md'), 'mine');
    define(spec);
    await service.install('lark');
    await service.unbind('lark');
    expect(readFileSync(join(skillsDir, 'lark/SKILL.md'), 'utf8')).toBe('mine');
  },
);

test("a sign-in ends with its user's session, and the next user doesn't join it", async () => {
  define({ loginKind: 'cli', loginArgs: ['login'] });
  const signals: AbortSignal[] = [];
  const { service, dir, platform } = createTestService({
    commandRunner: async (_program, args, { signal }) => {
      if (args.includes('login')) {
        signals.push(signal!);
        await new Promise((resolve) => signal!.addEventListener('abort', resolve));
      }
      return { code: null, stdout: '', stderr: '' };
    },
  });
  put(join(dir, 'resources/connectors/lark', platform.executable('lark')));
  const first = service.login('lark').catch(() => 'ended');
  await expect.poll(() => signals.length).toBe(1);
  service.endSession();
  expect(await first).toBe('ended');
  const next = service.login('lark').catch(() => 'ended');
  await expect.poll(() => signals.length).toBe(2);
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, false]);
  service.endSession();
  await next;
});

test('a skill that the user deleted stays away until the next install', async () => {
  const { service, skills, skillsDir } = setUp([
    'skills/a/SKILL.md',
    'skills/unlisted/SKILL.md',
    'bundled-skills/b/SKILL.md',
  ]);
  define({ skillDirs: ['a'], bundledSkillNames: ['b'] });
  await service.install('lark');
  await service.unbind('lark');
  await service.resyncSkills();
  expect(skills()).toEqual([]);
  await service.install('lark');
  expect(skills()).toEqual(['a', 'b']);

  rmSync(join(skillsDir, 'a'), { recursive: true });
  await service.noteSkillUninstalled('a');
  await service.resyncSkills();
  expect(skills()).toEqual(['b']);
});

test("the connectors' skills don't bring back the folder of a user who has left", async () => {
  const { service, skillsDir } = setUp(['skills/a/SKILL.md']);
  define({ skillDirs: ['a'] });
  await service.install('lark');
  rmSync(skillsDir, { recursive: true });
  const resync = service.resyncSkills();
  service.endSession();
  await resync;
  expect(existsSync(skillsDir)).toBe(false);
});

test.each([
  [{ type: 'json-flag', path: 'a.b' }, 'working…\n{"a":{"b":true}}', true],
  [{ type: 'json-flag', path: 'a.b' }, '{"a":{"b":"true"}}', false],
  [{ type: 'stdout-includes', text: 'signed in' }, 'signed \u001B[32min', true],
  [{ type: 'stdout-excludes', text: 'expired' }, 'token expired', false],
] as const)('the probe %j reads %j as %s', async (expected, stdout, bound) => {
  define({ statusProbe: { args: [], expect: expected, userNamePattern: '(' } });
  expect(await setUp([], stdout).service.install('lark')).toEqual({ id: 'lark', installed: true, bound });
});

test.each<Partial<ConnectorRuntimeSpec>>([
  { statusProbe: { args: [], expect: { type: 'exit-zero' } } },
  { loginKind: 'dws' },
  { loginKind: 'lark' },
  { loginKind: 'wecom' },
])('whether the user is signed in is unknown while the tool of %j does not answer', async (spec) => {
  define(spec);
  const { service, dir, platform } = createTestService({
    commandRunner: async () => ({ code: null, stdout: '', stderr: '' }),
  });
  put(join(dir, 'connectors/lark', platform.executable('lark')));
  expect(await service.getState('lark')).toEqual({ id: 'lark', installed: true, bound: false, isUnknown: true });
});

test('the agent has no command of a connector that is switched off, and the application still asks it', async () => {
  const { service, dir, platform } = setUp([]);
  define({ loginKind: 'cli', statusProbe: { args: [], expect: { type: 'exit-zero' } } }, { skillName: 'lark' });
  await service.install('lark');
  const offered = () => {
    const list = readFileSync(join(dir, 'connectors/connect_cli_config.json'), 'utf8');
    return [existsSync(join(dir, 'connectors/lark', platform.executable('lark'))), list.includes('"lark"')];
  };
  expect(offered()).toEqual([true, true]);
  expect(await service.setEnabled('lark', false)).toMatchObject({ installed: true, bound: true, disabled: true });
  expect(offered()).toEqual([false, false]);
  await service.install('lark');
  await service.resyncSkills();
  expect(offered()).toEqual([false, false]);
  await service.setEnabled('lark', true);
  expect(offered()).toEqual([true, true]);
});

test('the sign-in of another user counts as none, and ends before a new one', async () => {
  define({
    loginKind: 'cli',
    loginArgs: ['login'],
    unbind: { kind: 'cli-logout', args: ['logout'] },
    statusProbe: { args: ['status'], expect: { type: 'stdout-includes', text: 'in' }, userNamePattern: 'in (.+)' },
  });
  const calls: string[] = [];
  let [user, account] = ['lin', ''];
  const { service, dir, platform } = createTestService({
    dovrinRootProvider: () => join(dir, 'users', user),
    commandRunner: async (_program, args) => {
      if (args[0] !== 'status') calls.push(`${user} ${args[0]}`);
      if (args[0] === 'login') account = `in ${user}`;
      if (args[0] === 'logout') account = '';
      return { code: 0, stdout: account, stderr: '' };
    },
  });
  put(join(dir, 'resources/connectors/lark', platform.executable('lark')));
  const isOffered = () => existsSync(join(dir, 'connectors/lark', platform.executable('lark')));
  expect(await service.login('lark')).toMatchObject({ bound: true, userName: 'lin' });

  user = 'zhou';
  await service.resyncSkills();
  expect(await service.getState('lark')).toEqual({ id: 'lark', installed: true, bound: false });
  expect(isOffered()).toBe(false);
  expect(await service.login('lark')).toMatchObject({ bound: true, userName: 'zhou' });
  expect(isOffered()).toBe(true);
  expect(calls).toEqual(['lin login', 'zhou logout', 'zhou login']);

  user = 'lin';
  expect(await service.getState('lark')).toMatchObject({ bound: false });
});

test('a tool with several accounts signs out each by its name, and keeps its skills while it refuses', async () => {
  define({
    skillDirs: ['a'],
    unbind: { kind: 'cli-logout', args: ['logout'], accountOption: '--user' },
    statusProbe: { args: ['status'], expect: { type: 'stdout-includes', text: 'in' }, userNamePattern: 'in (.+)' },
  });
  let accounts = ['work', 'private', 'third'];
  let isLocked = true;
  const { service, dir, platform, skills } = createTestService({
    commandRunner: async (_program, [command, , name]) => {
      if (command === 'status') return { code: 0, stdout: accounts[0] ? `in ${accounts[0]}` : '', stderr: '' };
      const isRefused = isLocked || (accounts.length > 1 && !name);
      if (!isRefused) accounts = accounts.filter((account) => account !== (name ?? accounts[0]));
      return { code: Number(isRefused), stdout: '', stderr: '' };
    },
  });
  for (const file of [platform.executable('lark'), 'skills/a/SKILL.md'])
    put(join(dir, 'resources/connectors/lark', file));
  await service.install('lark');
  await expect(service.unbind('lark')).rejects.toThrow('云雀解绑后仍检测到绑定');
  expect(skills()).toEqual(['a']);
  isLocked = false;
  expect(await service.unbind('lark')).toMatchObject({ bound: false });
  expect(skills()).toEqual([]);
});

test('the switch shows in the list until the connector is connected again', async () => {
  const { service } = setUp([]);
  define({ statusProbe: { args: [], expect: { type: 'exit-zero' } } });
  const isDisabled = async () => (await service.list()).find(({ id }) => id === 'lark')?.disabled;
  const isDisabledMeanwhile = isDisabled();
  await service.setEnabled('lark', false);
  expect([await isDisabledMeanwhile, await isDisabled()]).toEqual([true, true]);
  await service.login('lark');
  expect(await isDisabled()).toBeUndefined();
  define({}, { hidden: true });
  await expect(service.login('lark')).rejects.toThrow('连接器不允许公开连接: lark');
  await service.unbind('lark');
});

test('a tool that hangs does not hold up the list, and its late answer is announced once', async () => {
  define({ statusProbe: { args: [], expect: { type: 'exit-zero' } } });
  let answer = (_code: number) => {};
  const { service, dir, platform } = createTestService({
    commandRunner: () => new Promise((resolve) => (answer = (code) => resolve({ code, stdout: '', stderr: '' }))),
  });
  put(join(dir, 'connectors/lark', platform.executable('lark')));
  const changed = vi.fn();
  service.onChanged(changed);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const listLate = async () => {
    answer = () => {};
    const before = answer;
    const listed = service.list();
    await expect.poll(() => answer !== before).toBe(true);
    await vi.advanceTimersByTimeAsync(5000);
    return (await listed).find(({ id }) => id === 'lark');
  };

  expect(await listLate()).toMatchObject({ bound: false, isPending: true });
  answer(0);
  await expect.poll(() => changed).toHaveBeenCalledOnce();
  expect(await listLate()).toEqual({ id: 'lark', installed: true, bound: true });
  answer(0);
  expect(await listLate()).toMatchObject({ bound: true });
  expect(changed).toHaveBeenCalledOnce();
});

test('a directory snapshot is restored unless it is damaged', () => {
  const { service, dir } = setUp([]);
  const scope = 'a'.repeat(64);
  const entry = { id: 'notes', order: 1, categories: [] };
  service.saveDirectory(scope, { entries: [{ ...entry, packUrl: 'http://packs.example/a' }] });
  expect(() => service.saveDirectory(scope, { entries: [entry, entry] })).toThrow('连接器目录条目无效');
  expect(service.restoreDirectory(scope)).toEqual({ entries: [entry] });
  put(join(dir, 'user/connector-directory', `${scope}.json`), '{');
  expect(service.restoreDirectory(scope)).toBeUndefined();
  expect(() => service.restoreDirectory('../registry')).toThrow('连接器目录 scope 无效');
});

const WECOM_KEY = `encryption-key:${'a'.repeat(64)}.wecom-cli`;

test.each([
  ['wecom', `Target: ${WECOM_KEY}\r\nUser: ${WECOM_KEY}\r\nTarget: gh:github.com`, `/delete:${WECOM_KEY}`],
  ['github', `Target: LegacyGeneric:target=gh:github.com:me\r\nTarget: ${WECOM_KEY}`, '/delete:gh:github.com:me'],
])("the cleanup of %s deletes only that tool's sign-in", async (id, stdout, deleted) => {
  const run = vi.fn(async (_program: string, _args: string[]) => ({ code: 0, stdout }));
  await cleanupCredentials({ ...SPEC, id }, 'home', { run, rmFile: () => Promise.reject(new Error('locked')) });
  expect(run.mock.calls.slice(1).map(([, args]) => args)).toEqual([expect.arrayContaining([deleted])]);
});

test('the cleanup of feishu keeps the secret of the app itself', async () => {
  const names = ['cli_a:user', 'appsecret:cli_a'].map((name) => Buffer.from(name).toString('base64url'));
  const registry = { listNames: () => names, remove: vi.fn() };
  await cleanupCredentials({ ...SPEC, id: 'feishu' }, 'home', { registry, run: vi.fn() });
  expect(registry.remove.mock.calls).toEqual([['HKCU\\Software\\LarkCli\\keychain', names[0]]]);
});

test.each(['“C:\\Users\\林\\a.zip”', 'file:///C:/Users/林/a.zip', '\uFEFF"%SDK_TEST_HOME%\\a.zip"', '~/a.zip'])(
  'the entered path %s is understood on Windows',
  (entered) => {
    vi.stubEnv('SDK_TEST_HOME', 'C:\\Users\\林');
    expect(normalizeArchivePath(entered, 'C:\\Users\\林', win32)).toBe('C:\\Users\\林\\a.zip');
  },
);
