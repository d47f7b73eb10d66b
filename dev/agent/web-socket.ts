import { createServer, type IncomingMessage } from 'node:http';
import { WebSocketServer } from 'ws';
import { parseJson } from '#shared/lib/json';
import type { Send } from './frames.ts';
import { log } from './log.ts';

/** Serves E2A on a loopback port, one frame per message. This transport has no authentication frame. */
export function serveWebSocket(port: number, onRequest: (request: object, send: Send) => void): void {
  // The app's liveness check takes any status below 500 as "up".
  const server = createServer((_request, response) => response.writeHead(404).end());
  const sockets = new WebSocketServer({
    server,
    // Only web pages send an origin, and none of them may drive the agent.
    verifyClient: ({ req }: { req: IncomingMessage }) => req.headers.origin === undefined,
  });
  sockets.on('error', (error) => log(`agent: ${error.message}`));
  sockets.on('connection', (socket) => {
    const send: Send = (frame) => socket.send(JSON.stringify(frame));
    socket.on('error', (error) => log(`agent: ${error.message}`));
    socket.on('message', (data) => {
      const request = parseJson(String(data));
      if (request instanceof Object) onRequest(request, send);
      else log('bad frame');
    });
    send({ type: 'event', event: 'connection.ack' });
  });
  server.listen(port, '127.0.0.1');
}
