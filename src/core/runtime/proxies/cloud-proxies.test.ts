import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { type IncomingMessage, type ServerResponse, createServer, request as requestHttp } from 'node:http';
import { Agent as HttpsAgent } from 'node:https';
import { type AddressInfo, createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { type NetworkRoutes, ToolError, directRoutes, listen } from '#core/base';
import type { RoundCostPush } from '#shared/account/billing';
import { createPlatform } from '#shell';
import { extractProxiedRoundCost } from './billing-proxy.ts';
import { CloudProxies } from './cloud-proxies.ts';

interface Received {
  request: string;
  credential: unknown;
  uid: unknown;
  authorization: unknown;
  body: string;
}

let dir: string;
let cloud: ReturnType<typeof createServer>;
let sockets: WebSocketServer;
let received: Received[];
let respond: (request: IncomingMessage, response: ServerResponse) => void;
let credentials: string[];
let costs: RoundCostPush[];
let lines: string[];
let routes: NetworkRoutes;
let isNetworkOff: boolean;
let pluginChannel: string;
let proxies: CloudProxies;
let env: Record<string, string>;

const pipeOf = (name: string) => createPlatform({ dataDir: dir }).pipePath(name);

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'cloud-'));
  [received, credentials, costs, lines] = [[], ['ticket-1', 'ticket-2'], [], []];
  respond = (_request, response) => void response.end('{"consumedPoints":3}');
  const logLine = (line: string) => void lines.push(line);
  const take = ({ method, url, headers }: IncomingMessage, body = '') => {
    const { businesscredential: credential, 'x-uid': uid, authorization } = headers;
    received.push({ request: `${method} ${url}`, credential, uid, authorization, body });
    return credential !== 'ticket-1';
  };
  cloud = createServer(async (request, response) => {
    if (take(request, await text(request))) respond(request, response);
    else response.writeHead(401).end('expired');
  });
  sockets = new WebSocketServer({ noServer: true });
  cloud.on('upgrade', (request, socket, head) => {
    if (!take(request)) return void socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
    sockets.handleUpgrade(request, socket, head, (client) => {
      client.send('welcome');
      client.on('message', (data, isBinary) => client.send(data, { binary: isBinary }));
      client.on('close', (code, reason) => logLine(`closed ${code} ${reason.toString()}`));
    });
  });
  await once(cloud.listen(0, '127.0.0.1'), 'listening');
  const host = `127.0.0.1:${(cloud.address() as AddressInfo).port}`;
  routes = { ...directRoutes };
  isNetworkOff = false;
  pluginChannel = `ws://${host}/mcp/run`;
  proxies = new CloudProxies({
    services: () => ({
      skillApi: `http://${host}/skill`,
      fileUpload: `http://${host}/upload/`,
      billing: { taskStatus: `http://${host}/report` },
      pluginChannel,
    }),
    tokens: { skillApiToken: 'skt', uploadToken: 'upk', billingToken: 'blt', pluginWsToken: 'pws' },
    pipes: { upload: pipeOf('upload'), billing: pipeOf('billing') },
    account: {
      ensure: async () => credentials[0] ?? null,
      invalidate: async () => void credentials.shift(),
      getUid: () => 'u1',
      getDeviceId: async () => 'd1',
    },
    routes,
    behaviorHandler: async (event) => {
      if (!(event as { eventId?: string }).eventId) throw new Error('Invalid behavior event');
      return { decision: 'deny', reason: 'too dangerous' };
    },
    onRoundCost: (cost) => costs.push(cost),
    async requireHost() {
      if (isNetworkOff) throw new ToolError(403, 'REFUSED_BY_SANDBOX', '断开网络');
    },
    log: { info: logLine, warn: logLine, error: logLine, writeAudit: () => {} },
  });
  await proxies.start();
  env = proxies.agentEnvironment();
});

afterEach(async () => {
  proxies.dispose();
  cloud.close();
  cloud.closeAllConnections();
  await rm(dir, { recursive: true });
});

interface Call {
  token: string;
  path?: string;
  headers?: Record<string, string>;
  body?: string | AsyncIterable<string>;
}

async function call(server: 'skill' | 'upload' | 'billing', { token, path = '/x', headers, body = '' }: Call) {
  const place = server === 'skill' ? { port: new URL(env.ZARN_SKILL_API_BASE!).port } : { socketPath: pipeOf(server) };
  const options = { ...place, path, method: 'POST', headers: { ...headers, authorization: `Bearer ${token}` } };
  const request = requestHttp(options);
  Readable.from(body).pipe(request);
  const [response] = (await once(request, 'response')) as [IncomingMessage];
  return { status: response.statusCode, body: await text(response) };
}

test('rejects requests without the right token and paths outside the service base', async () => {
  for (const [server, token] of [
    ['skill', 'upk'],
    ['upload', 'blt'],
    ['billing', ''],
  ] as const) {
    expect((await call(server, { token })).status).toBe(401);
  }
  expect((await call('skill', { token: 'skt', path: '/%2e%2e/account' })).status).toBe(404);
  expect((await call('upload', { token: 'upk', path: '/../account' })).status).toBe(404);
  expect(received).toEqual([]);
});

test('sends nothing for the tools while the user has switched their network off', async () => {
  isNetworkOff = true;
  expect(await call('skill', { token: 'skt' })).toEqual({ status: 403, body: expect.stringContaining('断开网络') });
  const socket = new WebSocket(env.AGENT_RUNTIME_MCP_RUN!, { headers: { authorization: 'Bearer pws' } });
  const [, response] = (await once(socket, 'unexpected-response')) as [unknown, IncomingMessage];
  expect([response.statusCode, await text(response)]).toEqual([403, '断开网络']);
  expect(received).toEqual([]);
  expect((await call('skill', { token: 'skt', path: '/behavior/events', body: '{"eventId":"1"}' })).status).toBe(200);
});

test('adds the credential and renews it once when the service rejects it', async () => {
  const headers = { businessCredential: 'forged', 'x-uid': 'other', cookie: 'a=b' };
  const reply = await call('skill', { token: 'skt', path: '/weather?city=1', headers, body: 'question' });
  expect(reply).toEqual({ status: 200, body: '{"consumedPoints":3}' });
  const sent = { request: 'POST /skill/weather?city=1', uid: 'u1', authorization: undefined, body: 'question' };
  expect(received).toEqual(['ticket-1', 'ticket-2'].map((credential) => ({ ...sent, credential })));

  credentials = ['ticket-1', 'ticket-1'];
  expect(await call('skill', { token: 'skt' })).toEqual({ status: 401, body: 'expired' });
  credentials = [];
  expect((await call('skill', { token: 'skt' })).status).toBe(401);
  expect(received).toHaveLength(3);
});

test('returns redirects to the caller instead of following them with the credential', async () => {
  credentials = ['ticket-2'];
  respond = (_request, response) => void response.writeHead(302, { location: 'http://foreign.test' }).end();
  expect((await call('billing', { token: 'blt' })).status).toBe(302);
  expect(received).toHaveLength(1);
});

test('streams uploads chunk by chunk', async () => {
  credentials = ['ticket-2'];
  let resume = () => {};
  cloud.removeAllListeners('request').on('request', (request: IncomingMessage, response: ServerResponse) => {
    request.once('data', () => resume());
    request.pipe(response);
  });
  // The second half is sent only after the service has received the first.
  async function* halves() {
    const arrived = new Promise<void>((resolve) => {
      resume = resolve;
    });
    yield 'first, ';
    await arrived;
    yield 'second';
  }
  const reply = await call('upload', { token: 'upk', body: halves() });
  expect(reply).toEqual({ status: 200, body: 'first, second' });
});

test("reviews the agent's actions in the core", async () => {
  const postEvent = (body: string) => call('skill', { token: 'skt', path: '/behavior/events', body });
  expect(await postEvent('{"eventId":"e1"}')).toEqual({
    status: 200,
    body: '{"decision":"deny","reason":"too dangerous"}',
  });
  expect(await postEvent('{}')).toMatchObject({ status: 400, body: expect.stringContaining('Invalid behavior event') });
  expect(received).toEqual([]);
});

test('emits the cost of a finished round', async () => {
  const headers = { localSession: ' c1 ', localRun: 'i1' };
  const body = '{"conversationStatus":"FINISH"}';
  expect((await call('billing', { token: 'blt', headers, body })).body).toBe('{"consumedPoints":3}');
  expect(received.at(-1)).toMatchObject({ request: 'POST /report', body });
  expect(costs).toEqual([{ conversationId: 'c1', interactionId: 'i1', consumedPoints: 3, at: expect.any(Number) }]);
});

const FINISHED = '{"conversationStatus":"FINISH"}';
test.each([
  [FINISHED, '{"consumedPoints":0}', { localsession: 'c', localrun: 'i' }, 0],
  [FINISHED, '{"consumedPoints":-1}', { localsession: 'c', localrun: 'i' }, undefined],
  [FINISHED, '{"consumedPoints":"5"}', { localsession: 'c', localrun: 'i' }, undefined],
  [FINISHED, 'null', { localsession: 'c', localrun: 'i' }, undefined],
  [FINISHED, '{"consumedPoints":5}', { localsession: 'c', localrun: ' ' }, undefined],
  ['{"conversationStatus":"RUNNING"}', '{"consumedPoints":5}', { localsession: 'c', localrun: 'i' }, undefined],
  ['no JSON', '{"consumedPoints":5}', { localsession: 'c', localrun: 'i' }, undefined],
])('report %s with response %s and headers %j costs %s', (report, reply, headers, points) => {
  expect(extractProxiedRoundCost(report, reply, headers, 1)?.consumedPoints).toBe(points);
});

function connect(path: string, authorization: string): WebSocket {
  return new WebSocket(env.AGENT_RUNTIME_MCP_RUN!.replace('/mcp/run', path), { headers: { authorization } });
}

test('relays plug-in traffic and transparently renews a rejected credential', async () => {
  const plugin = connect('/a/mcp/runner?x=1', 'Bearer pws');
  const messages: string[] = [];
  plugin.on('message', (data: Buffer, isBinary) => messages.push(`${isBinary ? 'binary ' : ''}${data.toString()}`));
  await once(plugin, 'open');
  plugin.send('text');
  plugin.send(Buffer.from('bytes'));
  plugin.ping('are you there');
  const [pong] = (await once(plugin, 'pong')) as [Buffer];
  expect([pong.toString(), messages]).toEqual(['are you there', ['welcome', 'text', 'binary bytes']]);
  expect(received.map(({ credential }) => credential)).toEqual(['ticket-1', 'ticket-2']);

  plugin.close(4001, 'done');
  await once(plugin, 'close');
  await expect.poll(() => lines).toContain('closed 4001 done');
  expect(lines.join('\n')).not.toContain('ticket-');
});

test('a failed direct connection to the plug-in channel is retried through the system proxy', async () => {
  credentials = ['ticket-2'];
  // The server speaks no TLS, so only the "proxy", which connects without it, gets through.
  pluginChannel = pluginChannel.replace('ws:', 'wss:');
  const proxy = new HttpsAgent();
  proxy.createConnection = () => createConnection((cloud.address() as AddressInfo).port, '127.0.0.1');
  routes.resolveFallbackAgent = async () => proxy;
  const plugin = connect('/mcp/run', 'Bearer pws');
  const [message] = (await once(plugin, 'message')) as [Buffer];
  expect(message.toString()).toBe('welcome');
  plugin.terminate();
});

test.each([
  ['/mcp/run', 'bearer pws', 401, 'plugin ws proxy auth failed (invalid plugin token)'],
  ['/mcp', 'Bearer  pws', 401, 'plugin ws proxy auth failed (invalid plugin token)'],
  ['/mcp', 'Bearer pws', 404, 'plugin ws proxy only serves /mcp/run'],
  ['/mcp/run', 'Bearer pws', 401, 'Unexpected server response: 401'],
])('a plug-in at %s with "%s" is rejected with %i %s', async (path, authorization, status, message) => {
  credentials = ['ticket-1', 'ticket-1', 'ticket-2'];
  const plugin = connect(path, authorization);
  const [, response] = (await once(plugin, 'unexpected-response')) as [unknown, IncomingMessage];
  expect([response.statusCode, await text(response)]).toEqual([status, message]);
});

test('responds with 502 when the cloud is unreachable', async () => {
  cloud.close();
  cloud.closeAllConnections();
  credentials = ['ticket-2'];
  const reply = await call('skill', { token: 'skt' });
  expect(reply).toMatchObject({ status: 502, body: expect.stringContaining('upstream connect failed: ') });
  const plugin = connect('/mcp/run', 'Bearer pws');
  const [, response] = (await once(plugin, 'unexpected-response')) as [unknown, IncomingMessage];
  expect(response.statusCode).toBe(502);
});

test.runIf(process.platform === 'linux')('replaces a stale socket file left by a killed core', async () => {
  const path = join(dir, 'left.sock');
  const script = `require('net').createServer().listen('${path}', () => process.kill(process.pid, 'SIGKILL'))`;
  expect(() => execFileSync(process.execPath, ['-e', script])).toThrow();
  const server = createServer();
  await listen(server, path);
  server.close();
});
