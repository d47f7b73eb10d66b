/*
 * Handles one request per connection: connect, write the encoded frame, feed chunks to the decoder
 * until it yields a reply, then close. Once the socket exists, a reply, timeout, abort, error or
 * early close all go through finish, which settles the promise and destroys the socket.
 */
import { createConnection } from 'node:net';
import { FrameDecoder, encodeFrame } from '#shared/lib/frame-codec';

export interface PipeRequest {
  pipePath: string;
  /** Name of the operation in error messages. */
  title: string;
  frame: object;
  /** Socket inactivity timeout. */
  timeoutMs: number;
  signal?: AbortSignal;
}

/** Sends one frame on a new connection and resolves with the reply frame. */
export function requestOverPipe({ pipePath, title, frame, timeoutMs, signal }: PipeRequest): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const cancelled = new Error(`${title} cancelled`);
    // A signal that is already aborted fires no new event, so the listener below would miss it.
    if (signal?.aborted) return reject(cancelled);
    const cancel = () => finish(() => reject(cancelled));
    const socket = createConnection(pipePath);
    const decoder = new FrameDecoder();
    signal?.addEventListener('abort', cancel, { once: true });
    socket.setTimeout(timeoutMs, () => finish(() => reject(new Error(`${title} timeout (${timeoutMs}ms)`))));
    socket.on('connect', () => attempt(() => socket.write(encodeFrame(frame))));
    socket.on('data', (chunk) =>
      attempt(() => {
        // A chunk may end in the middle of a frame. Then reply is undefined and the decoder waits
        // for more.
        const [reply] = decoder.feed(chunk);
        if (reply !== undefined) finish(() => resolve(reply));
      }),
    );
    socket.on('error', (error) => finish(() => reject(error)));
    socket.on('close', () => finish(() => reject(new Error(`${title} pipe ended before response`))));

    // An exception in a socket event handler wouldn't reject the promise by itself, so encoding
    // and decoding run through here.
    function attempt(step: () => void): void {
      try {
        step();
      } catch (error) {
        finish(() => reject(error));
      }
    }

    /** Only the first call settles the promise. */
    function finish(settle: () => void): void {
      signal?.removeEventListener('abort', cancel);
      settle();
      // The close event that follows calls finish again, which has no effect on the settled
      // promise.
      socket.destroy();
    }
  });
}
