import { mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { holdFile } from '#core/base/testing';
import { createPlatform } from '#shell';
import type { SecretStore } from '../contract.ts';
import { ChannelSettings } from './channel-settings.ts';
import { KeepAwake } from './keep-awake.ts';

const DEFAULT_UPLOAD = 'https://files.test/upload';

let dataDir: string;
let stored: Map<string, string>;
let store: SecretStore;
let channel: ChannelSettings;

async function open(): Promise<ChannelSettings> {
  const log = { info() {}, warn() {}, error() {}, writeAudit() {} };
  const settings = new ChannelSettings({ dataDir, store, defaultAddresses: [DEFAULT_UPLOAD], log });
  await settings.load();
  return settings;
}
const readStored = async () => JSON.parse(await readFile(join(dataDir, 'cloud-relay.json'), 'utf8')) as object;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'channel-'));
  stored = new Map();
  store = {
    get: async (service, account) => stored.get(`${service}/${account}`) ?? null,
    set: async (service, account, secret) => void stored.set(`${service}/${account}`, secret),
    remove: async (service, account) => void stored.delete(`${service}/${account}`),
  };
  channel = await open();
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

test('sign-in enables the channel unless the user has disabled it', async () => {
  expect(channel.getPelvoChannel()).toEqual({ enabled: false });
  await channel.signIn(' 42 ');
  expect((await open()).getPelvoChannel()).toEqual({ enabled: true, uid: '42' });

  await channel.setPelvoChannel({ enabled: false, uid: '42' });
  expect(await readStored()).toEqual({ enabled: false, channelDisabledByUser: true });
  channel = await open();
  await channel.signIn('43');
  expect(channel.getPelvoChannel()).toEqual({ enabled: false, uid: '43' });
  await channel.setPelvoChannel({ enabled: true, uid: '43' });
  expect(await readStored()).toEqual({ enabled: true });
});

test("a file that can't be read at the start keeps the user's choices", async () => {
  await channel.setAllowMobileConnect(false);
  await channel.setPelvoChannel({ enabled: false, uid: '42' });
  const release = holdFile(join(dataDir, 'cloud-relay.json'));
  channel = await open();
  await channel.signIn('42');
  await expect(channel.setDeviceName('书房')).rejects.toThrow('暂时无法读取');
  expect(channel.getPelvoChannel()).toEqual({ enabled: false, uid: '42' });

  release();
  await channel.signIn('42');
  await channel.setDeviceName('书房');
  expect(await readStored()).toEqual({
    enabled: false,
    channelDisabledByUser: true,
    allowMobileConnect: false,
    deviceName: '书房',
  });
});

test('keeps credentials out of the file, and sign-out clears only the uid', async () => {
  await channel.setPelvoChannel({ enabled: true, uid: '42', apiKey: 'key-1', fileUploadUrl: DEFAULT_UPLOAD });
  expect(await readStored()).toEqual({ enabled: true });
  await channel.clearLoginUid();
  expect((await open()).getPelvoChannel()).toEqual({ enabled: true, apiKey: 'key-1' });
  await channel.signIn('43');
  expect((await open()).getPelvoChannel()).toMatchObject({ uid: '43', apiKey: 'key-1' });

  store.set = async () => {
    throw new Error('locked');
  };
  await expect(channel.setPelvoChannel({ enabled: false, uid: '44' })).rejects.toThrow('locked');
  expect(channel.getPelvoChannel()).toMatchObject({ enabled: true, uid: '43' });
});

test.each([
  [{ wsUrl: 'ws://a b' }, 'wsUrl 格式不正确'],
  [{ wsUrl: 'ftp://relay.test' }, 'wsUrl 格式不正确'],
  [{ wsUrl: `wss://${'a'.repeat(301)}` }, 'wsUrl 格式不正确'],
  [{ uid: ' ' }, '启用渠道需要填写 uid'],
  [{ uid: 'u'.repeat(201) }, 'uid 过长'],
  [{ fileUploadUrl: 'ws://files.test' }, '文件上传地址格式不正确'],
  [{ apiKey: 'k'.repeat(513), fileUploadUrl: 'http://files.test' }, 'apiKey 过长'],
  [{ apiKey: 'k' }, '填写 apiKey 时需同时填写文件上传地址'],
])('rejects %j', async (fields, message) => {
  await expect(channel.setPelvoChannel({ enabled: true, uid: '42', ...fields })).rejects.toThrow(message);
  expect([await readdir(dataDir), stored.size]).toEqual([[], 0]);
});

test('migrates credentials from a legacy file to the secure store, unless the store already has some', async () => {
  const older = { enabled: true, uid: '42', apiKey: 'key-1', localAuth: { ak: 'a', sk: 'secret-1', agentId: 'b' } };
  for (const uid of ['42', '43']) {
    await writeFile(join(dataDir, 'cloud-relay.json'), JSON.stringify({ ...older, uid }));
    expect((await open()).getPelvoChannel()).toEqual({ enabled: true, uid: '42', apiKey: 'key-1' });
    expect(await readStored()).toEqual({ enabled: true });
  }
});

test('concurrent changes are all applied and persisted', async () => {
  await Promise.all([
    channel.setDeviceName(` ${'名'.repeat(60)}`),
    channel.signIn('42'),
    channel.setKeepAwake(true),
    channel.setAllowMobileConnect(true),
    channel.setCloudChatConfig({ url: 'wss://chat.test/a' }),
  ]);
  const later = await open();
  expect(later.getDeviceName()).toBe('名'.repeat(50));
  expect([later.getKeepAwake(), later.getAllowMobileConnect()]).toEqual([true, true]);
  expect(later.getCloudChatConfig()).toEqual({ url: 'wss://chat.test/a' });
  expect(later.getPelvoChannel()).toEqual({ enabled: true, uid: '42' });

  await later.setDeviceName('  ');
  await later.setCloudChatConfig({ url: '' });
  expect(await readStored()).toEqual({ enabled: true, allowMobileConnect: true, keepAwake: true });
  await writeFile(join(dataDir, 'cloud-relay.json'), '{"enabled": "yes", "keepAwake": 1, "deviceName": 5, "uid": "x"}');
  expect((await open()).getPelvoChannel()).toEqual({ enabled: false, uid: '42' });
});

test('a single process keeps the computer awake while the setting is on', async () => {
  const platform = createPlatform();
  const file = join(dataDir, 'pids');
  const awake = new KeepAwake({
    platform: {
      sleepBlocker: [
        process.execPath,
        '-e',
        `fs.appendFileSync(process.argv[1], process.pid + '\\n'); process.stdin.resume()`,
        file,
      ],
    },
    log: { warn() {} },
  });
  awake.set(true);
  awake.set(true);
  const pids = await vi.waitFor(async () => {
    const text = await readFile(file, 'utf8');
    expect(text).toMatch(/\n$/);
    return text.trim().split('\n').map(Number);
  }, 10_000);
  expect(pids.map(platform.isAlive)).toEqual([true]);
  awake.set(false);
  await vi.waitFor(() => expect(platform.isAlive(pids[0]!)).toBe(false), 10_000);
});

// Node reports the first failure as an event and throws the second.
test.each([
  ['is missing', 'no-such-program'],
  ['has an impossible path', join(import.meta.filename, 'program')],
])('a sleep blocker that %s is only reported', async (_state, program) => {
  const warn = vi.fn();
  new KeepAwake({ platform: { sleepBlocker: [program] }, log: { warn } }).set(true);
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith(expect.stringContaining('保持唤醒已失效')));
});

test('the cloud chat address is checked, stored trimmed and removed when empty', async () => {
  await channel.setCloudChatConfig({ url: ' wss://chat.test/a ' });
  await expect(channel.setCloudChatConfig({ url: 'file:///a' })).rejects.toThrow('云端对话 URL 格式不正确');
  expect((await open()).getCloudChatConfig()).toEqual({ url: 'wss://chat.test/a' });
  await channel.setCloudChatConfig({});
  expect((await open()).getCloudChatConfig()).toEqual({});
});
