/*
 * Runs a real `ModelProxy` against a local HTTP server that plays the model service, and checks
 * what passes between agent, proxy and service. The server records each request in `received` and
 * then runs the next handler from `replies`, so a test must queue one handler for each upstream
 * call it expects. The proxy gets the shared `config` object itself, so a test changes the service
 * by mutating it before a call. Setup goes service, config, proxy, because the port of the first
 * goes into the other two.
 */
import { once } from 'node:events';
import { type IncomingHttpHeaders, type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer, text } from 'node:stream/consumers';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { directRoutes } from '#core/base';
import { ModelGateways } from './gateways.ts';
import { ModelProxy } from './model-proxy.ts';
import type { ModelProxyConfig } from './settings.ts';

type Reply = (response: ServerResponse, request: IncomingMessage) => void | Promise<void>;

interface Received {
  path: string;
  model: string;
  headers: IncomingHttpHeaders;
}

/**
 * Consumed from the front, one handler per request. A request that finds the queue empty makes the
 * server's handler throw, so an unexpected retry doesn't pass unnoticed.
 */
let replies: Reply[];
let received: Received[];
let config: ModelProxyConfig;
/**
 * The head is the current account credential. `invalidate` drops it, so the next one takes its
 * place, and an empty list means that there is none.
 */
let credentials: string[];
let isSignInRefused: boolean;
let lines: string[];
let service: ReturnType<typeof createServer>;
let serviceBase: string;
let proxy: ModelProxy;

/**
 * Every log level and the raw file lines end up in this one array. Raw lines are prefixed with
 * their file name, which is how a test can find them.
 */
const logLine = (line: string) => void lines.push(line);

/**
 * `gateway` decides which address counts as the account's own service. All three zones share it,
 * so the zone plays no part here. A gateway that differs from `config.apiBase` turns the
 * configured service into a custom one.
 */
async function startProxy(gateway: string) {
  const zones = { prod: { modelApi: gateway }, green: { modelApi: gateway }, blue: { modelApi: gateway } };
  proxy = new ModelProxy({
    settings: { getModelProxyConfig: () => config, readForCall: async () => config },
    gateways: new ModelGateways(zones, () => 'prod'),
    account: {
      ensure: async () => credentials[0] ?? null,
      invalidate: async () => void credentials.shift(),
      isReloginRequired: () => isSignInRefused,
    },
    routes: directRoutes,
    proxyKey: () => 'local-key',
    log: { info: logLine, warn: logLine, error: logLine, writeRaw: (file, line) => logLine(`${file}: ${line}`) },
  });
  await proxy.start();
}

beforeEach(async () => {
  replies = [];
  received = [];
  lines = [];
  [credentials, isSignInRefused] = [['ticket-1', 'ticket-2'], false];
  service = createServer(async (request, response) => {
    // The body is read to its end before the handler runs, so `received` already holds the request
    // when a reply starts.
    const body = await text(request);
    const { model = '' } = JSON.parse(body || '{}') as { model?: string };
    received.push({ path: request.url!, model, headers: request.headers });
    await replies.shift()!(response, request);
  });
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  await once(service.listen(0, '127.0.0.1'), 'listening');
  serviceBase = `http://127.0.0.1:${(service.address() as AddressInfo).port}/model/v1`;
  config = { apiBase: serviceBase, modelName: 'default-model', provider: 'OpenAI', customHeaders: '', apiKey: '' };
  await startProxy(serviceBase);
});

afterEach(() => {
  proxy.dispose();
  service.close();
  // `close` only stops new connections. Replies that a test left open would otherwise keep the
  // server alive.
  service.closeAllConnections();
});

/**
 * `init` can replace the method and body, but its headers are merged, so the local key stays
 * unless a test passes its own `authorization`. With an undefined model, `JSON.stringify` leaves
 * the field out and the proxy has to fill it in.
 */
function callModel(model: string | undefined, init: RequestInit = {}): Promise<Response> {
  return fetch(`${proxy.apiBase}/chat/completions`, {
    method: 'POST',
    body: JSON.stringify({ model, stream: true }),
    ...init,
    headers: { authorization: 'Bearer local-key', ...init.headers },
  });
}

const EVENTS = { 'content-type': 'text/event-stream' };
const JSON_TYPE = { 'content-type': 'application/json' };
/**
 * One server-sent event. The blank line is what ends it.
 */
const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`;
const MODEL_ERROR = { error: { code: 'Model_Not_Found', message: 'gone' } };

// The second model isn't the default one, so its start may be examined for a model error. That
// must not delay the chunk either.
test.each(['default-model', 'other-model'])('streams each chunk immediately (%s)', async (model) => {
  const pieces = ['a', 'b', 'c'].map((content) => event({ choices: [{ delta: { content } }] }));
  let upstream: ServerResponse;
  replies.push((response) => {
    upstream = response;
    response.writeHead(200, EVENTS);
    response.write(pieces[0]);
  });
  const reader = (await callModel(model)).body!.getReader();
  // `next` is what the service sends after the current chunk has arrived, and `undefined` ends the
  // reply. A proxy that collected chunks would leave both sides waiting for each other.
  for (const next of [pieces[1]!, pieces[2]!, undefined]) {
    // The service sends the next chunk only after the previous one has arrived.
    const { value } = await reader.read();
    // Two chunks merged into one would match none of the pieces.
    expect(pieces).toContain(Buffer.from(value!).toString());
    if (next) upstream!.write(next);
    else upstream!.end();
  }
  expect((await reader.read()).done).toBe(true);
});

// With 0 chunks no headers have been sent yet, so the agent still gets a 502. With 1 chunk the
// status is already out, and the only way to report the failure is to break the stream.
test.each([0, 1])('a reply that stays silent for minutes after a sleep is cut off after %i chunks', async (count) => {
  // Only these functions are faked. The sockets are real and keep working while the test moves the
  // time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout', 'Date', 'performance'] });
  try {
    replies.push((response) => {
      if (count > 0) response.writeHead(200, EVENTS).write(event({}));
    });
    const reply = callModel('default-model');
    const reader = count > 0 ? (await reply).body!.getReader() : undefined;
    // The call must have reached the service before time moves, or the test would measure the
    // connection phase instead of the silence.
    await (reader ? reader.read() : vi.waitUntil(() => received.length > 0));
    // The expectation is attached before the timers advance, so a rejection during the advance
    // already has a handler.
    const end = reader
      ? expect(reader.read()).rejects.toThrow()
      : expect(reply).resolves.toMatchObject({ status: 502 });
    let hasEnded = false;
    void end.then(() => (hasEnded = true));
    await vi.advanceTimersByTimeAsync(10 * 60_000);
    // Moves the clock by an hour without firing timers, as a sleep does. The hour must not count
    // as silence: 100 seconds later the call is still open, and after another 60 seconds it must
    // have ended.
    vi.setSystemTime(Date.now() + 3_600_000);
    await vi.advanceTimersByTimeAsync(100_000);
    expect(hasEnded).toBe(false);
    await vi.advanceTimersByTimeAsync(60_000);
    await end;
  } finally {
    vi.useRealTimers();
  }
});

test('a query in the address goes with each call', async () => {
  // The operation's path has to go in front of the query. Plain concatenation would put
  // `/chat/completions` behind `?api-version=1`.
  config.apiBase += '?api-version=1';
  replies.push((response) => void response.end('{}'));
  await callModel('m');
  expect(received[0]!.path).toBe('/model/v1/chat/completions?api-version=1');
});

/**
 * Columns are the case's label, status, headers and body. In the first row a comment and an event
 * without data, both with CRLF line ends, come before the error, so the check has to look past
 * them.
 */
const RETRIED: [string, number, Record<string, string>, string][] = [
  ['the first event with data', 200, EVENTS, `: hello\r\n\r\nevent: x\r\n\r\n${event(MODEL_ERROR)}`],
  ['a JSON response', 200, JSON_TYPE, JSON.stringify(MODEL_ERROR)],
  ['an HTTP error', 404, JSON_TYPE, JSON.stringify(MODEL_ERROR)],
  ['an overloaded service', 503, JSON_TYPE, JSON.stringify({ error: { code: 'model_overloaded' } })],
];

test.each(RETRIED)('a model error in %s is retried once with the default model', async (_, status, headers, body) => {
  replies.push(
    (response, request) => {
      // The service packs its reply only if the request offers gzip, as `fetch` does by default. A
      // proxy that passed this offer on would have to unpack the body to find the error in it.
      const isPacked = request.headers['accept-encoding']?.includes('gzip');
      response.writeHead(status, { ...headers, ...(isPacked && { 'content-encoding': 'gzip' }) });
      response.end(isPacked ? gzipSync(body) : body);
    },
    (response) => void response.writeHead(200, EVENTS).end(event(MODEL_ERROR)),
  );
  expect(await (await callModel('other-model')).text()).toBe(event(MODEL_ERROR));
  expect(received.map(({ model }) => model)).toEqual(['other-model', 'default-model']);
});

const GZIPPED = gzipSync(event(MODEL_ERROR));
/**
 * Each row differs from a retried case in one respect, such as the model, the position of the
 * error, the content type or the status. The gzipped row is sent packed whatever the request
 * accepts.
 */
const FORWARDED: [string, string, number, Record<string, string>, string | Buffer][] = [
  ['an error of the default model', 'default-model', 200, EVENTS, event(MODEL_ERROR)],
  ['an error after the first data', 'other-model', 200, EVENTS, event({ choices: [{}] }) + event(MODEL_ERROR)],
  ['an error alongside model output', 'other-model', 200, JSON_TYPE, JSON.stringify({ ...MODEL_ERROR, choices: [{}] })],
  ['another content type', 'other-model', 200, { 'content-type': 'text/plain' }, event(MODEL_ERROR)],
  ['a compressed response', 'other-model', 200, { ...EVENTS, 'content-encoding': 'gzip' }, GZIPPED],
  ['an HTTP error with another status', 'other-model', 429, JSON_TYPE, JSON.stringify(MODEL_ERROR)],
];

test.each(FORWARDED)('forwards %s unchanged', async (_, model, status, headers, body) => {
  replies.push((response) => void response.writeHead(status, headers).end(body));
  const reply = await callModel(model);
  expect(reply.status).toBe(status);
  expect(Object.fromEntries(reply.headers)).toMatchObject(headers);
  // The client decompresses according to the content encoding.
  expect(await reply.text()).toBe(body === GZIPPED ? event(MODEL_ERROR) : body);
  // One request means that there was no retry.
  expect(received).toHaveLength(1);
});

// `callModel` resolves when the headers arrive, and the service sends the error only after that.
// If the proxy held the headers back until the first data, neither side would go on. Once the
// response has started a retry is no longer possible, so the later error is passed on.
test('does not hold back a response whose first chunk is slow', async () => {
  let upstream: ServerResponse;
  replies.push((response) => {
    upstream = response.writeHead(200, EVENTS);
    response.write(': wait\n\n');
  });
  const response = await callModel('other-model');
  upstream!.end(event(MODEL_ERROR));
  expect(await response.text()).toBe(`: wait\n\n${event(MODEL_ERROR)}`);
});

test('propagates a mid-stream disconnect to the agent', async () => {
  replies.push((response) => {
    response.writeHead(200, EVENTS);
    // Destroying the response in the write callback lets the first event go out before the
    // connection breaks.
    response.write(event({ choices: [{}] }), () => response.destroy());
  });
  await expect((await callModel('default-model')).text()).rejects.toThrow();
});

test('responds with 502 when the service is unreachable', async () => {
  // Relies on nothing listening on port 1, so that the connection is refused at once.
  config.apiBase = 'http://127.0.0.1:1/v1';
  const reply = await callModel('default-model');
  expect(reply.status).toBe(502);
  expect(await reply.json()).toEqual({ error: { message: expect.stringMatching(/^upstream connect failed: /) } });
});

test('aborts the upstream request when the agent cancels', async () => {
  const cancel = new AbortController();
  // The service never ends this reply, so `close` fires only if the agent's abort is carried
  // through to the upstream connection. Otherwise the test times out.
  const closed = new Promise<void>((resolve) => {
    replies.push((response) => {
      response.on('close', resolve);
      response.writeHead(200, EVENTS);
      response.write(event({ choices: [{}] }));
    });
  });
  const reply = await callModel('default-model', { signal: cancel.signal });
  // Makes sure that the stream is under way before it is cancelled.
  await reply.body!.getReader().read();
  cancel.abort();
  await closed;
});

test('rejects a wrong key and a path outside the API base', async () => {
  expect((await callModel('m', { headers: { authorization: 'Bearer other' } })).status).toBe(401);
  // This call carries no key at all, unlike the wrong one above.
  expect((await fetch(`${proxy.apiBase}/models`)).status).toBe(401);
  // The path begins with `/v1/`, so a check of the prefix alone would let it through. Resolved,
  // its encoded dots lead out of the API base.
  const escape = await rawGet('/v1/%2e%2e/%2e%2e/account/tokens');
  expect(escape).toBe(404);
  expect(received).toEqual([]);
});

/**
 * `fetch` would resolve the encoded dot segments before sending. `request` from `node:http` sends
 * the path as it is given.
 */
async function rawGet(path: string): Promise<number> {
  const { request } = await import('node:http');
  const { port } = new URL(proxy.apiBase);
  const call = request({ host: '127.0.0.1', port, path, headers: { authorization: 'Bearer local-key' } }).end();
  const [reply] = (await once(call, 'response')) as [IncomingMessage];
  await buffer(reply);
  return reply.statusCode!;
}

test('sends the account credential, trace id and custom headers to the gateway', async () => {
  // The service is the account's gateway here, so this key must not be sent, as the missing
  // `authorization` header shows at the end.
  config.apiKey = 'key of another service';
  config.customHeaders = '{"X-Team":"a"}';
  proxy.setTraceId('conversation-1', 'trace-1');
  proxy.setTraceId('conversation-2', 'trace-2');
  // A late cleanup from an earlier turn.
  proxy.clearTraceId('conversation-1', 'trace-0');
  // The cases go from the weakest source to the strongest. Without a session header the most
  // recently set trace applies, with one it is the trace of that conversation, and a trace id sent
  // by the agent wins over both.
  for (const headers of [{}, { 'x-session-id': 'conversation-1' }, { 'x-quov-trace-id': 'own' }]) {
    replies.push((response) => void response.end());
    await (await callModel(undefined, { headers: headers as Record<string, string> })).text();
  }
  expect(received.map(({ headers }) => headers['x-quov-trace-id'])).toEqual(['trace-2', 'trace-1', 'own']);
  expect(received[0]).toMatchObject({
    path: '/model/v1/chat/completions',
    model: 'default-model',
    headers: { businesscredential: 'ticket-1', 'x-team': 'a' },
  });
  // Neither the agent's local key nor the configured API key may reach the gateway.
  expect(received[0]!.headers).not.toHaveProperty('authorization');
});

// The first 401 uses up `ticket-1` and the call is repeated with `ticket-2`. The second 401 goes
// to the agent together with its body.
test('a rejected credential is renewed once', async () => {
  replies.push(
    (response) => void response.writeHead(401).end(),
    (response) => void response.writeHead(401).end('still refused'),
  );
  expect(await (await callModel('m')).text()).toBe('still refused');
  expect(received.map(({ headers }) => headers.businesscredential)).toEqual(['ticket-1', 'ticket-2']);
});

test('responds with 503 while there is no credential, which the agent may repeat', async () => {
  credentials = [];
  const reply = await callModel('m');
  expect(reply.status).toBe(503);
  expect(await reply.text()).toContain('账号服务暂时不可用');
  // Only the message changes: the user is now told to sign in again instead of hearing that the
  // account service is unavailable.
  isSignInRefused = true;
  expect(await (await callModel('m')).text()).toContain('登录状态已过期，请重新登录');
  expect(received).toEqual([]);
});

test('sends a custom service only its API key, and calls a public one only with a key', async () => {
  // The proxy from the setup treats the local service as the gateway. Restarting it with another
  // gateway makes the same address a custom service.
  proxy.dispose();
  await startProxy('https://gateway.example/v1');
  config.apiKey = 'sk-1';
  replies.push((response) => void response.end());
  await (await callModel('m')).text();
  expect(received[0]!.headers).toMatchObject({ authorization: 'Bearer sk-1' });
  expect(received[0]!.headers).not.toHaveProperty('businesscredential');

  // A service on the loopback address may be called without a key, and then gets neither the
  // account credential nor the agent's local key.
  config.apiKey = '';
  replies.push((response) => void response.end());
  await (await callModel('m')).text();
  for (const name of ['authorization', 'businesscredential']) expect(received[1]!.headers).not.toHaveProperty(name);

  // This address is public, so a missing key is answered by the proxy itself. The range is
  // reserved for documentation, and no service stands behind it.
  Object.assign(config, { apiKey: '', apiBase: 'http://203.0.113.7/v1' });
  const refused = await callModel('m');
  expect(refused.status).toBe(401);
  expect(await refused.text()).toContain('缺少 API Key');
});

test('logs the request when a gateway returns an error with a success status', async () => {
  replies.push((response) => void response.writeHead(200, EVENTS).end(event({ error: { message: '' } })));
  // The body must be read to its end first, because the record is written after the last chunk.
  await (await callModel('default-model')).text();
  const record = lines.find((line) => line.startsWith('conversations/model-rejected.log: [MODEL_REJECTED] '));
  // The text before the first brace is the file name and tag that the log calls put in front of
  // the JSON.
  expect(JSON.parse(record!.slice(record!.indexOf('{')))).toMatchObject({
    target: `${serviceBase}/chat/completions`,
    requestBody: { model: 'default-model' },
  });
});
