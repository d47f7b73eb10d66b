/*
 * Runs the MCP driver against a scripted server whose reply to each method a test can replace, and
 * checks results, error codes and the requests that arrived. The small helpers at the top build
 * replies from a request's id, because the driver accepts only a response that carries it.
 * `callTool` connects and lists the tools by itself when needed, so many tests call it directly.
 * Others call `listTools` first, so that only the tool call meets the bad reply.
 */
import { expect, test } from 'vitest';
import { openRequest } from '#core/base';
import type { McpDriverOptions } from '../collaborators.ts';
import { ENDPOINT, type Reply, TOOL, result, scriptedServer, silence, status } from './testing/scripted-server.ts';

/** Sends the text one byte at a time, and never ends the stream unless `ends`. */
function events(text: string, ends = true): Reply {
  return ({ id }) => {
    // Only the first `ID` in the text becomes the request's id. Cutting the text into bytes also
    // splits multi-byte characters and CRLF pairs.
    const bytes = [...Buffer.from(text.replace('ID', String(id)))];
    const body = new ReadableStream({
      start(controller) {
        for (const byte of bytes) controller.enqueue(Uint8Array.of(byte));
        if (ends) controller.close();
      },
    });
    // The mixed case and the charset check that the driver recognizes the content type in any
    // spelling.
    return new Response(body, { headers: { 'Content-Type': 'Text/Event-Stream; charset=utf-8' } });
  };
}
/**
 * The fields are spread last, so a test can override even the id, as `{ id: 0 }` does to fake a
 * reply to another request.
 */
const message =
  (fields: object): Reply =>
  ({ id }) =>
    Response.json({ jsonrpc: '2.0', id, ...fields });
/**
 * Attempts a real connection to a local port where normally nothing listens, so the driver sees
 * the error that `openRequest` itself produces.
 */
const unreachable: Reply = () => openRequest(new URL('https://127.0.0.1:1'), {}).then(() => new Response());
/**
 * The names run from `t0` upwards, so none of these tools is `echo`.
 */
const manyTools = (length: number) => Array.from({ length }, (_, index) => ({ ...TOOL, name: `t${index}` }));

// `evilmcp.test` ends with the same letters as `mcp.test` but is not a subdomain of it. An IP
// address is refused even when it is listed as allowed, and so is a bare top-level name such as
// `test` as an allowed domain.
test.each<[Partial<McpDriverOptions>, string]>([
  [{ url: 'http://mcp.test/mcp' }, 'UNTRUSTED_ENDPOINT'],
  [{ url: 'https://me@mcp.test/mcp' }, 'UNTRUSTED_ENDPOINT'],
  [{ url: 'https://mcp.test/mcp#a' }, 'UNTRUSTED_ENDPOINT'],
  [{ url: 'https://evilmcp.test/mcp' }, 'UNTRUSTED_ENDPOINT'],
  [{ url: 'https://10.0.0.1/', allowedDomains: ['10.0.0.1', '0.1'] }, 'UNTRUSTED_ENDPOINT'],
  [{ allowedDomains: ['test'] }, 'UNTRUSTED_ENDPOINT'],
  [{ headers: { Host: 'a' } }, 'INVALID_CONFIGURATION'],
  [{ headers: { 'a b': 'a' } }, 'INVALID_CONFIGURATION'],
  [{ maxResponseBytes: 0 }, 'INVALID_CONFIGURATION'],
])('the options %j are refused', (options, code) => {
  // The error is thrown while the driver is being created, before any request.
  expect(() => scriptedServer(options)).toThrow(expect.objectContaining({ code }));
});

test('concurrent calls share one session, and requests carry it, the chosen revision and the secrets', async () => {
  const { driver, received, names } = scriptedServer({
    headers: { Authorization: { secretRef: 'a', prefix: 'Bearer ' } },
    query: { key: { secretRef: 'b' } },
    resolveSecret: async (name) => `secret-${name}`,
  });
  // Neither call waits for the other, yet the names below must show a single handshake and a
  // single tool listing.
  await Promise.all([driver.connect(), driver.callTool('echo', {})]);
  expect(names()).toEqual(['initialize', 'notifications/initialized', 'tools/list', 'tools/call']);
  // The last request is the tool call, which comes after the handshake and so must carry
  // everything agreed there.
  const { url, headers } = received.at(-1)!;
  expect(url).toBe(`${ENDPOINT}?key=secret-b`);
  expect(Object.fromEntries(headers)).toMatchObject({
    authorization: 'Bearer secret-a',
    'mcp-session-id': 's1',
    'mcp-protocol-version': '2025-03-26',
  });
});

test('a server of the oldest revision is accepted', async () => {
  const { driver, replies, received } = scriptedServer();
  // The server answers with an older revision, and later requests must name that one.
  replies.initialize = result({ protocolVersion: '2024-11-05', capabilities: {}, serverInfo: {} });
  expect(await driver.callTool('echo', {})).toEqual({ content: [] });
  expect(received.at(-1)!.headers.get('mcp-protocol-version')).toBe('2024-11-05');
});

test('a token with Chinese letters is reported as wrong, not as a network failure', async () => {
  const { driver } = scriptedServer({
    headers: { Authorization: { secretRef: 'a', prefix: 'Bearer ' } },
    // An HTTP header value can't hold these characters, so building the request fails. The user
    // has to correct the credential, which a network error would not tell them.
    resolveSecret: async () => '令牌：abc',
  });
  await expect(driver.connect()).rejects.toMatchObject({ code: 'AUTH_REQUIRED' });
});

test('an event stream is read up to the response, across any chunk boundary', async () => {
  const { driver, replies } = scriptedServer();
  // One event in two `data:` lines, which are joined by a newline at a place where JSON allows
  // whitespace. Each Chinese character spans three chunks.
  const response = 'data: {"jsonrpc":"2.0","id":ID,\r\ndata:"result":{"content":[{"type":"文字"}]}}\r\n\r\n';
  // A comment, an event with empty data and a message with another id come before the response and
  // must be skipped. The stream stays open, so the call can finish only if reading stops at the
  // match.
  replies['tools/call'] = events(`: hello\n\nid: 1\ndata:\n\ndata: {"method":"ping","id":99}\n\n${response}`, false);
  expect(await driver.callTool('echo', {})).toEqual({ content: [{ type: '文字' }] });
});

// The list of 2000 tools is accepted and fails only for lacking `echo`, while 2001 is too many. A
// page that repeats on every request lists the same tool twice, or returns a cursor that was
// already used. The last row invents a new cursor each time but never a tool, and that paging must
// end too. The event with a single newline is never completed.
test.each<[string, string, Reply]>([
  ['tools/call', 'AUTH_REQUIRED', status(401)],
  ['tools/call', 'ACCESS_DENIED', status(403)],
  ['tools/call', 'RATE_LIMITED', status(429)],
  ['tools/call', 'UNTRUSTED_ENDPOINT', status(307)],
  ['tools/call', 'MCP_CONNECT_FAILED', () => Promise.reject(new Error('reset'))],
  ['tools/call', 'MCP_RPC_ERROR', message({ error: { code: -1 } })],
  ['tools/call', 'INVALID_SERVER_RESPONSE', message({ error: {}, result: { content: [] } })],
  ['tools/call', 'INVALID_SERVER_RESPONSE', message({ id: 0, result: { content: [] } })],
  ['tools/call', 'INVALID_SERVER_RESPONSE', result({ content: [] }, { 'Mcp-Session-Id': 's2' })],
  ['tools/call', 'INVALID_SERVER_RESPONSE', result({ content: [], isError: 'yes' })],
  ['tools/call', 'INVALID_SERVER_RESPONSE', events('data: {"jsonrpc":"2.0","id":ID,"result":{"content":[]}}\n')],
  ['tools/call', 'RESPONSE_TOO_LARGE', result({ content: [], filler: 'x'.repeat(8 * 1024 * 1024) })],
  ['initialize', 'UNSUPPORTED_PROTOCOL', result({ protocolVersion: '1', capabilities: {}, serverInfo: {} })],
  ['tools/list', 'UNKNOWN_TOOL', result({ tools: manyTools(2000) })],
  ['tools/list', 'TOO_MANY_TOOLS', result({ tools: manyTools(2001) })],
  ['tools/list', 'INVALID_TOOL_SCHEMA', result({ tools: [TOOL], nextCursor: 'a' })],
  ['tools/list', 'INVALID_SERVER_RESPONSE', result({ tools: [], nextCursor: null })],
  ['tools/list', 'INVALID_SERVER_RESPONSE', result({ tools: [], nextCursor: 'again' })],
  ['tools/list', 'INVALID_SERVER_RESPONSE', (request) => result({ tools: [], nextCursor: `${request.id}` })(request)],
])('a bad reply to %s fails with %s (%#)', async (method, code, reply) => {
  const { driver, replies } = scriptedServer();
  // Replaced before the first call, so a bad `initialize` or `tools/list` reply strikes while
  // `callTool` is still preparing.
  replies[method] = reply;
  await expect(driver.callTool('echo', {})).rejects.toMatchObject({ code });
});

// What counts is whether the service may have acted on the call. A lost or oversized reply or a
// 502 leaves that open, while a 404, a 429 or a failed connection means that the tool did not run.
test.each<[string, boolean, Reply]>([
  ['is lost', true, () => Promise.reject(new Error('reset'))],
  ['is too long', true, result({ content: [], filler: 'x'.repeat(8 * 1024 * 1024) })],
  ['comes from a broken gateway', true, status(502)],
  ['says that the session is over', false, status(404)],
  ['says that there were too many calls', false, status(429)],
  ['never comes, because the service is unreachable', false, unreachable],
])('a tool call whose reply %s is reported as possibly executed: %s', async (_case, mayHaveRun, reply) => {
  const { driver, replies } = scriptedServer();
  // Finishes the handshake and the listing with good replies, so the failure belongs to the tool
  // call alone.
  await driver.listTools();
  replies['tools/call'] = reply;
  const error = await driver.callTool('echo', {}).catch(String);
  // The phrase tells the user that the operation may already have been carried out, so a blind
  // retry could repeat it.
  expect(String(error).includes('操作可能已经执行')).toBe(mayHaveRun);
});

test("a refused tool call fails with the service's reason", async () => {
  const { driver, replies } = scriptedServer();
  // The service's own text has to reach the user, followed by the driver's code and the service's
  // number.
  replies['tools/call'] = message({ error: { code: -32602, message: '日期应为 2026-01-31 的格式' } });
  await expect(driver.callTool('echo', {})).rejects.toThrow(/日期应为 2026-01-31 的格式（MCP_RPC_ERROR -32602）/);
});

test('arguments that a tool would refuse are named', async () => {
  const { driver, replies } = scriptedServer();
  const properties = { amount: { type: 'number' }, unit: { type: 'string' }, note: { type: 'string' } };
  const inputSchema = { type: 'object', properties, required: ['amount', 'unit'], additionalProperties: false };
  replies['tools/list'] = result({ tools: [{ name: 'convert', inputSchema }] });
  // `amount` is a string instead of a number, `unit` is missing and `to` is not declared. `note`
  // is valid and must not be named.
  const call = driver.callTool('convert', { amount: '5', note: 'ok', to: 'km' });
  await expect(call).rejects.toThrow('：amount、unit、to（INVALID_TOOL_ARGUMENTS）');
  // An empty `anyOf` accepts nothing and points to no single argument, so the message names none.
  // The tool is new, so this passes only if the driver lists the tools again.
  replies['tools/list'] = result({ tools: [{ name: 'either', inputSchema: { type: 'object', anyOf: [] } }] });
  await expect(driver.callTool('either', {})).rejects.toThrow('参数不符合工具的定义（INVALID_TOOL_ARGUMENTS）');
});

test('bad arguments and an aborted signal fail before a request', async () => {
  const { driver, names } = scriptedServer();
  await expect(driver.connect({ signal: AbortSignal.abort() })).rejects.toMatchObject({ code: 'MCP_ABORTED' });
  expect(names()).toEqual([]);
  // These arguments are checked against the tool's schema, so the handshake and the listing may
  // happen, but the call itself must not be sent.
  await expect(driver.callTool('echo', { a: 1 })).rejects.toMatchObject({ code: 'INVALID_TOOL_ARGUMENTS' });
  expect(names()).not.toContain('tools/call');
});

test('a stalled stream times out, and a disconnect aborts a call and deletes the session', async () => {
  const { driver, replies, received, names } = scriptedServer();
  await driver.listTools();
  // The stream delivers a comment and then stays open, so the timeout has to cover reading the
  // body and not just the wait for headers.
  replies['tools/call'] = events(': waiting\n', false);
  await expect(driver.callTool('echo', {}, { timeoutMs: 20 })).rejects.toMatchObject({
    code: 'MCP_TIMEOUT',
    message: expect.stringContaining('响应超时，操作可能已经执行'),
  });
  replies['tools/call'] = silence;
  // The handler is attached at once, because the call is rejected during `disconnect`, before the
  // test awaits it.
  const call = driver.callTool('echo', {}).catch((error: unknown) => error);
  // The first `tools/call` is the one that timed out. Waiting for the second ensures that
  // `disconnect` interrupts a request the server has already received.
  await expect.poll(() => names().filter((name) => name === 'tools/call')).toHaveLength(2);
  await driver.disconnect();
  expect(await call).toMatchObject({ code: 'MCP_ABORTED' });
  expect([names().at(-1), received.at(-1)!.headers.get('mcp-session-id')]).toEqual(['DELETE', 's1']);
});
