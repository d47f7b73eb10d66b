import { createHmac, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { Agent } from 'node:https';
import { type AddressInfo, createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type ServerOptions, WebSocket, WebSocketServer } from 'ws';
import type { Log } from '#core/base';
import { holdFile } from '#core/base/testing';
import { delay } from '#shared/lib/async';
import type { Fields } from '#shared/lib/fields';
import { encodeFrame } from '#shared/lib/frame-codec';
import type { MobileMirrorSignal } from '../frames/signals.ts';
import {
  agentEvent,
  artifactFrame,
  cardPart,
  dataPart,
  requestFrame,
  responseFrame,
  textPart,
  TOPIC,
} from '../testing/frames.ts';
import { AwaitedTurns } from './awaited-turns.ts';
import { CloudWsRelay, type CloudWsRelayDeps } from './relay.ts';

const AUTH = { ak: 'ak', sk: 'sk', agentId: 'agent' };
const CONFIG = { uid: 'u1', allowMobileConnect: true };

function proof(ts = String(Date.now())) {
  return { agentId: AUTH.agentId, ak: AUTH.ak, ts, sign: createHmac('sha256', AUTH.sk).update(ts).digest('base64') };
}

function collect(socket: WebSocket, frames: Fields[] = []): Fields[] {
  socket.on('message', (data: Buffer) => frames.push(JSON.parse(data.toString())));
  return frames;
}

async function setUp(overrides: Partial<CloudWsRelayDeps> = {}, serverOptions: ServerOptions = {}) {
  const dir = await mkdtemp(join(tmpdir(), 'relay-'));
  const cloud = new WebSocketServer({ host: '127.0.0.1', port: 0, ...serverOptions });
  await once(cloud, 'listening');
  const uplinks: Fields[] = [];
  cloud.on('connection', (socket) => collect(socket, uplinks));
  const lines: string[] = [];
  const write = (line: string) => void lines.push(line);
  const signals: MobileMirrorSignal[] = [];
  const pipePath = process.platform === 'win32' ? `\\\\.\\pipe\\${randomUUID()}` : join(dir, 'relay');
  const relay = new CloudWsRelay({
    log: { info: write, warn: write } as Log,
    localAuth: AUTH,
    pipePath,
    awaitedTurns: {
      listUnfinished: () => [],
      listUndelivered: () => [],
      keepUndelivered() {},
      noteStart() {},
      noteEnd() {},
    },
    mobileStore: { recordQuery() {}, recordResponse() {}, endTurn() {} },
    credentialProvider: async () => 'credential',
    deviceInfoProvider: async () => ({ hostname: 'host', deviceName: '书房', sandboxSystem: 'os', deviceId: 'pc' }),
    agentProvider: async () => undefined,
    fallbackAgentProvider: async () => undefined,
    onHandshakeRejected() {},
    defaultWsUrlProvider: () => `ws://127.0.0.1:${(cloud.address() as AddressInfo).port}`,
    workspaceListProvider: async () => [{ name: '项目', path: '/p' }],
    mobileDefaultWorkspaceProvider: async () => '/default',
    cronQueryResponder: async () => ({ status: true, ans: { jobs: [] } }),
    prepareTurn: async () => {},
    onSyncTopicUpdate() {},
    onMobileDesktopMirror: (signal) => void signals.push(signal),
    onBrokenOff() {},
    onConnected() {},
    onDisconnected() {},
    onChannelMissing() {},
    ...overrides,
  });
  onTestFinished(async () => {
    relay.stop();
    cloud.close();
    await rm(dir, { recursive: true, force: true });
  });
  const sent = (msgType: string) => uplinks.filter((frame) => frame.msgType === msgType);
  return {
    relay,
    cloud,
    uplinks,
    lines,
    signals,
    pipePath,
    sent,
    async start(config = CONFIG) {
      await relay.start(config);
      await expect.poll(() => sent('init')).not.toEqual([]);
    },
    push(frame: object | string) {
      for (const socket of cloud.clients) socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame));
    },
    async connect(headers: object = {}, { agentId, ak, ts, sign } = proof()) {
      const credentials = { 'x-agent-id': agentId, 'x-ak': ak, 'x-ts': ts, 'x-sign': sign };
      const socket = new WebSocket((await relay.listen())!, { headers: { ...credentials, ...headers } });
      const [frames, closed] = [collect(socket), once(socket, 'close')];
      await once(socket, 'open');
      return { socket, frames, closed };
    },
  };
}

test('overlapping starts open one connection, whose frames describe this computer', async () => {
  const { relay, cloud, sent, start } = await setUp();
  await Promise.all([start(), start()]);
  await start();
  relay.setDeviceName('');
  const expected = {
    uid: 'u1',
    sandboxType: 'sandbox_pc',
    hostname: 'host',
    devuSpaces: [{ name: '项目', path: '/p' }],
  };
  await expect.poll(() => sent('heartbeat')).toMatchObject([expected]);
  expect([sent('init').length, cloud.clients.size]).toEqual([1, 1]);
});

test('frames name only the newest of the folders that tasks got by themselves', async () => {
  const folders = Array.from({ length: 500 }, (_, index) => ({ name: '默认', path: `/t${index}`, kind: 'default' }));
  const workspaceListProvider = async () => [...folders, { name: '项目', path: '/p' }];
  const { start, sent, lines } = await setUp({ workspaceListProvider });
  await start();
  const named = sent('init')[0]!.devuSpaces as { path: string }[];
  expect([named.length, named[0]!.path, named.at(-1)!.path]).toEqual([21, '/t0', '/p']);
  // A long answer has thousands of frames.
  expect(lines.join('\n')).not.toContain('/t0');
});

test('a turn that a killed run left open ends on the phone at the next start', async () => {
  const noteEnd = vi.fn();
  const listUnfinished = () => [{ sessionId: '1700000000000', taskId: 'left' }];
  const { start, sent } = await setUp({
    awaitedTurns: { listUnfinished, listUndelivered: () => [], keepUndelivered() {}, noteStart() {}, noteEnd },
  });
  await start();
  await expect.poll(() => sent('agent_response')).toMatchObject([{ sessionId: '1700000000000', taskId: 'left' }]);
  expect(String(sent('agent_response')[0]!.msgDetail)).toContain('这次任务没有完成');
  expect(noteEnd).toHaveBeenCalledWith('left');
});

test('a turn that a killed run left open also ends if the record of it can be read only later', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'relay-store-'));
  const path = join(dir, 'phone-turns.json');
  await writeFile(path, JSON.stringify({ pending: { [`${TOPIC}::left`]: '' } }));
  const release = holdFile(path);
  const onRecovered = vi.fn(() => relay.endTurnsOfEarlierRun());
  const awaitedTurns = await AwaitedTurns.open(dir, console, onRecovered);
  onTestFinished(async () => {
    await awaitedTurns.close();
    await rm(dir, { recursive: true });
  });
  const { relay, start, connect, push, sent } = await setUp({ awaitedTurns });
  await start();
  await connect();
  release();
  // The next change reads the file again.
  push(requestFrame('running', [textPart('写周报')]));
  await expect.poll(() => onRecovered.mock.calls).toHaveLength(1);
  await expect.poll(() => sent('agent_response')).toMatchObject([{ sessionId: TOPIC, taskId: 'left' }]);
  await expect.poll(() => awaitedTurns.listUnfinished()).toEqual([{ sessionId: TOPIC, taskId: 'running' }]);
});

test('the next run ends a turn whose end the cloud has missed, or that had no answer yet', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'relay-store-'));
  const stores: AwaitedTurns[] = [];
  const open = async () => stores[stores.push(await AwaitedTurns.open(dir, console)) - 1]!;
  onTestFinished(async () => {
    await Promise.all(stores.map((store) => store.close()));
    await rm(dir, { recursive: true });
  });
  const first = await setUp({ awaitedTurns: await open() });
  await first.start();
  const { socket, frames } = await first.connect();
  first.push(requestFrame('asked', [textPart('写周报')]));
  await expect.poll(() => frames).not.toEqual([]);
  first.cloud.close();
  for (const client of first.cloud.clients) client.terminate();
  await expect.poll(() => first.lines.join()).toContain('云端 WS 关闭');
  socket.send(JSON.stringify(artifactFrame('ended', [textPart('写好了')], { final: true, lastChunk: true })));
  await expect.poll(() => stores[0]!.listUndelivered()).toHaveLength(1);
  await stores[0]!.close();

  const next = await setUp({ awaitedTurns: await open() });
  await next.start();
  await expect.poll(() => next.sent('agent_response')).toHaveLength(2);
  const detailOf = (taskId: string) =>
    String(next.sent('agent_response').find((each) => each.taskId === taskId)?.msgDetail);
  expect(detailOf('ended')).toContain('写好了');
  expect(detailOf('asked')).toContain('没有完成');
  await expect.poll(() => stores[1]!.listUndelivered()).toEqual([]);
});

test.each([
  ['a status frame', 't', { kind: 'status-update', status: { state: 'canceled' } }],
  ['a frame under the id of an answered card', 't_hitl_1', { kind: 'artifact-update', final: true, artifact: {} }],
])('a turn that %s has ended is not ended again at the next start', async (_, taskId, result) => {
  const dir = await mkdtemp(join(tmpdir(), 'relay-store-'));
  const awaitedTurns = await AwaitedTurns.open(dir, console);
  onTestFinished(async () => {
    await awaitedTurns.close();
    await rm(dir, { recursive: true });
  });
  const { start, connect, push, sent } = await setUp({ awaitedTurns });
  await start();
  const { socket } = await connect();
  push(requestFrame('t', [textPart('写周报')]));
  await expect.poll(() => awaitedTurns.listUnfinished()).toHaveLength(1);
  socket.send(JSON.stringify(responseFrame(taskId, result)));
  await expect.poll(() => sent('agent_response')).toHaveLength(1);
  expect(awaitedTurns.listUnfinished()).toEqual([]);
});

test("a phone turn's card shows hidden characters, and no long secret, on the phone", async () => {
  const { start, connect, sent, signals } = await setUp();
  await start();
  const { socket } = await connect();
  const question = { question_id: 'q', question: '执行？', options: [{ label: '本次\u200B允许' }] };
  const command = 'TOKEN=abcdefghijklmnop1234 ls \u202Efdp.exe';
  const asked = { ...question, tool_args: { command }, preview: command };
  socket.send(JSON.stringify(artifactFrame('t', [cardPart({ questions: [asked] })])));
  await expect.poll(() => sent('agent_response')).toHaveLength(1);
  const preview = 'TOKEN=*** ls [U+202E]fdp.exe';
  const shown = { ...question, tool_args: { command: preview }, preview };
  expect(JSON.parse(String(sent('agent_response')[0]!.msgDetail))).toMatchObject({
    result: { artifact: { parts: [cardPart({ questions: [shown] })] } },
  });
  // The desktop's card has the exact arguments.
  expect(signals).toMatchObject([{ questions: [{ tool_args: { command } }] }]);
});

test('a refused credential is reported, and the next attempt follows', async () => {
  const onHandshakeRejected = vi.fn();
  const verifyClient = () => onHandshakeRejected.mock.calls.length > 0;
  await (await setUp({ onHandshakeRejected }, { verifyClient })).start();
  expect(onHandshakeRejected).toHaveBeenCalledOnce();
});

test('the direct route and the system proxy take turns', async () => {
  const routes: string[] = [];
  const { relay } = await setUp({
    defaultWsUrlProvider: () => 'wss://127.0.0.1:1',
    agentProvider: async () => void routes.push('direct'),
    fallbackAgentProvider: async () => (routes.push('proxy'), new Agent()),
  });
  await relay.start(CONFIG);
  await expect.poll(() => routes).toEqual(['direct', 'proxy', 'direct']);
});

test('the credential is not sent to another host in clear', async () => {
  const { relay, lines } = await setUp();
  await relay.start({ ...CONFIG, wsUrl: 'ws://example.invalid/link' });
  expect(lines).toContain('[cloud-relay] 云端连接失败: 拒绝通过未加密的连接发送凭据');
});

test('a connection that answers no ping is replaced', async () => {
  const onConnected = vi.fn<CloudWsRelayDeps['onConnected']>();
  const { start, sent } = await setUp({ heartbeatMs: 20, onConnected }, { autoPong: false });
  await start();
  await expect.poll(() => sent('init').length).toBeGreaterThan(1);
  expect(onConnected.mock.calls.slice(0, 2)).toEqual([[true], [false]]);
});

test.each([
  { autoPong: true, connections: 1 },
  // Like a connection that was lost during a sleep, which still looks open.
  { autoPong: false, connections: 2 },
])('a check keeps a connection only if it works: %o', async ({ autoPong, connections }) => {
  const onDisconnected = vi.fn<() => void>();
  const { relay, start, sent } = await setUp({ onDisconnected }, { autoPong });
  await start();
  onDisconnected.mockClear();
  await relay.checkConnection();
  expect(onDisconnected).toHaveBeenCalledTimes(connections - 1);
  await expect.poll(() => sent('init')).toHaveLength(connections);
});

test('a connection that was lost during a sleep is replaced before its heartbeat fails', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { start, sent } = await setUp({ heartbeatMs: 3600_000 }, { autoPong: false });
  await start();
  vi.setSystemTime(Date.now() + 3600_000);
  vi.advanceTimersByTime(30_000);
  await expect.poll(() => sent('init')).toHaveLength(2);
});

test('a check makes the next attempt to connect at once', async () => {
  const credentialProvider = vi.fn(async () => 'credential');
  const { relay, lines } = await setUp({ credentialProvider, defaultWsUrlProvider: () => 'ws://127.0.0.1:1' });
  await relay.start(CONFIG);
  await expect.poll(() => lines.join()).toContain('云端 WS 关闭');
  // Each attempt begins with the credential.
  const attempts = credentialProvider.mock.calls.length;
  await relay.checkConnection();
  expect(credentialProvider).toHaveBeenCalledTimes(attempts + 1);
});

test('a check replaces an attempt to connect that hangs', async () => {
  const handshakes: ((isAccepted: boolean) => void)[] = [];
  const verifyClient: ServerOptions['verifyClient'] = (_info, accept) => {
    if (handshakes.push(accept) > 1) accept(true);
  };
  const { relay, sent } = await setUp({}, { verifyClient });
  await relay.start(CONFIG);
  await expect.poll(() => handshakes).toHaveLength(1);
  await relay.checkConnection();
  await expect.poll(() => sent('init')).toHaveLength(1);
});

test('a prompt gets its folder, runs once, and is not overtaken by its stop', async () => {
  // Slow enough for the stop to arrive meanwhile.
  const mobileDefaultWorkspaceProvider = () => delay(50).then(() => '/default');
  const { start, connect, push, signals, lines } = await setUp({ mobileDefaultWorkspaceProvider });
  await start();
  const { frames } = await connect();
  const file = { kind: 'file', uri: 'https://files/a.txt?signature=secret' };
  const prompt = requestFrame('t', [textPart('你好'), file, dataPart({ variables: { clientVariables: {} } })]);
  for (const frame of [prompt, prompt, '['.repeat(200_000) + ']'.repeat(200_000)]) push(frame);
  push({ method: 'tasks/cancel', id: 't' });
  await expect.poll(() => frames.map(({ method }) => method)).toEqual(['message/stream', 'tasks/cancel']);
  expect(JSON.stringify(frames[0])).toContain('"workspace":"/default"');
  expect(signals).toMatchObject([{ kind: 'user', workspacePath: '/default' }, { kind: 'assistant-stopping' }]);
  expect(lines.join()).not.toContain('secret');
});

test('a stop waits for none of the prompts before it, and still follows them', async () => {
  // Like a drive that does not respond.
  const prepareTurn: CloudWsRelayDeps['prepareTurn'] = ({ kind }, signal) =>
    kind === 'user' ? delay(60_000, signal).catch(() => undefined) : Promise.resolve();
  const { start, connect, push } = await setUp({ prepareTurn });
  await start();
  const { frames } = await connect();
  for (const id of ['a', 'b']) push(requestFrame(id, [textPart('你好')]));
  push({ method: 'tasks/cancel', id: 'a' });
  push(requestFrame('c', [textPart('你好')]));
  await expect.poll(() => frames.map(({ id }) => id)).toEqual(['a', 'b', 'a']);
});

test('the channel may answer under the session of a prompt that also names its topic', async () => {
  const { start, connect, push, signals } = await setUp();
  await start();
  const { socket, frames } = await connect();
  push(requestFrame('t', [textPart('你好')], { conversationId: '9170000000001' }));
  await expect.poll(() => frames).toHaveLength(1);
  socket.send(JSON.stringify(artifactFrame('t', [textPart('好')])));
  await expect.poll(() => signals).toHaveLength(2);
  expect(signals.map(({ convId }) => convId)).toEqual(['9170000000001', '9170000000001']);
});

test('an answer that the agent must not get closes no card', async () => {
  const { start, connect, push, signals, lines } = await setUp({
    prepareTurn: () => Promise.reject(new Error('locked')),
  });
  await start();
  const { frames } = await connect();
  const answer = agentEvent('InvokeRsp', { answers: [{ question_id: 'q#0', selected_options: ['本次允许'] }] });
  push(requestFrame('t_hitl_1', [dataPart({ events: [answer] })]));
  await expect.poll(() => lines.join()).toContain('下行消息已拒绝');
  expect([signals, frames]).toEqual([[], []]);
});

test('with phone access off, only stop requests and read-only queries get through', async () => {
  const cronQueryResponder = vi.fn(async () => ({ status: true, ans: {} }));
  const { start, connect, push, sent, signals } = await setUp({ cronQueryResponder });
  await start({ ...CONFIG, allowMobileConnect: false });
  const { frames } = await connect();
  const events = ['remove', 'runs'].map((action) => agentEvent('CronQuery', { action }));
  push(requestFrame('t', [textPart('你好')]));
  push(requestFrame('a', [dataPart({ events: [agentEvent('InvokeRsp', { user_cancel: true })] })]));
  push(requestFrame('q', [dataPart({ events })]));
  push({ method: 'tasks/cancel', id: 'old' });
  await expect.poll(() => frames).toMatchObject([{ method: 'tasks/cancel' }]);
  await expect.poll(() => sent('agent_response').map(({ taskId }) => taskId)).toEqual(['t', 'q']);
  expect(sent('agent_response')[0]!.msgDetail).toContain('未允许移动端连接');
  expect(cronQueryResponder).not.toHaveBeenCalledWith({ action: 'remove' });
  expect(cronQueryResponder).toHaveBeenCalledWith({ action: 'runs' });
  expect(signals).toEqual([]);
});

test.each([
  ['while phone access is off', { allowMobileConnect: false }, '未允许移动端连接'],
  ['but the agent must not get it', {}, '未能应用这个话题的权限模式'],
])("a card's turn ends on both devices if the phone answers it %s", async (_, config, notice) => {
  const prepareTurn: CloudWsRelayDeps['prepareTurn'] = async ({ kind }) => {
    if (kind === 'hitl-resolved') throw new Error('locked');
  };
  const { relay, start, connect, push, sent, signals } = await setUp({ prepareTurn });
  await start();
  const { frames } = await connect();
  push(requestFrame('t', [textPart('写文件')]));
  await expect.poll(() => frames).toHaveLength(1);
  await relay.start({ ...CONFIG, ...config });
  const answer = agentEvent('InvokeRsp', { answers: [{ question_id: 'q#0', selected_options: ['本次允许'] }] });
  push(requestFrame('t_hitl_1', [dataPart({ events: [answer] })]));
  await expect.poll(() => frames[1]).toMatchObject({ method: 'tasks/cancel', params: { id: 't', sessionId: TOPIC } });
  await expect.poll(() => sent('agent_response')).toMatchObject([{ sessionId: TOPIC, taskId: 't' }]);
  expect(sent('agent_response')[0]!.msgDetail).toContain(notice);
  expect(signals.slice(1)).toMatchObject([
    { kind: 'assistant-done', taskId: 't', error: expect.stringContaining(notice) },
  ]);
});

test('a prompt that is being prepared when the relay stops still ends on the phone', async () => {
  let allot = (_path: string) => {};
  const mobileDefaultWorkspaceProvider = vi.fn(() => new Promise<string>((resolve) => (allot = resolve)));
  const { relay, start, push, sent } = await setUp({ mobileDefaultWorkspaceProvider });
  await start();
  push(requestFrame('t', [textPart('你好'), dataPart({ variables: { clientVariables: {} } })]));
  await expect.poll(() => mobileDefaultWorkspaceProvider.mock.calls).toHaveLength(1);
  relay.stop();
  allot('/default');
  await relay.start(CONFIG);
  await expect.poll(() => sent('agent_response')).toMatchObject([{ taskId: 't' }]);
});

test('a changed route replaces the connection, but never starts one', async () => {
  const credentialProvider = vi.fn(async () => 'credential');
  const { relay, start, cloud, sent } = await setUp({ credentialProvider });
  relay.reconnect();
  expect(credentialProvider).not.toHaveBeenCalled();
  await start();
  const [first] = cloud.clients;
  relay.reconnect();
  await expect.poll(() => sent('init')).toHaveLength(2);
  expect([...cloud.clients]).not.toContain(first);
});

test('a turn ends on both devices when the channel is missing or goes away', async () => {
  const onChannelMissing = vi.fn();
  const { start, connect, push, sent, signals } = await setUp({ onChannelMissing });
  const ended = () => sent('agent_response').map(({ taskId }) => taskId);
  await start();
  for (const id of ['a', 'b']) push(requestFrame(id, [textPart('你好')]));
  await expect.poll(ended).toEqual(['a', 'b']);
  expect(onChannelMissing).toHaveBeenCalledOnce();

  const { socket, frames } = await connect();
  for (const id of ['finished', 'cut']) push(requestFrame(id, [textPart('你好')]));
  await expect.poll(() => frames).toHaveLength(2);
  socket.send(JSON.stringify(artifactFrame('finished', [], { final: true })));
  socket.close();
  await expect.poll(ended).toEqual(['a', 'b', 'finished', 'cut']);
  expect(signals.filter(({ kind }) => kind === 'assistant-done').map(({ taskId }) => taskId)).toEqual(ended());
});

test('the end of a turn is sent once the connection is back', async () => {
  const { start, connect, cloud, sent, lines } = await setUp();
  await start();
  const { socket } = await connect();
  for (const client of cloud.clients) client.terminate();
  await expect.poll(() => lines.join()).toContain('云端 WS 关闭');
  socket.send(JSON.stringify(artifactFrame('t', [textPart('完整的回答')], { final: true })));
  await expect.poll(() => sent('agent_response')).toMatchObject([{ taskId: 't' }]);
});

test('only an end that was lost in a cut is sent again', async () => {
  const { start, connect, cloud, sent } = await setUp({}, { autoPong: false });
  await start();
  const { socket } = await connect();
  const [first] = cloud.clients;
  const finish = (taskId: string) => socket.send(JSON.stringify(artifactFrame(taskId, [], { final: true })));
  finish('read');
  const [payload] = await once(first!, 'ping');
  first!.pong(payload);
  finish('lost');
  await once(first!, 'ping');
  first!.close();
  await expect.poll(() => sent('agent_response').map(({ taskId }) => taskId)).toEqual(['read', 'lost', 'lost']);
});

test.each([
  ['an old time', () => proof(String(Date.now() - 301_000))],
  ['a wrong key', () => ({ ...proof(), ak: 'other' })],
  ['the signature of another time', () => ({ ...proof(), sign: proof('1').sign })],
])('a client with %s is refused', async (_, fields) => {
  const { connect, pipePath } = await setUp();
  expect((await (await connect({}, fields())).closed)[0]).toBe(4001);
  const pipe = createConnection(pipePath);
  pipe.write(encodeFrame({ type: 'auth', ...fields() }));
  await once(pipe, 'close');
});

test('a newer channel replaces the older one, and plug-ins keep their own traffic', async () => {
  const { start, connect, push, pipePath, uplinks } = await setUp();
  await start();
  const plugin = await connect({ 'x-relay-role': 'Plugin' });
  const older = await connect();
  const frames = [{ type: 'auth', ...proof() }, { msgType: 'heartbeat' }, artifactFrame('t', [textPart('好')])];
  createConnection(pipePath)
    .on('error', () => undefined)
    .write(Buffer.concat(frames.map(encodeFrame)));
  expect((await older.closed)[0]).toBe(4000);
  await expect.poll(() => uplinks.slice(1)).toMatchObject([{ taskId: 't', deviceId: 'pc' }]);

  plugin.socket.send('{"bundleName":"b"}');
  push({ event: 'PluginResult' });
  await expect.poll(() => uplinks[2]).toEqual({ bundleName: 'b' });
  await expect.poll(() => plugin.frames).toEqual([{ event: 'PluginResult' }]);
});
