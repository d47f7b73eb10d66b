import { randomBytes, timingSafeEqual } from 'node:crypto';
import { type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';
import { BRIDGE_PATH, PAGE_HOST, PAGE_ORIGIN, PAGE_URL } from '../page-origin.ts';
import { readPageFile } from './page-files.ts';

export interface PageServerOptions {
  pageDir: string;
  /** The page itself is held back until this settles. */
  beforePage(): Promise<void>;
  onBridge(socket: WebSocket): void;
  onRefused(reason: string): void;
}

export interface PageServer {
  port: number;
  /** Made at each start; whoever holds it may call the core. */
  bridgeKey: string;
  close(): Promise<void>;
}

/** Serves the page and its bridge to this computer alone. */
export async function startPageServer(options: PageServerOptions): Promise<PageServer> {
  const bridgeKey = randomBytes(32).toString('hex');
  const sockets = new WebSocketServer({ noServer: true });
  const server = createServer((request, response) => {
    answer(request, response, options).catch(() => response.destroy());
  });

  server.on('upgrade', (request, socket, head) => {
    if (!isTrustedRendererFrame(request, bridgeKey)) {
      options.onRefused(`host=${request.headers.host} origin=${request.headers.origin}`);
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
      return;
    }
    sockets.handleUpgrade(request, socket, head, options.onBridge);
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

/** Only the top frame of our own page was given the key, and no other page can claim our origin. */
function isTrustedRendererFrame({ url, headers }: IncomingMessage, bridgeKey: string): boolean {
  const key = Buffer.from(headers['sec-websocket-protocol'] ?? '');
  const expected = Buffer.from(bridgeKey);
  return (
    url === BRIDGE_PATH &&
    headers.host === PAGE_HOST &&
    headers.origin === PAGE_ORIGIN &&
    key.length === expected.length &&
    timingSafeEqual(key, expected)
  );
}

async function answer(request: IncomingMessage, response: ServerResponse, options: PageServerOptions): Promise<void> {
  // A foreign name that was made to point at this computer would otherwise read our files.
  if (request.headers.host !== PAGE_HOST || request.method !== 'GET') {
    response.writeHead(403).end();
    return;
  }
  const { pathname } = new URL(request.url ?? '/', PAGE_URL);
  const file = await readPageFile(options.pageDir, pathname);
  if (pathname === '/') await options.beforePage();
  if (file) response.writeHead(200, file.headers).end(file.body);
  else response.writeHead(404).end();
}
