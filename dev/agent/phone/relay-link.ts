import { createHmac } from 'node:crypto';
import { createConnection } from 'node:net';
import { WebSocket } from 'ws';
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { type Send, frameWriter, readFrames } from '../frames.ts';
import { log } from '../log.ts';
import type { Secrets } from '../secrets.ts';
import { readRelayUrl } from '../settings.ts';

const RETRY_DELAY_MS = 500;

interface RelayLinkOptions {
  workspace: string;
  localAuth: NonNullable<Secrets['localAuth']>;
  pipe?: string;
  onFrame(frame: Fields): void;
}

/**
 * Keeps a connection to the desktop app's phone relay if the channel was enabled when the gateway started. Tries the
 * pipe and the WebSocket in turn. The returned function drops frames while there is no connection.
 */
export function connectToRelay({ workspace, localAuth, pipe, onFrame }: RelayLinkOptions): Send {
  const { agentId, ak, sk } = localAuth;
  let url: string | undefined;
  let send: Send | undefined;

  const connect = (pipePath: string | undefined) => {
    const ts = String(Date.now());
    const sign = createHmac('sha256', sk).update(ts).digest('base64');
    const opened = (write: Send) => {
      send = write;
      send({ msgType: 'init', agentId });
    };
    const closed = () => {
      const isPipeMissing = pipePath !== undefined && !send;
      send = undefined;
      if (isPipeMissing) connect(undefined);
      else setTimeout(connect, RETRY_DELAY_MS, pipe);
    };
    // A refused connection is normal while the relay is stopped, and "close" follows every error.
    const ignore = () => {};
    if (pipePath) {
      const socket = createConnection(pipePath, () => {
        frameWriter(socket)({ type: 'auth', agentId, ak, ts, sign });
        opened(frameWriter(socket));
      });
      readFrames(socket, (frame) => onFrame(fieldsOf(frame)));
      socket.on('error', ignore).on('close', closed);
    } else {
      const socket = new WebSocket(url!, {
        headers: { 'x-agent-id': agentId, 'x-ak': ak, 'x-ts': ts, 'x-sign': sign },
      });
      socket.on('open', () => opened((frame) => socket.send(JSON.stringify(frame))));
      socket.on('message', (data: Buffer) => onFrame(fieldsOf(parseJson(data.toString()))));
      socket.on('error', ignore).on('close', closed);
    }
  };

  try {
    url = readRelayUrl(workspace);
    if (url) connect(pipe);
  } catch (error) {
    log(`phone channel: ${errorMessage(error)}`);
  }
  return (frame) => send?.(frame);
}
