import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EMPTY_FS, EMPTY_NETWORK, type SandboxFilesystem, type SandboxNetwork } from '#shared/agent/sandbox';
import type { PermissionProfile } from '#shared/chat/permission';
import { AgentLimits } from './agent-limits.ts';

let dir: string;
const inDir = (name: string) => path.join(dir, name);

beforeAll(async () => {
  dir = await mkdtemp(path.join(tmpdir(), 'limits-'));
  for (const folder of ['task/closed', 'task-2', 'shared']) {
    await mkdir(inDir(folder), { recursive: true });
    await writeFile(inDir(`${folder}/page.html`), '');
  }
  // A junction needs no rights on Windows.
  await symlink(inDir('task-2'), inDir('task/link'), 'junction');
  await symlink(inDir('task/closed'), inDir('open'), 'junction');
});
afterAll(() => rm(dir, { recursive: true, force: true }));

function createLimits(
  rules: { enabled?: boolean; filesystem?: Partial<SandboxFilesystem>; network?: SandboxNetwork },
  profile?: PermissionProfile,
) {
  const { enabled = true, filesystem, network = EMPTY_NETWORK } = rules;
  const isUnder = (file: string, root: string) => `${file}${path.sep}`.startsWith(`${root}${path.sep}`);
  return new AgentLimits({
    dataDir: inDir('data'),
    userFolders: async () => [dir, inDir('data/downloads')],
    folders: { path, isPathUnderRoots: (file, roots) => roots.some((root) => isUnder(file, root)) },
    sandbox: async () => ({ enabled, filesystem: { ...EMPTY_FS, ...filesystem }, network }),
    profileOf: (id) => (id === 'c' ? profile : 'full_access'),
    taskFolder: async (id) => (id === 'c' ? inDir('task') : undefined),
  });
}

test.each<[string, PermissionProfile | undefined, boolean, boolean]>([
  // file, profile, allowed without the sandbox, allowed with it
  ['task/page.html', 'default', true, true],
  ['task', undefined, true, true],
  ['task/closed/page.html', 'default', true, false],
  ['task/link/page.html', 'default', false, false],
  ['task-2/page.html', undefined, false, false],
  ['shared/page.html', 'default', false, true],
  ['task-2/page.html', 'auto_approve', true, true],
  ['task/closed/page.html', 'full_access', true, false],
])('whether the agent may read %s with the profile %s', async (file, profile, ...expected) => {
  const filesystem = { allowRead: [inDir('shared')], denyRead: [inDir('task/closed')] };
  const ask = (enabled: boolean) => createLimits({ enabled, filesystem }, profile).mayReadFile('c', inDir(file));
  expect([await ask(false), await ask(true)]).toEqual(expected);
});

test('a closed folder is closed through links too, and for files that are yet to be written', async () => {
  const limits = createLimits({ filesystem: { denyRead: [inDir('open')], denyWrite: [inDir('task/closed')] } });
  const refused = (word: string) => ({
    code: 'REFUSED_BY_SANDBOX',
    status: 403,
    message: expect.stringContaining(word),
  });
  await expect(limits.requireFile(inDir('task/closed/page.html'), 'read')).rejects.toMatchObject(refused('读取'));
  await expect(limits.requireFile(inDir('open/new/file.txt'), 'write')).rejects.toMatchObject(refused('写入'));
  await limits.requireFile(inDir('task/new.txt'), 'write');
  await expect(limits.requireNoLimits('程序')).rejects.toMatchObject(refused('程序'));
  await createLimits({}).requireNoLimits('程序');
});

test('a forbidden domain keeps only those programs from running that can reach any site', async () => {
  const egress = { allowedDomains: [], blockedDomains: ['ads.example'] };
  const limits = createLimits({ network: { disableAll: false, egress } });
  await limits.requireNoLimits('连接器', { hasOneService: true });
  await expect(limits.requireNoLimits('电脑操作')).rejects.toThrow('电脑操作');
  const offline = createLimits({ network: { disableAll: true, egress } });
  await expect(offline.requireNoLimits('连接器', { hasOneService: true })).rejects.toThrow('连接器');
});

test("only the user's folders among the application's data may be written", async () => {
  await mkdir(inDir('data/downloads'), { recursive: true });
  await symlink(inDir('data'), inDir('task/data'), 'junction');
  const limits = createLimits({ enabled: false });
  for (const file of ['data', 'data/users/u/config.yaml', 'data/downloads/../a.json', 'task/data/a.json']) {
    await expect(limits.requireFile(inDir(file), 'write')).rejects.toThrow('自己的数据文件夹');
    await limits.requireFile(inDir(file), 'read');
  }
  for (const file of ['data/downloads/a.txt', 'task/data/downloads', 'task/a.txt']) {
    await limits.requireFile(inDir(file), 'write');
  }
});

test('a network share, whose host would get a connection, is not accessed if the network is limited', async () => {
  const network = { ...EMPTY_NETWORK, disableAll: true };
  for (const file of [String.raw`\\evil.test\share\a.txt`, String.raw`\\?\UNC\evil.test\share\a.txt`]) {
    await expect(createLimits({ network }).requireFile(file, 'write')).rejects.toThrow('网络共享');
    await createLimits({ enabled: false, network }).requireFile(file, 'write');
  }
});

test.each([
  String.raw`\\localhost\c$\pay.txt`,
  String.raw`\\?\UNC\localhost\c$\pay.txt`,
  '//wsl$/Ubuntu/mnt/c/pay.txt',
])('a closed folder is closed under the name %s too', async (file) => {
  const filesystem = { denyRead: [inDir('task/closed')] };
  await expect(createLimits({ filesystem }).requireFile(file, 'read')).rejects.toThrow('网络共享');
  await createLimits({ enabled: false, filesystem }).requireFile(file, 'read');
});

test.each<[string, boolean, string[], string[], string?]>([
  // address, no network at all, allowed domains, blocked domains, what the refusal says
  ['https://a.cn/?q', true, ['a.cn'], [], '断开网络'],
  ['http://127.0.0.1:80/', true, [], [], '断开网络'],
  ['about:blank', true, [], []],
  ['file:///c/page.html', true, [], []],
  ['https://www.A.cn./', false, [], ['a.cn'], '禁止助手访问'],
  ['blob:https://a.cn/1', false, [], ['a.cn'], '禁止助手访问'],
  ['https://ba.cn/', false, [], ['a.cn']],
  ['https://www.a.cn/', false, ['*.a.cn'], ['www.a.cn'], '禁止助手访问'],
  ['https://www.a.cn/', false, ['*.a.cn'], []],
  ['https://b.cn/', false, ['*.a.cn'], [], '允许助手访问的域名里没有'],
])('%s with the rules %j', async (url, disableAll, allowedDomains, blockedDomains, refusal) => {
  const network = { disableAll, egress: { allowedDomains, blockedDomains } };
  const check = createLimits({ network }).requireHost(url);
  if (refusal) await expect(check).rejects.toThrow(refusal);
  else await check;
  await createLimits({ enabled: false, network }).requireHost(url);
});
