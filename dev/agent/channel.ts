import { existsSync, unlinkSync } from 'node:fs';
import { createServer } from 'node:net';
import { frameWriter, readFrames, type Send } from './frames.ts';
import { log } from './log.ts';
import { isAuthFrame } from './secrets.ts';

/** Someone who has presented the token. */
export interface Visitor {
  onFrame(frame: unknown): void;
  onLeave(): void;
}

export type Welcome = (send: Send) => Visitor;

/** Serves a private pipe. */
export function servePipe(path: string | undefined, token: string, welcome: Welcome): void {
  if (!path) return log('no pipe for this channel');
  // What a killed process left behind would block the name.
  if (process.platform !== 'win32' && existsSync(path)) unlinkSync(path);
  const server = createServer((socket) => {
    const send = frameWriter(socket);
    let visitor: Visitor | undefined;
    socket.on('error', (error) => log(`channel: ${error.message}`));
    socket.on('close', () => visitor?.onLeave());
    readFrames(socket, (frame) => {
      if (visitor) return visitor.onFrame(frame);
      if (!isAuthFrame(frame) || frame.token !== token) return void socket.destroy();
      visitor = welcome(send);
      send({ type: 'event', event: 'connection.ack' });
    });
  });
  server.on('error', (error) => log(`channel: ${error.message}`));
  server.listen(path);
}
