import { randomBytes, timingSafeEqual } from 'node:crypto';
import { type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { EMBEDDED_PATH } from '#shared/desktop/embedded';
import { ANALYTICS_REPORT_PATH } from '#shared/desktop/tracking';
import { BRIDGE_PATH, PAGE_HOST, PAGE_ORIGIN, PAGE_URL } from '../page-origin.ts';
import { readPageFile, scriptFile } from './page-files.ts';

export interface PageServerOptions {
  pageDir: string;
  /** The page's HTML is not served until this resolves. */
  beforePage(): Promise<void>;
  /** Returns a script that is served from the page's origin without being part of the build. */
  loadScript?(path: string): Promise<string | undefined> | undefined;
  onBridge(socket: WebSocket): void;
  /** Returns the socket handler for a valid ticket. */
  takeTicket(ticket: string): ((socket: WebSocket) => void) | undefined;
  onRefused(reason: string): void;
}

export interface PageServer {
  port: number;
  /** A random key, new at each start, that authorizes bridge connections. */
  bridgeKey: string;
  close(): Promise<void>;
}

/** Serves the page and its bridge on loopback only. */
export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const bridgeKey = randomBytes(32).toString('hex');
  // The default limit would end the connection over a large file, which a handler refuses with a reason.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 0 });
  const server = createServer((request, response) => {
    handleRequest(request, response, options).catch(() => response.destroy());
  });

  server.on('upgrade', (request, socket, head) => {
    const accept = isTrustedRendererFrame(request) && findAcceptor(request, bridgeKey, options);
    if (!accept) {
      options.onRefused(`host=${request.headers.host} origin=${request.headers.origin}`);
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, socket, head, accept);
  });

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });

  return {
    port: (server.address() as AddressInfo).port,
    bridgeKey,
    async close() {
      for (const socket of sockets.clients) socket.terminate();
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

/** Other pages can't forge the `Origin` header. */
function isTrustedRendererFrame({ headers }: IncomingMessage): boolean {
  return headers.host === PAGE_HOST && headers.origin === PAGE_ORIGIN;
}

/** Only our own top frame has the bridge key, and tickets are only issued over the bridge. */
function findAcceptor({ url, headers }: IncomingMessage, bridgeKey: string, options: PageServerOptions) {
  const secret = headers['sec-websocket-protocol'] ?? '';
  if (url === EMBEDDED_PATH) return options.takeTicket(secret);
  const key = Buffer.from(secret);
  const expected = Buffer.from(bridgeKey);
  const hasKey = key.length === expected.length && timingSafeEqual(key, expected);
  return url === BRIDGE_PATH && hasKey ? options.onBridge : undefined;
}

async function handleRequest(
  request: IncomingMessage,
  response: ServerResponse,
  options: PageServerOptions,
): Promise<void> {
  const { pathname } = new URL(request.url ?? '/', PAGE_URL);
  const isReport = request.method === 'POST' && pathname === ANALYTICS_REPORT_PATH;
  // The host check prevents DNS rebinding.
  if (request.headers.host !== PAGE_HOST || (request.method !== 'GET' && !isReport)) {
    response.writeHead(403).end();
    return;
  }
  if (isReport) {
    request.resume();
    response.writeHead(204).end();
    return;
  }
  const script = await options.loadScript?.(pathname);
  const file = script === undefined ? await readPageFile(options.pageDir, pathname) : scriptFile(script);
  if (pathname === '/') await options.beforePage();
  if (file) response.writeHead(200, file.headers).end(file.body);
  else response.writeHead(404).end();
}
