import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { type PageServer, startPageServer } from './page-server.ts';

const HOST = 'pelvodevu.localhost';
/**
 * Has no port, although the server listens on one, because the server compares the header as plain
 * text.
 */
const ORIGIN = `http://${HOST}`;

let folder: string;
let server: PageServer;
/**
 * Isn't reset between tests. The test with the large file reads the first call, so no earlier test
 * may send a bridge message.
 */
const onMessage = vi.fn((_data: Buffer) => {});

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'page-'));
  await writeFile(join(folder, 'index.html'), '<title>PelvoDevu</title>');
  server = await startPageServer({
    pageDir: folder,
    beforePage: async () => undefined,
    onBridge: (socket) => void socket.on('message', onMessage),
    takeTicket: (ticket) => (ticket === 'good' ? () => undefined : undefined),
    onRefused: () => undefined,
  });
});

afterAll(async () => {
  await server.close();
  await rm(folder, { recursive: true, force: true });
});

// A row without `key` uses the server's own, which isn't known yet when this table is built. The
// wrong key has 64 characters like the real one, so that its content is compared and not just its
// length.
test.each<[string, { origin: string; host: string; key?: string }, string]>([
  ['the page with its key', { origin: ORIGIN, host: HOST }, 'open'],
  ['another site that knows the key', { origin: 'http://evil.localhost', host: HOST }, 'refused'],
  ['another local port', { origin: `${ORIGIN}:8080`, host: HOST }, 'refused'],
  ['a file page', { origin: 'null', host: HOST }, 'refused'],
  ['another host name that resolves to loopback', { origin: ORIGIN, host: 'evil.example' }, 'refused'],
  ['our own origin without the key', { origin: ORIGIN, host: HOST, key: 'f'.repeat(64) }, 'refused'],
])('%s: the bridge is %s', async (_who, { origin, host, key }, outcome) => {
  expect(await tryToOpen('/bridge', key ?? server.bridgeKey, { origin, host })).toBe(outcome);
});

async function tryToOpen(path: string, secret: string, { origin, host }: { origin: string; host: string }) {
  // The second argument is sent as the WebSocket subprotocol, where the server looks for the key
  // or ticket.
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}${path}`, secret, { origin, headers: { host } });
  const seen = await new Promise((resolve) => {
    socket.on('open', () => resolve('open'));
    socket.on('error', () => resolve('refused'));
  });
  socket.terminate();
  return seen;
}

test('a file that is too large for any handler still reaches it, so that the user learns why it is refused', async () => {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/bridge`, server.bridgeKey, {
    origin: ORIGIN,
    headers: { host: HOST },
  });
  await once(socket, 'open');
  // More than the 100 MiB (104,857,600 bytes) that `ws` accepts by default, so this fails if the
  // server goes back to that limit.
  socket.send(Buffer.alloc(110_000_000));
  await vi.waitUntil(() => onMessage.mock.calls.length > 0, 50_000);
  expect(onMessage.mock.calls[0]![0]).toHaveLength(110_000_000);
  socket.terminate();
});

// In the last row the origin is refused before the ticket is looked at.
test.each([
  [ORIGIN, 'good', 'open'],
  [ORIGIN, 'guessed', 'refused'],
  ['http://evil.localhost', 'good', 'refused'],
])('%s with a %s ticket: the socket of an embedded page is %s', async (origin, ticket, outcome) => {
  expect(await tryToOpen('/embedded', ticket, { origin, host: HOST })).toBe(outcome);
});

test.each([
  ['GET', '/', HOST, 200],
  ['GET', '/?from=reload', HOST, 200],
  ['GET', '/', 'evil.example', 403],
  ['GET', '/missing.js', HOST, 404],
  ['GET', '/../../../../../../etc/hosts', HOST, 404],
  ['GET', '/%2e%2e/%2e%2e/%2e%2e/%2e%2e/%2e%2e/etc/passwd', HOST, 404],
  ['GET', '/%zz', HOST, 404],
  ['POST', '/', HOST, 403],
  ['POST', '/analytics/report', HOST, 204],
])('%s %s with host %s returns %i', async (method, path, host, status) => {
  // `fetch` would resolve the `..` segments before sending, so the raw path goes through
  // `request`.
  const response = await new Promise<{ statusCode?: number }>((resolve) => {
    const options = { method, port: server.port, host: '127.0.0.1', path, headers: { host } };
    request(options, (reply) => resolve(reply.resume())).end();
  });
  expect(response.statusCode).toBe(status);
});
