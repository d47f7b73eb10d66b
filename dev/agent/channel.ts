import { existsSync, unlinkSync } from 'node:fs';
import { createServer } from 'node:net';
import { frameWriter, readFrames, type Send } from './frames.ts';
import { log } from './log.ts';
import { isAuthFrame } from './secrets.ts';

/** An authenticated client. */
export interface ChannelClient {
  onFrame(frame: unknown): void;
  onClose(): void;
}

export type AcceptClient = (send: Send) => ChannelClient;

/** Listens on a named pipe or Unix socket and requires the token in the first frame. */
export function servePipe(path: string | undefined, token: string, accept: AcceptClient): void {
  if (!path) return log('no pipe for this channel');
  // A stale socket file from a killed process would make `listen` fail.
  if (process.platform !== 'win32' && existsSync(path)) unlinkSync(path);
  const server = createServer((socket) => {
    const send = frameWriter(socket);
    let client: ChannelClient | undefined;
    socket.on('error', (error) => log(`channel: ${error.message}`));
    socket.on('close', () => client?.onClose());
    readFrames(socket, (frame) => {
      if (client) return client.onFrame(frame);
      if (!isAuthFrame(frame) || frame.token !== token) return void socket.destroy();
      client = accept(send);
      send({ type: 'event', event: 'connection.ack' });
    });
  });
  server.on('error', (error) => log(`channel: ${error.message}`));
  server.listen(path);
}
