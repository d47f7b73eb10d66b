import { once } from 'node:events';
import {
  type IncomingHttpHeaders,
  type IncomingMessage,
  type RequestListener,
  createServer as createHttp,
} from 'node:http';
import { createServer as createHttps } from 'node:https';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

export interface Request {
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
}

export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  body?: string;
}

export interface Routes {
  requests?: Record<string, (request: Request) => Reply>;
  /** What happens on each new WebSocket of a path. */
  sockets?: Record<string, (socket: WebSocket) => void>;
  /** Whether a WebSocket's handshake is accepted. */
  accepts?(headers: IncomingHttpHeaders): boolean;
}

/** Serves the routes on a free loopback port, over TLS if there is a certificate. */
export async function serve(routes: Routes, tls?: { key: string; cert: string }) {
  const answer: RequestListener = async (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, 'http://peer');
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const body = Buffer.concat(chunks).toString();
    const reply = routes.requests?.[pathname]?.({ query: searchParams, headers: request.headers, body });
    response.writeHead(reply ? (reply.status ?? 200) : 404, reply?.headers);
    response.end(reply?.body);
  };
  const server = tls ? createHttps(tls, answer) : createHttp(answer);
  const sockets = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request: IncomingMessage, stream, head) => {
    const connect = routes.sockets?.[request.url!];
    if (!connect || !routes.accepts?.(request.headers)) return stream.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    sockets.handleUpgrade(request, stream, head, connect);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    host: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
      server.close();
    },
  };
}

export const json = (value: unknown, status = 200): Reply => ({
  status,
  headers: { 'content-type': 'text/plain' },
  body: JSON.stringify(value, null, 1),
});

/** Sends one JSON text message in two fragments. */
export function send(socket: WebSocket, value: unknown): void {
  const bytes = Buffer.from(JSON.stringify(value));
  const half = bytes.length >> 1;
  socket.send(bytes.subarray(0, half), { binary: false, fin: false });
  socket.send(bytes.subarray(half), { binary: false, fin: true });
}
