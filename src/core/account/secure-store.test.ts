import { cp, mkdtemp, readFile, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { type Platform, createPlatform } from '#shell';
import { SecureStore } from './secure-store.ts';

let dataDir: string;
let system: Platform;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'secure-store-'));
  system = createPlatform({ dataDir });
});
afterEach(() => rm(dataDir, { recursive: true, force: true }));

/** In-memory stand-in for the registry tool. */
function registryTool() {
  const values = new Map<string, string>();
  const calls: string[][] = [];
  const run: NonNullable<Platform['registry']> = async (args) => {
    calls.push(args);
    const [command, key, , name] = args as [string, string, string, string];
    const address = `${key}|${name}`.toLowerCase();
    const isInKey = (at: string) => at.startsWith(`${key}|`.toLowerCase());
    const done = { code: 0, stdout: '操作成功完成。\r\n', stderr: '' };
    if (command === 'add') values.set(address, args[args.indexOf('/d') + 1]!);
    else if (command === 'delete' && args.includes('/v')) values.delete(address);
    else if (command === 'delete') for (const at of [...values.keys()].filter(isInKey)) values.delete(at);
    if (command !== 'query') return done;
    const value = values.get(address);
    if (value === undefined) return { code: 1, stdout: '', stderr: '错误: 系统找不到指定的注册表项或值。' };
    return { ...done, stdout: `\r\n${key}\r\n    ${name}    REG_SZ    ${value}\r\n\r\n` };
  };
  return { run, calls };
}

describe.each(['files', 'registry'])('secrets in %s', (backend) => {
  let store: SecureStore;
  let tool: ReturnType<typeof registryTool>;
  const openStore = (given: Partial<Platform> = {}) =>
    new SecureStore({ ...system, ...given, registry: backend === 'registry' ? tool.run : undefined }, dataDir);
  beforeEach(() => {
    tool = registryTool();
    store = openStore();
  });

  test('are returned unchanged until they are removed', async () => {
    const long = '密'.repeat(5000);
    await store.set('one', '账号 A', long);
    await store.set('one', 'a', '');
    await store.set('one', 'A', 'capital');
    await store.set('other', 'a', 'stays');
    expect(await store.get('one', '账号 A')).toBe(long);
    expect(await store.get('one', 'a')).toBe('');
    expect(await store.get('one', 'A')).toBe('capital');
    await store.remove('one', 'a');
    await store.remove('one', 'never stored');
    expect(await store.get('one', 'a')).toBeNull();
    await store.removeService('one');
    expect(await store.get('one', 'A')).toBeNull();
    expect(await store.get('other', 'a')).toBe('stays');
  });

  test('read as missing when decryption fails, and are never stored unencrypted', async () => {
    await store.set('service', 'a', 'secret');
    const locked = () => Promise.reject(new Error('locked'));
    const closed = openStore({ protect: locked, unprotect: locked });
    expect(await closed.get('service', 'a')).toBeNull();
    tool.calls.length = 0;
    await expect(closed.set('service', 'b', 'secret')).rejects.toThrow('当前环境不支持安全存储');
    expect(tool.calls).toEqual([]);
  });
});

test('a secret file is encrypted, readable only by its owner and invalid under another key', async () => {
  const store = new SecureStore(system, dataDir);
  await store.set('one', 'x', 'the secret');
  const folder = join(dataDir, 'secure-store');
  const [file] = await readdir(join(folder, 'one'));
  const path = join(folder, 'one', file!);
  expect(await readFile(path, 'utf8')).toMatch(/^[A-Za-z0-9+/]+=*$/);
  if (process.platform === 'linux') expect((await stat(path)).mode & 0o777).toBe(0o600);
  await cp(join(folder, 'one'), join(folder, 'two'), { recursive: true });
  expect(await store.get('two', 'x')).toBeNull();
});

test('stores one registry value per account and reports errors from the registry tool', async () => {
  const { run, calls } = registryTool();
  const store = new SecureStore({ ...system, registry: run }, dataDir);
  await store.set('auth', 'me', 'secret');
  const key = 'HKCU\\Software\\ZarnDesktopDebug\\auth';
  expect(calls).toEqual([['add', key, '/v', '6d65', '/t', 'REG_SZ', '/d', expect.any(String), '/f']]);

  const refusing = async () => ({ code: 5, stdout: '', stderr: '拒绝访问。\r\n' });
  const closed = new SecureStore({ ...system, registry: refusing }, dataDir);
  await expect(closed.set('auth', 'me', 'secret')).rejects.toThrow('注册表写入失败: 拒绝访问。');
  await expect(closed.read('auth', 'me')).rejects.toThrow('拒绝访问。');
  expect(await closed.get('auth', 'me')).toBeNull();
});
