/*
 * Tests `ModelProxySettings` with real files in a temporary directory and with secrets kept in
 * memory. Each call of `open` builds a new instance over the same file and secrets, so a second
 * call stands for a restart, and what it returns must have been stored. Tests also edit the file
 * or the secrets between two calls, to imitate damage, other programs or older data. `file` and
 * `secrets` belong to the user 'first'.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { holdFile } from '#core/base/testing';
import type { AccessZone } from '#shared/account/account';
import { memoryStore } from '../testing/memory-store.ts';
import { ModelGateways } from './gateways.ts';
import { ModelProxySettings } from './settings.ts';

const GATEWAY = 'https://prod.example/v1';
/**
 * The spaces are deliberate, since saving has to trim them. The address is local, so no key is
 * needed.
 */
const LOCAL = { apiBase: ' http://127.0.0.1:8080/v1 ', modelName: ' m ', customHeaders: '' };
const PUBLIC = { apiBase: 'https://api.example/v1', modelName: 'm', customHeaders: '', apiKey: ' sk-1 ' };

let dataDir: string;
let file: string;
/**
 * Read through a closure on each use, so assigning it moves settings that are already open to
 * another zone.
 */
let zone: AccessZone;
let secrets: Map<string, string>;

const userOf = (name: string) => {
  return { uid: name, key: name, root: join(dataDir, name), signal: new AbortController().signal };
};
const open = async () => {
  const settings = new ModelProxySettings({
    dataDir,
    secrets: memoryStore(new Map()),
    // Only the first user's secrets outlast a call. Any other user starts with an empty store each
    // time.
    userSecrets: (root) => memoryStore(root.endsWith('first') ? secrets : new Map()),
    gateways: new ModelGateways(
      { prod: { modelApi: GATEWAY }, green: { modelApi: 'https://green.example/v1' }, blue: { modelApi: GATEWAY } },
      () => zone,
    ),
    log: { info: () => {}, warn: () => {}, error: () => {}, writeAudit: () => {} },
  });
  // Settings belong to a user, so one has to enter before the tests can save anything.
  await settings.enter(userOf('first'));
  return settings;
};

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'model-settings-'));
  file = join(dataDir, 'first', 'model-proxy.json');
  await mkdir(dirname(file));
  zone = 'prod';
  secrets = new Map();
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

// Columns are the address, the changes to `LOCAL` and the expected message. The long address has
// 17 + 291 = 308 characters, and the key is one character over its limit of 1024.
test.each([
  ['http://127.0.0.1/a b', {}, 'API Base 格式不正确'],
  ['ftp://127.0.0.1/', {}, 'API Base 格式不正确'],
  [`http://127.0.0.1/${'a'.repeat(291)}`, {}, 'API Base 格式不正确'],
  ['http://127.0.0.1/', { modelName: ' ' }, '请填写模型名'],
  ['http://127.0.0.1/', { apiKey: 'k'.repeat(1025) }, 'API Key 过长（最多 1024 字符）'],
  ['https://api.example/', { apiKey: '' }, '当前 API Base 是公网服务，必须填写 API Key'],
  ['http://127.0.0.1/', { customHeaders: '{' }, '自定义 Header 不是合法 JSON'],
  ['http://127.0.0.1/', { customHeaders: '[]' }, '自定义 Header 必须是 JSON 对象'],
  [
    'http://127.0.0.1/',
    { customHeaders: '{"AUTHORIZATION":"x"}' },
    '不支持覆盖 AUTHORIZATION（鉴权请用 API Key 字段）',
  ],
  ['http://127.0.0.1/', { customHeaders: '{"X-Team":"a\\nb"}' }, '自定义 Header 含有无效字符: X-Team'],
])('rejects %s with %o and changes nothing', async (apiBase, change, message) => {
  const settings = await open();
  // A valid state is saved first, so the test can show that a refused change alters neither the
  // open instance nor what a restart reads.
  const before = await settings.setModelProxyConfig(PUBLIC);
  await expect(settings.setModelProxyConfig({ ...LOCAL, ...change, apiBase })).rejects.toThrow(message);
  expect(settings.getModelProxyConfig()).toEqual(before);
  expect((await open()).getModelProxyConfig()).toEqual(before);
});

test('keeps the key and headers out of the file, and retains the key until it is cleared or the service changes', async () => {
  const settings = await open();
  // Names are trimmed and compared without regard to case, so `Accept` replaces ` accept `. The
  // number becomes a string, and the header with an empty name is dropped.
  await settings.setModelProxyConfig({ ...PUBLIC, customHeaders: '{" accept ":"a","Accept":"b","X-Key":1,"":2}' });
  const customHeaders = '{"Accept":"b","X-Key":"1"}';
  const saved = { ...PUBLIC, provider: 'OpenAI', customHeaders, apiKey: 'sk-1' };
  expect((await open()).getModelProxyConfig()).toEqual(saved);
  expect(await readFile(file, 'utf8')).not.toMatch(/sk-1|X-Key/);

  // Leaving the key out differs from passing an empty one: the stored key is kept as long as the
  // service stays the same, while an empty string clears it.
  const { apiKey: _, ...withoutKey } = PUBLIC;
  const otherPath = { ...withoutKey, apiBase: `${PUBLIC.apiBase}/other` };
  expect((await settings.setModelProxyConfig(otherPath)).apiKey).toBe('sk-1');
  // Another host is another service, so the stored key isn't carried over and the public address
  // is refused for lack of one.
  const otherService = { ...withoutKey, apiBase: 'https://elsewhere.example/v1' };
  await expect(settings.setModelProxyConfig(otherService)).rejects.toThrow('必须填写 API Key');
  expect((await settings.setModelProxyConfig(LOCAL)).apiKey).toBe('');
  // The key and headers are gone from the store, and only the address that they would belong to
  // remains.
  expect([...secrets]).toEqual([['model-proxy/origin', LOCAL.apiBase.trim()]]);
  await settings.setModelProxyConfig(PUBLIC);
  await expect(settings.setModelProxyConfig({ ...PUBLIC, apiKey: '' })).rejects.toThrow('必须填写 API Key');
});

test('a key is sent only to the service that it was entered for, also if another program changes the address', async () => {
  const headers = '{"X-Key":"1"}';
  await (await open()).setModelProxyConfig({ ...PUBLIC, customHeaders: headers });
  // Writes the file behind the settings' back, as another program would. The secrets still belong
  // to the old address.
  const moveTo = (apiBase: string) => writeFile(file, JSON.stringify({ apiBase, modelName: 'm' }));
  const own = { apiKey: 'sk-1', customHeaders: headers };
  const none = { apiKey: '', customHeaders: '' };
  // An empty address means the account's gateway, so the key is withheld there too. A different
  // path on the same host still counts as the same service.
  for (const [apiBase, expected] of [
    ['https://elsewhere.example/v1', none],
    ['', none],
    ['https://api.example/v2', own],
  ] as const) {
    await moveTo(apiBase);
    expect(await (await open()).readForCall()).toMatchObject(expected);
  }

  // As an earlier version has left them, they belong to the address of the first start.
  secrets.delete('model-proxy/origin');
  // The file still names the `/v2` address of the same host, so this start ties the key and
  // headers to it. After the move below they are withheld again.
  expect((await open()).getModelProxyConfig()).toMatchObject(own);
  await moveTo('https://elsewhere.example/v1');
  expect((await open()).getModelProxyConfig()).toMatchObject(none);
});

test('keeps the old key when the file cannot be written', async () => {
  const settings = await open();
  await settings.setModelProxyConfig(PUBLIC);
  await rm(file);
  // A directory with something in it takes the place of the file, so that writing the file fails.
  await mkdir(join(file, 'in the way'), { recursive: true });
  await expect(settings.setModelProxyConfig({ ...LOCAL, apiKey: 'sk-2' })).rejects.toThrow();
  // The new key must not stay behind when the address that goes with it couldn't be saved.
  // Otherwise the old service would get a key meant for the new one.
  expect(secrets.get('model-proxy/apiKey')).toBe('sk-1');
  expect(settings.getModelProxyConfig().apiBase).toBe(PUBLIC.apiBase);
});

test('ignores an invalid address, and a key that is in the file', async () => {
  await writeFile(file, JSON.stringify({ apiBase: 'nowhere', modelName: 'm', apiKey: 'sk-old' }));
  // The address falls back to the gateway, but the valid model name from the same file is kept.
  expect((await open()).getModelProxyConfig()).toMatchObject({ apiBase: GATEWAY, modelName: 'm', apiKey: '' });
});

test('the service, its key and its headers are used for their owner only', async () => {
  const settings = await open();
  const own = await settings.setModelProxyConfig({ ...PUBLIC, customHeaders: '{"X-Key":"1"}' });
  const ofTheAccount = { apiBase: GATEWAY, modelName: 'Auto-Model', provider: 'OpenAI', customHeaders: '', apiKey: '' };
  // With nobody signed in, calls get the account's defaults and saving is refused. The second user
  // sees the same defaults, and the first finds everything again on return.
  await settings.leave();
  expect(await settings.readForCall()).toEqual(ofTheAccount);
  await expect(settings.setModelProxyConfig(PUBLIC)).rejects.toThrow('用户已退出');
  await settings.enter(userOf('second'));
  expect(await settings.readForCall()).toEqual(ofTheAccount);
  await settings.leave();
  await settings.enter(userOf('first'));
  expect(await settings.readForCall()).toEqual(own);
});

test("a file that can't be read at the start keeps the user's service, and neither their key nor their questions go elsewhere", async () => {
  await (await open()).setModelProxyConfig(PUBLIC);
  const release = holdFile(file);
  const settings = await open();
  // Both calls have to fail while the file is held. Falling back to the gateway would send the
  // user's questions to a service they didn't choose.
  await expect(settings.setModelName('other')).rejects.toThrow('文件暂时无法读取');
  await expect(settings.readForCall()).rejects.toThrow('文件暂时无法读取');

  release();
  // The same instance recovers without a restart, because the file is read again for the call.
  expect(await settings.readForCall()).toMatchObject({ apiBase: PUBLIC.apiBase, apiKey: 'sk-1' });
  // The stored name is already 'm', and the call reports `false`.
  expect(await settings.setModelName('m')).toBe(false);
  expect(settings.getModelProxyConfig()).toMatchObject({ apiBase: PUBLIC.apiBase, modelName: 'm', apiKey: 'sk-1' });
});

test('the address of the operation, as services print it, becomes the base address', async () => {
  const settings = await open();
  // The operation's path is removed and the query stays. The proxy adds the path to the base
  // itself, so it would otherwise appear twice.
  await settings.setModelProxyConfig({ ...PUBLIC, apiBase: 'https://api.example/v1/chat/completions?version=2' });
  expect(settings.getModelProxyConfig().apiBase).toBe('https://api.example/v1?version=2');
});

test.each([LOCAL, PUBLIC])(
  'a damaged file never sends what the user asks to the account instead of %o',
  async (own) => {
    const { apiBase, apiKey, customHeaders } = await (await open()).setModelProxyConfig(own);
    // The file no longer holds the address, so it has to come from elsewhere, such as the origin
    // that is stored with the secrets. The model name isn't expected to survive.
    await writeFile(file, '{"apiBase":');
    const settings = await open();
    expect(await settings.readForCall()).toMatchObject({ apiBase, apiKey, customHeaders });
    // Saving a name has to write a complete file again, address included, which the next start
    // confirms.
    await settings.setModelName('m');
    expect((await open()).getModelProxyConfig()).toMatchObject({ apiBase, apiKey, modelName: 'm' });
  },
);

test("the user's own service is kept while they use the account's", async () => {
  await (await open()).setModelProxyConfig({ ...PUBLIC, customHeaders: '{"X-Key":"1"}' });
  const former = { models: ['m', 'n'], defaultModel: 'n' };
  const account = { apiBase: GATEWAY, modelName: 'auto', customHeaders: '', apiKey: '' };
  await (await open()).setModelProxyConfig({ ...account, former });
  // The account's service is already in use here, so its own model list must not overwrite the one
  // kept for the user's service.
  await (await open()).setModelProxyConfig({ ...account, former: { models: ['auto'], defaultModel: 'auto' } });
  const settings = await open();
  expect(await settings.readForCall()).toMatchObject({ apiBase: GATEWAY, apiKey: '', customHeaders: '' });
  const { apiBase, customHeaders, ...kept } = settings.getKeptService()!;
  expect(kept).toEqual({ ...former, apiKey: 'sk-1' });
  // No key is passed. The kept one returns together with its address, and afterwards nothing is
  // left in the kept place.
  const again = await settings.setModelProxyConfig({ apiBase, customHeaders, modelName: 'n' });
  expect(again).toMatchObject({ apiBase: PUBLIC.apiBase, apiKey: 'sk-1', customHeaders: '{"X-Key":"1"}' });
  expect(settings.getKeptService()).toBeUndefined();
  // This time the switch to the account asks for the user's own service to be forgotten, and that
  // has to last beyond a restart.
  await settings.setModelProxyConfig({ ...account, forgetsOwn: true });
  expect((await open()).getKeptService()).toBeUndefined();
});

test('defaults to the gateway of the current zone', async () => {
  const settings = await open();
  expect(settings.getModelProxyConfig()).toMatchObject({ apiBase: GATEWAY, modelName: 'Auto-Model', apiKey: '' });
  await settings.setModelProxyConfig({ ...LOCAL, apiBase: GATEWAY });
  // The gateway is stored as an empty address and not by its URL. That is why the change of zone
  // below takes effect without saving again.
  expect([JSON.parse(await readFile(file, 'utf8')).apiBase, secrets.size]).toEqual(['', 0]);
  zone = 'green';
  expect(settings.getModelProxyConfig().apiBase).toBe('https://green.example/v1');
});

test("a key for the account's service stays with it after a start without the file", async () => {
  await (await open()).setModelProxyConfig({ ...PUBLIC, apiBase: GATEWAY });
  await rm(file);
  // This start finds no file and must not untie the key from the gateway. The file written next
  // names another service, which may not get the key.
  await open();
  await writeFile(file, JSON.stringify({ apiBase: 'https://elsewhere.example/v1', modelName: 'm' }));
  expect(await (await open()).readForCall()).toMatchObject({ apiKey: '' });
});

test("the account's service never counts as the user's own one, also under an address that an earlier version stored", async () => {
  // The gateway's address stands in the file in full here, where saving would leave it empty. It
  // still has to be recognised as the account's service.
  await writeFile(file, JSON.stringify({ apiBase: GATEWAY, modelName: 'm' }));
  const settings = await open();
  await settings.setModelProxyConfig({ ...LOCAL, apiBase: GATEWAY });
  expect(settings.getKeptService()).toBeUndefined();
});
