import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { holdFile } from '#core/base/testing';
import type { SecretStore } from '../contract.ts';
import { memoryStore } from '../testing/memory-store.ts';
import { ChannelSettings } from './channel-settings.ts';
import { createChannelHandlers } from './handlers.ts';
import { KeepAwake } from './keep-awake.ts';

const DEFAULT_UPLOAD = 'https://files.test/upload';

let dataDir: string;
let file: string;
let stored: Map<string, string>;
let store: SecretStore;
let channel: ChannelSettings;

/** Signs the user in after a restart of the application. */
async function open(uid = '42'): Promise<ChannelSettings> {
  const log = { info() {}, warn() {}, error() {}, writeAudit() {} };
  const settings = new ChannelSettings({
    dataDir,
    secrets: memoryStore(new Map()),
    userSecrets: (root) => (root.endsWith('42') ? store : memoryStore(new Map())),
    defaultAddresses: [DEFAULT_UPLOAD],
    log,
  });
  await enter(settings, uid);
  return settings;
}
const enter = (settings: ChannelSettings, uid: string) =>
  settings.enter({ uid, key: uid, root: join(dataDir, uid), signal: new AbortController().signal });
const readStored = async () => JSON.parse(await readFile(file, 'utf8')) as object;

beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'channel-'));
  file = join(dataDir, '42', 'cloud-relay.json');
  await mkdir(dirname(file));
  stored = new Map();
  store = memoryStore(stored);
  channel = await open();
});

afterEach(() => rm(dataDir, { recursive: true, force: true }));

test('sign-in enables the channel unless the user has disabled it', async () => {
  expect(channel.getPelvoChannel()).toEqual({ enabled: true, uid: '42' });
  await channel.setPelvoChannel({ enabled: false, uid: '42' });
  expect(await readStored()).toEqual({ enabled: false, channelDisabledByUser: true });
  channel = await open();
  expect(channel.getPelvoChannel()).toEqual({ enabled: false, uid: '42' });
  await channel.setPelvoChannel({ enabled: true, uid: '42' });
  expect(await readStored()).toEqual({ enabled: true });
});

test("the next user has settings of their own, and none of the former user's apply without a user", async () => {
  await channel.setAllowMobileConnect(false);
  await channel.setKeepAwake(true);
  await channel.setPelvoChannel({ enabled: true, uid: '42', apiKey: 'key-1', fileUploadUrl: 'https://own.test' });
  const onChange = vi.fn();
  channel.onChange(onChange);
  await channel.leave();
  expect(onChange).toHaveBeenCalled();
  expect([channel.getPelvoChannel(), channel.getKeepAwake()]).toEqual([{ enabled: false }, false]);

  await enter(channel, '43');
  expect(channel.getPelvoChannel()).toEqual({ enabled: true, uid: '43' });
  expect(channel.getAllowMobileConnect()).toBe(true);
  await channel.leave();
  await enter(channel, '42');
  expect(channel.getPelvoChannel()).toMatchObject({ uid: '42', apiKey: 'key-1', fileUploadUrl: 'https://own.test' });
  expect([channel.getAllowMobileConnect(), channel.getKeepAwake()]).toEqual([false, true]);
});

test('after its file was damaged, the phone has no access until the user allows it', async () => {
  await channel.setAllowMobileConnect(false);
  await writeFile(file, `${await readFile(file, 'utf8')},`);
  channel = await open();
  expect(channel.getAllowMobileConnect()).toBe(false);
  await channel.setAllowMobileConnect(true);
  expect((await open()).getAllowMobileConnect()).toBe(true);
});

test("a file that can't be read at the start keeps the user's choices", async () => {
  await channel.setAllowMobileConnect(false);
  await channel.setPelvoChannel({ enabled: false, uid: '42' });
  const release = holdFile(file);
  channel = await open();
  await expect(channel.setDeviceName('书房')).rejects.toThrow('暂时无法读取');
  expect(channel.getPelvoChannel()).toEqual({ enabled: false, uid: '42' });

  release();
  await channel.setDeviceName('书房');
  expect(await readStored()).toEqual({
    enabled: false,
    channelDisabledByUser: true,
    allowMobileConnect: false,
    deviceName: '书房',
  });
});

test('keeps credentials out of the file', async () => {
  await channel.setPelvoChannel({ enabled: true, uid: '42', apiKey: 'key-1', fileUploadUrl: DEFAULT_UPLOAD });
  expect(await readStored()).toEqual({ enabled: true });
  expect((await open()).getPelvoChannel()).toEqual({ enabled: true, uid: '42', apiKey: 'key-1' });

  store.set = async () => {
    throw new Error('locked');
  };
  await expect(channel.setPelvoChannel({ enabled: false, uid: '44' })).rejects.toThrow('locked');
  expect(channel.getPelvoChannel()).toMatchObject({ enabled: true, uid: '42' });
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
  const before = [await readStored(), [...stored]];
  await expect(channel.setPelvoChannel({ enabled: true, uid: '42', ...fields })).rejects.toThrow(message);
  expect([await readStored(), [...stored]]).toEqual(before);
});

test('concurrent changes are all applied and persisted', async () => {
  await Promise.all([
    channel.setDeviceName(` ${'名'.repeat(60)}`),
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
  await writeFile(file, '{"enabled": "yes", "keepAwake": 1, "deviceName": 5, "uid": "x"}');
  const repaired = await open();
  expect([repaired.getPelvoChannel(), repaired.getKeepAwake()]).toEqual([{ enabled: true, uid: '42' }, false]);
});

test('the computer is kept awake once while the setting is on, and again after a failure', async () => {
  const requests: AbortSignal[] = [];
  const warn = vi.fn();
  const preventSleep = async (signal: AbortSignal) => {
    requests.push(signal);
    if (requests.length === 2) throw new Error('refused');
  };
  const awake = new KeepAwake({ platform: { preventSleep }, log: { warn } });
  awake.set(true);
  awake.set(true);
  expect(requests.map(({ aborted }) => aborted)).toEqual([false]);
  awake.set(false);
  expect(requests.map(({ aborted }) => aborted)).toEqual([true]);

  awake.set(true);
  await expect.poll(() => warn).toHaveBeenCalledWith(expect.stringContaining('保持唤醒已失效'));
  awake.set(true);
  expect(requests).toHaveLength(3);
});

test('the computer is not said to be kept awake if the system refuses', async () => {
  let isAllowed = false;
  const preventSleep = async () => {
    if (!isAllowed) throw new Error('refused');
  };
  const awake = new KeepAwake({ platform: { preventSleep }, log: { warn() {} } });
  channel.onChange(() => awake.set(channel.getKeepAwake()));
  const { getKeepAwake, setKeepAwake } = createChannelHandlers(channel, awake);
  await expect(setKeepAwake(true)).rejects.toThrow('refused');
  expect([getKeepAwake(), channel.getKeepAwake()]).toEqual([false, false]);
  isAllowed = true;
  await setKeepAwake(true);
  expect(getKeepAwake()).toBe(true);
});

test('the cloud chat address is checked, stored trimmed and removed when empty', async () => {
  await channel.setCloudChatConfig({ url: ' wss://chat.test/a ' });
  await expect(channel.setCloudChatConfig({ url: 'file:///a' })).rejects.toThrow('云端对话 URL 格式不正确');
  expect((await open()).getCloudChatConfig()).toEqual({ url: 'wss://chat.test/a' });
  await channel.setCloudChatConfig({});
  expect((await open()).getCloudChatConfig()).toEqual({});
});
