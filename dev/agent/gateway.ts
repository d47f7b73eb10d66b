import { existsSync, unlinkSync } from 'node:fs';
import { createServer } from 'node:net';
import { frameWriter, readFrames } from './frames.ts';
import { log } from './log.ts';
import { isAuthFrame, type Secrets } from './secrets.ts';

/** Serves the desktop's channel on the pipe that the secrets name. */
export function runGateway(secrets: Secrets): void {
  const path = secrets.pipes?.cron;
  if (!path) return log('gateway: no pipe for its channel');
  // What a killed gateway left behind would block the name.
  if (process.platform !== 'win32' && existsSync(path)) unlinkSync(path);
  const server = createServer((socket) => {
    const send = frameWriter(socket);
    socket.on('error', (error) => log(`gateway: ${error.message}`));
    readFrames(socket, (frame) => {
      if (!isAuthFrame(frame)) return;
      if (frame.token === secrets.e2aToken) send({ type: 'event', event: 'connection.ack' });
      else socket.destroy();
    });
  });
  server.on('error', (error) => log(`gateway: ${error.message}`));
  server.listen(path);
}
