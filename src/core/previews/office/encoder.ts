import type { Worker } from 'node:worker_threads';
import type { OfficeEncodeReply, OfficeEncodeRequest } from '#shared/files/office-messages';

type EncoderThread = Pick<Worker, 'on' | 'postMessage' | 'ref' | 'unref'>;

const MAX_IN_FLIGHT = 8;

/** Encodes large buffers as Base64 in a thread, which starts on first use. */
export class PreviewEncoder {
  readonly #startThread: () => EncoderThread;
  readonly #inFlight = new Map<number, { resolve(content: string): void; reject(error: Error): void }>();
  #thread: EncoderThread | undefined;
  #lastId = 0;

  constructor(startThread: () => EncoderThread) {
    this.#startThread = startThread;
  }

  /** With `handOver`, the bytes move to the thread without a copy, and the caller can't use them any more. */
  async encodeOfficePreview(bytes: Uint8Array, signal: AbortSignal, handOver = false): Promise<string> {
    signal.throwIfAborted();
    if (this.#inFlight.size >= MAX_IN_FLIGHT) throw new Error('Office 编码队列已满');
    const thread = (this.#thread ??= this.#start());
    const request: OfficeEncodeRequest = { id: (this.#lastId += 1), bytes };
    const canMove = handOver && bytes.byteLength === bytes.buffer.byteLength;
    thread.postMessage(request, canMove ? [bytes.buffer as ArrayBuffer] : []);
    thread.ref();
    return new Promise((resolve, reject) => {
      // A cancelled request keeps its place, because the thread still works on it.
      this.#inFlight.set(request.id, { resolve, reject });
      signal.addEventListener('abort', () => reject(new Error('Office 编码请求已经取消')), { once: true });
    });
  }

  #start(): EncoderThread {
    const thread = this.#startThread();
    thread.on('message', (reply: OfficeEncodeReply) => {
      const request = this.#inFlight.get(reply.id);
      this.#inFlight.delete(reply.id);
      if ('content' in reply) request?.resolve(reply.content);
      else request?.reject(new Error(reply.error));
      if (this.#inFlight.size === 0) thread.unref();
    });
    thread.on('error', (error) => this.#rejectAll(error));
    thread.on('exit', () => {
      this.#thread = undefined;
      this.#rejectAll(new Error('Office 编码 Worker 已退出'));
    });
    return thread;
  }

  #rejectAll(error: Error): void {
    for (const request of this.#inFlight.values()) request.reject(error);
    this.#inFlight.clear();
  }
}
