import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { AGENT_START_LIMIT_MS } from '#shared/agent/runtime';
import { encodeFrame } from '#shared/lib/frame-codec';
import { ScriptedAgent } from '../testing/scripted-agent.ts';
import { RezuveVovizClient } from './client.ts';
import type { E2aResponseFrame } from './frames.ts';
import { StdioTransport } from './transport.ts';

let agent: ScriptedAgent | undefined;
let warnings: string[];
let states: string[];
let frames: E2aResponseFrame[];
let client: RezuveVovizClient;

beforeEach(() => {
  agent = new ScriptedAgent();
  warnings = [];
  states = [];
  frames = [];
  client = new RezuveVovizClient({
    createTransport: (events) =>
      new StdioTransport({ log: { warn: (text) => warnings.push(text) }, getAgent: () => agent?.getAgent() }, events),
    onStreamEvent: (frame) => frames.push(frame),
    onConnect: () => states.push('connected'),
    onDisconnect: () => states.push('disconnected'),
  });
});

afterEach(() => {
  client.disconnect();
  vi.useRealTimers();
});

const methods = () => agent!.requests.map((request) => request.method);

describe('connecting', () => {
  test('concurrent calls share one handshake, and reconnecting to the same agent skips it', async () => {
    await Promise.all([client.connect(), client.connect()]);
    expect(methods()).toEqual(['initialize', 'agent.reload_config']);
    client.disconnect();
    await client.connect();
    expect(methods()).toHaveLength(2);
    expect(agent!.authFrames).toBe(1);
    expect(states).toEqual(['connected', 'disconnected', 'connected']);
  });

  test('a restarted agent gets a new handshake, even before the old stream closes', async () => {
    await client.connect();
    const former = agent!;
    former.child.exitCode = 1;
    agent = new ScriptedAgent();
    await client.connect();
    expect(methods()).toEqual(['initialize', 'agent.reload_config']);
    former.die();
    expect(states).toEqual(['connected', 'disconnected', 'connected']);
    expect(client.isConnected()).toBe(true);
  });

  test('connects to an agent that does not support "initialize"', async () => {
    delete agent!.responses.initialize;
    const connecting = client.connect();
    agent!.fail(await agent!.next('initialize'), 'unknown method');
    await connecting;
    expect(methods()).toEqual(['initialize']);
  });

  test('a missing, an unresponsive and a crashing agent produce different errors', async () => {
    const running = agent!;
    agent = undefined;
    await expect(client.connect()).rejects.toMatchObject({ code: 'CONNECT_FAILED' });

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    agent = running;
    agent.acknowledges = false;
    const silent = expect(client.connect()).rejects.toThrow('连接超时（未收到 connection.ack）');
    await vi.advanceTimersByTimeAsync(AGENT_START_LIMIT_MS);
    await silent;

    const dying = expect(client.connect()).rejects.toThrow('连接断开（未收到 connection.ack）');
    await vi.advanceTimersByTimeAsync(0);
    agent.die();
    await dying;
  });
});

describe('requests', () => {
  test('rejects with the error details from the agent', async () => {
    const response = client.request('history.get', { session_id: ' s1 ' });
    const request = await agent!.next('history.get');
    expect(request).toMatchObject({ protocol_version: '1.0', channel: 'desktop', session_id: 's1', is_stream: false });
    agent!.send(request, {
      is_final: true,
      status: 'failed',
      body: { message: 'x', details: { code: 'MEMORY_NOT_READY', status: -2 } },
    });
    await expect(response).rejects.toMatchObject({
      message: 'x',
      code: 'FRAMEWORK_MEMORY_NOT_READY',
      nativeStatus: -2,
    });
  });

  test.each([
    [{ message: '忙', code: 'BUSY' }, '忙', 'FRAMEWORK_RPC_FAILED'],
    [{ details: { error: '坏' } }, '坏', 'FRAMEWORK_RPC_FAILED'],
    [{ code: 'BUSY' }, 'BUSY', 'FRAMEWORK_RPC_FAILED'],
    [{ code: null }, 'RPC 失败', 'FRAMEWORK_RPC_FAILED'],
  ])('the failure %j has the message "%s"', async (body, message, code) => {
    const response = client.request('skills.list');
    agent!.send(await agent!.next('skills.list'), { status: 'failed', is_final: true, body });
    await expect(response).rejects.toMatchObject({ message, code });
  });

  test('ignores a late response without affecting the next request', async () => {
    await client.connect();
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const late = expect(client.request('command.diff', {}, 5)).rejects.toThrow('RPC 超时: command.diff');
    const request = await agent!.next('command.diff');
    await vi.advanceTimersByTimeAsync(5);
    await late;
    const next = client.request('session.list');
    agent!.fail(request, 'late');
    agent!.finish(await agent!.next('session.list'), { total: 1 });
    expect(await next).toEqual({ total: 1 });
    expect(frames).toEqual([]);
  });

  test('rejects pending requests when the connection ends', async () => {
    const lost = expect(client.request('session.list')).rejects.toThrow('连接断开');
    await agent!.next('session.list');
    agent!.die();
    await lost;
    agent = new ScriptedAgent();
    const closed = expect(client.request('session.list')).rejects.toThrow('连接已关闭');
    await agent.next('session.list');
    client.disconnect();
    await closed;
  });
});

describe('frames', () => {
  const badFrame = Buffer.from([3, 0, 0, 0, 0x7b, 0x22, 0x7b]);

  test('skips a corrupt frame and keeps the frames around it', async () => {
    await client.requestStream('chat.send', {}, { requestId: 'r' });
    const text = (sequence: number) => ({ request_id: 'r', sequence, body: { event_type: 'chat.delta' } });
    agent!.write(text(1), badFrame, text(2), badFrame, text(3));
    await vi.waitFor(() => expect(frames.map((frame) => frame.sequence)).toEqual([1, 2, 3]));
    expect(warnings).toHaveLength(2);
  });

  test.each([
    ['a stray line', Buffer.from('Warning: stray\n')],
    ['a line shorter than a header', Buffer.from('ok\n')],
    ['an empty frame', Buffer.alloc(4)],
    ['an oversized frame', Buffer.concat([Buffer.from([0, 0, 0, 5]), Buffer.from('{"text":"很长"}')])],
  ])('%s loses no frame, wherever the chunks are cut', async (_case, noise) => {
    await client.connect();
    agent!.acknowledges = false;
    const text = (sequence: number) => encodeFrame({ request_id: 'r', sequence, body: {} });
    const bytes = Buffer.concat([text(1), noise, text(2)]);
    for (let cut = 1; cut < bytes.length; cut += 1) {
      agent!.write(bytes.subarray(0, cut));
      agent!.write(bytes.subarray(cut));
      await new Promise((resolve) => setImmediate(resolve));
      await vi.waitFor(() => expect(frames).toHaveLength(2), { interval: 1 });
      expect(frames.splice(0).map((frame) => frame.sequence)).toEqual([1, 2]);
    }
    expect([states, agent!.authFrames]).toEqual([['connected'], 1]);
    expect(warnings).not.toEqual([]);
  });

  test('reads frames that are still buffered after the agent exits', async () => {
    const response = client.request('session.list');
    const request = await agent!.next('session.list');
    agent!.child.exitCode = 0;
    agent!.child.emit('exit');
    agent!.finish(request, { total: 0 });
    expect(await response).toEqual({ total: 0 });
  });

  test('keeps frame boundaries while disconnected', async () => {
    await client.connect();
    client.disconnect();
    const frame = Buffer.from('{"type":"event","event":"x"}');
    const header = Buffer.alloc(4);
    header.writeUInt32LE(frame.length);
    agent!.write(header, frame.subarray(0, 9));
    await client.connect();
    agent!.write(frame.subarray(9));
    const response = client.request('session.list');
    agent!.finish(await agent!.next('session.list'), { total: 2 });
    expect(await response).toEqual({ total: 2 });
    expect(warnings).toEqual([]);
  });
});
