import { connect } from 'node:net';
import { withTimeout } from '#shared/lib/async';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { FrameDecoder, encodeFrame } from '#shared/lib/frame-codec';

const CONNECT_TIMEOUT_MS = 5000;
const SESSION_STOP_WAIT_MS = 500;
const MAX_FRAME_BYTES = 1024 * 1024;

/** Every connection authenticates and then carries one request. */
function send(pipePath: string, token: string, frame: Fields, signal: AbortSignal) {
  const socket = connect({ path: pipePath, signal });
  socket.once('connect', () => socket.write(Buffer.concat([encodeFrame({ type: 'auth', token }), encodeFrame(frame)])));
  return socket;
}

/** Resolves to the host's result frame, or to null on any failure. */
export async function requestHost(
  pipePath: string,
  token: string,
  frame: Fields,
  timeoutMs: number,
): Promise<Fields | null> {
  const id = `req-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
  const ended = new AbortController();
  const result = new Promise<Fields | null>((resolve) => {
    const decoder = new FrameDecoder(MAX_FRAME_BYTES);
    const onFrame = (value: unknown) => {
      const reply = fieldsOf(value);
      if (reply.type === 'result' && reply.id === id) resolve(reply);
    };
    send(pipePath, token, { ...frame, id }, ended.signal)
      .on('error', () => resolve(null))
      .on('data', (chunk: Buffer) => decoder.read(chunk, onFrame, () => resolve(null)));
  });
  return withTimeout(result, timeoutMs, () => null).finally(() => ended.abort());
}

/** The host doesn't reply, so this resolves once it has had time to act, to whether it was reached. Never rejects. */
export function sendSessionStop(pipePath: string, token: string): Promise<boolean> {
  const frame = { type: 'session-stop', id: `quit${Date.now()}` };
  return new Promise((resolve) => {
    let isReached = false;
    const socket = send(pipePath, token, frame, AbortSignal.timeout(CONNECT_TIMEOUT_MS));
    socket
      .on('connect', () => {
        isReached = true;
        setTimeout(() => socket.destroy(), SESSION_STOP_WAIT_MS);
      })
      .on('error', () => undefined)
      .on('close', () => resolve(isReached))
      .resume();
  });
}
