import { createConnection } from 'node:net';
import { FrameDecoder, encodeFrame } from '#shared/lib/frame-codec';

export interface PipeRequest {
  pipePath: string;
  /** What fails, in the words of the messages. */
  title: string;
  frame: object;
  /** The longest silence. */
  timeoutMs: number;
  signal?: AbortSignal;
}

/** One frame there and one back, over a connection of its own. */
export function requestOverPipe({ pipePath, title, frame, timeoutMs, signal }: PipeRequest): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const cancelled = new Error(`${title} cancelled`);
    if (signal?.aborted) return reject(cancelled);
    const cancel = () => finish(() => reject(cancelled));
    const socket = createConnection(pipePath);
    const decoder = new FrameDecoder();
    signal?.addEventListener('abort', cancel, { once: true });
    socket.setTimeout(timeoutMs, () => finish(() => reject(new Error(`${title} timeout (${timeoutMs}ms)`))));
    socket.on('connect', () => attempt(() => socket.write(encodeFrame(frame))));
    socket.on('data', (chunk) =>
      attempt(() => {
        const [reply] = decoder.feed(chunk);
        if (reply !== undefined) finish(() => resolve(reply));
      }),
    );
    socket.on('error', (error) => finish(() => reject(error)));
    socket.on('close', () => finish(() => reject(new Error(`${title} pipe ended before response`))));

    function attempt(step: () => void): void {
      try {
        step();
      } catch (error) {
        finish(() => reject(error));
      }
    }

    /** The first outcome counts. */
    function finish(settle: () => void): void {
      signal?.removeEventListener('abort', cancel);
      settle();
      socket.destroy();
    }
  });
}
