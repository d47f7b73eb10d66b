import { expect, test } from 'vitest';
import { parse } from 'yaml';
import { patchOstrumMemoryConfig } from './memory-section.ts';
import { type PelvoRuntimeConfig, upsertPelvoRuntime } from './phone-section.ts';

const SERVER = {
  name: 'tamsel-memory',
  args: [],
  env: expect.objectContaining({ OSTM_SERVICE_TOKEN: '${OSTM_SERVICE_TOKEN}', PYTHONUTF8: '1' }) as object,
};
const NEW_SERVER = { ...SERVER, command: '${OSTM_MCP_EXE}' };
const MINE = { name: 'mine', command: 'x' };

test.each([
  ['an empty file', '', [NEW_SERVER]],
  ['no servers', 'mcp:\n  timeout: 5\nlast: 1\n', [NEW_SERVER]],
  ['an empty list', 'mcp:\n  timeout: 5\n  servers: []  # none\nlast: 1\n', [NEW_SERVER]],
  ['a flow-style list', 'mcp:\n  servers: [{name: mine, command: x}]\nlast: 1\n', [NEW_SERVER, MINE]],
  ['a list', 'mcp: # tools\n  servers:\n    - name: mine\n      command: x\nlast: 1\n', [NEW_SERVER, MINE]],
  [
    'a list at the same indentation as its key',
    '"mcp":\n  servers:\n  - name: mine\n    command: x\nlast: 1\n',
    [NEW_SERVER, MINE],
  ],
  ['wide indentation', 'mcp:\n    servers:\n        - name: mine\n          command: x\n', [NEW_SERVER, MINE]],
  [
    'an entry of an earlier version',
    "mcp:\n  servers:\n    - name: 'tamsel-memory' # old\n      command: own\n\n    - name: mine\n      command: x\n",
    [{ ...SERVER, command: 'own' }, MINE],
  ],
  [
    'an entry without its environment',
    'mcp:\r\n  servers:\r\n    - name: tamsel-memory\r\n      args: []\r\n    - name: mine\r\n      command: x\r\n',
    [SERVER, MINE],
  ],
])('registers the memory server alongside existing servers: %s', (_name, text, servers) => {
  const patched = patchOstrumMemoryConfig(text);
  const { mcp, auto_memory_enabled: ownMemory, ...rest } = parse(patched);
  expect(mcp.servers).toEqual(servers);
  expect(ownMemory).toBe(false);
  const { mcp: before, ...others } = (parse(text) ?? {}) as { mcp?: object };
  expect(rest).toEqual(others);
  expect(mcp).toEqual({ ...before, servers });
  expect(patchOstrumMemoryConfig(patched)).toBe(patched);
});

test("disables the agent's built-in memory in place, never before the document start marker", () => {
  expect(patchOstrumMemoryConfig('a: 1\nauto_memory_enabled: true  \nb: 2\n')).toContain(
    'a: 1\nauto_memory_enabled: false\nb: 2\n',
  );
  expect(parse(patchOstrumMemoryConfig('---\na: 1\n'))).toMatchObject({ a: 1, auto_memory_enabled: false });
});

const channel: PelvoRuntimeConfig = {
  enabled: true,
  uid: 'secret-uid',
  relayUrl: 'ws://127.0.0.1:9000/relay?a=#1',
  fileUploadUrl: 'pipe://upload',
};
const WRITTEN = {
  enabled: true,
  mode: 'pelvo_channel',
  send_file_allowed: true,
  enable_streaming: true,
  ak: '${PELVO_CHANNEL_AK}',
  sk: '${PELVO_CHANNEL_SK}',
  agent_id: '${PELVO_CHANNEL_AGENT_ID}',
  uid: '${PELVO_CHANNEL_UID}',
  api_key: '${PELVO_CHANNEL_API_KEY}',
  ws_url1: channel.relayUrl,
  file_upload_url: channel.fileUploadUrl,
};

test.each([
  ['an empty file', '', {}],
  ['no channels', 'first: 1\n', {}],
  ['other channels', 'channels:\n  web:\n    pelvo: no\nlast: 1\n', {}],
  [
    'credentials in plain text',
    'channels: # all\n  pelvo:\n    # mine\n    ak: plain-1\n    extra: [1]\n    sk: >\n      plain-2\n      plain-3\n    enabled: false\n    "ak": plain-4\n  web:\n    on: true\nlast: 1\n',
    { extra: [1] },
  ],
  ['a flow-style channel', 'channels:\n  pelvo: {ak: plain-1, sk: plain-2}\n  web: {on: true}\n', {}],
  ['Windows line endings', 'channels:\r\n  pelvo:\r\n    ak: plain-1\r\n    extra: 1\r\nlast: 1\r\n', { extra: 1 }],
])('writes the phone channel without its credentials: %s', (_name, text, extra) => {
  const patched = upsertPelvoRuntime(text, channel);
  expect(patched).not.toMatch(/plain-|secret-/);
  const { channels, ...rest } = parse(patched);
  expect(channels.pelvo).toEqual({ ...WRITTEN, ...extra });
  const { channels: before, ...others } = (parse(text, { uniqueKeys: false }) ?? {}) as { channels?: object };
  expect(rest).toEqual(others);
  expect({ ...channels, pelvo: 0 }).toEqual({ ...before, pelvo: 0 });
  expect(upsertPelvoRuntime(patched, channel)).toBe(patched);

  const off = parse(upsertPelvoRuntime(patched, { ...channel, relayUrl: undefined })).channels.pelvo;
  expect(off).toEqual({ ...WRITTEN, ...extra, enabled: false, ws_url1: null });
});

test('throws when the channel section cannot be edited to remove its credentials', () => {
  expect(() => upsertPelvoRuntime('channels: {pelvo: {ak: plain}}\n', channel)).toThrow('拒绝使用明文配置启动');
});
