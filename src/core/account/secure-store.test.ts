/*
 * Runs SecureStore over both of its backends, files and registry, with the encryption that
 * createPlatform provides. Each test gets a new temporary data directory and platform, and the
 * directory is deleted afterwards. An in-memory map stands in for the registry, so the first suite
 * runs the same cases once per backend. The last two tests look beneath the store, at the file on
 * disk and at the names of the registry values.
 */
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

function memoryRegistry() {
  const values = new Map<string, string>();
  // Windows ignores the case of names.
  const place = (key: string, name: string) => `${key}|${name}`.toLowerCase();
  const registry = {
    listNames: () => [],
    readText: (key: string, name: string) => values.get(place(key, name)),
    writeText: (key: string, name: string, text: string) => void values.set(place(key, name), text),
    remove(key: string, name?: string) {
      // Without a name the whole key goes: place('K', '') gives 'k|', and the bar keeps a key 'K2'
      // from matching. With a name only the exact entry goes.
      const removed = (at: string) => (name === undefined ? at.startsWith(place(key, '')) : at === place(key, name));
      for (const at of [...values.keys()].filter(removed)) values.delete(at);
    },
  };
  return { registry, values };
}

describe.each(['files', 'registry'])('secrets in %s', (backend) => {
  let store: SecureStore;
  let memory: ReturnType<typeof memoryRegistry>;
  // The registry is spread last, so `given` can replace the encryption but not the backend under
  // test. An undefined registry makes SecureStore use files.
  const openStore = (given: Partial<Platform> = {}) =>
    new SecureStore({ ...system, ...given, registry: backend === 'registry' ? memory.registry : undefined }, dataDir);
  beforeEach(() => {
    memory = memoryRegistry();
    store = openStore();
  });

  test('are returned unchanged until they are removed', async () => {
    const long = '密'.repeat(5000);
    await store.set('one', '账号 A', long);
    // An empty secret must come back as '' and not as null. This works because the encrypted
    // envelope around it is never empty.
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
    // Stands for an operating system whose encryption is unavailable, both for sealing and for
    // opening.
    const locked = () => Promise.reject(new Error('locked'));
    const closed = openStore({ protect: locked, unprotect: locked });
    expect(await closed.get('service', 'a')).toBeNull();
    // SecureStore encrypts before it calls the backend, so a failed set must leave these entries
    // as they were.
    const before = [...memory.values];
    await expect(closed.set('service', 'b', 'secret')).rejects.toThrow('当前环境不支持安全存储');
    expect([...memory.values]).toEqual(before);
  });
});

test('a secret file is encrypted, readable only by its owner and invalid under another key', async () => {
  const store = new SecureStore(system, dataDir);
  await store.set('one', 'x', 'the secret');
  const folder = join(dataDir, 'secure-store');
  const [file] = await readdir(join(folder, 'one'));
  const path = join(folder, 'one', file!);
  expect(await readFile(path, 'utf8')).toMatch(/^[A-Za-z0-9+/]+=*$/);
  // The mask drops the file type bits: 0o100600 & 0o777 is 0o600.
  if (process.platform === 'linux') expect((await stat(path)).mode & 0o777).toBe(0o600);
  // The copy can still be decrypted, but its envelope names service 'one', so reading it as 'two'
  // gives null.
  await cp(join(folder, 'one'), join(folder, 'two'), { recursive: true });
  expect(await store.get('two', 'x')).toBeNull();
});

test('stores one registry value per account, and reports a registry that fails', async () => {
  const { registry, values } = memoryRegistry();
  const store = new SecureStore({ ...system, registry }, dataDir);
  await store.set('auth', 'me', 'secret');
  expect([...values.keys()]).toEqual(['hkcu\\software\\zarndesktopdebug\\auth|6d65']);

  const refuse = () => {
    throw new Error('错误 5');
  };
  const refusing = { listNames: refuse, readText: refuse, writeText: refuse, remove: refuse };
  const closed = new SecureStore({ ...system, registry: refusing }, dataDir);
  await expect(closed.set('auth', 'me', 'secret')).rejects.toThrow('错误 5');
  await expect(closed.read('auth', 'me')).rejects.toThrow('错误 5');
  // `get` turns the error that `read` has just thrown into null, and `remove` below must resolve
  // despite it.
  expect(await closed.get('auth', 'me')).toBeNull();
  await closed.remove('auth', 'me');
});
