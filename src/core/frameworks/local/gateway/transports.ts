/*
 * Keeps one stream to the gateway open and passes on each message as raw bytes. The abstract
 * transport owns the retries and the state, while its subclasses only open a pipe or a WebSocket
 * and map its events. A lost stream is reported and then reopened in the background, and sending
 * throws until that succeeds. Disconnecting aborts the current lifetime and starts a new one, so a
 * transport can be connected again.
 */
import { createConnection } from 'node:net';
import { WebSocket } from 'ws';
import { delay, withTimeout } from '#shared/lib/async';
import {
  encodeFrame,
  FRAME_MAX_BYTES,
  type FrameCodecError,
  FrameDecoder,
  FrameLengthError,
} from '#shared/lib/frame-codec';
import { TransportError } from '../link/transport.ts';

const OPEN_TIMEOUT_MS = 8_000;
const RECONNECT_BASE_MS = 800;
const RECONNECT_MAX_MS = 8_000;
/** The gateway's list of all its runs outgrows the usual limit after some years. */
const MESSAGE_MAX_BYTES = 4 * FRAME_MAX_BYTES;

export interface GatewayTransportEvents {
  /** Receives the JSON text of a message. */
  onMessage(message: Buffer): void;
  /**
   * Follows the loss of an open stream and also a deliberate `disconnect`, but not a failed
   * attempt.
   */
  onDisconnect(): void;
}

/** An open stream to the gateway. */
interface Stream {
  send(frame: object): void;
  close(): void;
}

interface StreamEvents {
  onOpen(): void;
  onMessage(message: Buffer): void;
  /** Called exactly once, even if the stream never opened. */
  onClose(error?: Error): void;
}

/** Exchanges frames with the gateway. Reconnects automatically until `disconnect` is called. */
export abstract class GatewayTransport {
  readonly #events: GatewayTransportEvents;
  #stream: Stream | undefined;
  /**
   * The running series of attempts, shared by everyone who waits for a stream.
   */
  #opening: Promise<void> | undefined;
  #lifetime = new AbortController();
  #lastError: Error | undefined;

  constructor(events: GatewayTransportEvents) {
    this.#events = events;
  }

  /**
   * Must return before it calls `onOpen` or `onClose`, because those handlers use constants that
   * are assigned only after the return.
   */
  protected abstract openStream(events: StreamEvents): Stream;

  /** Resolves when the stream is open. Retries until the timeout, because the gateway may still be starting. */
  async connect(): Promise<void> {
    if (this.#stream) return;
    // The timeout ends only the caller's wait. The attempts go on behind it, so a later `connect`
    // may find the stream open.
    await withTimeout(this.#open(), OPEN_TIMEOUT_MS, () => {
      throw new TransportError(this.#lastError?.message ?? '连接超时', 'CONNECT_FAILED');
    });
  }

  /**
   * The abort closes the stream, but its close event arrives later. By then `#stream` is cleared,
   * so that event causes neither a second report nor a reconnect.
   */
  disconnect(): void {
    this.#lifetime.abort(new TransportError('连接已关闭', 'DISCONNECTED'));
    this.#lifetime = new AbortController();
    this.#opening = undefined;
    this.#dropConnection();
  }

  send(frame: object): void {
    if (!this.#stream) throw new TransportError('连接未建立，无法发送消息', 'NOT_CONNECTED');
    this.#stream.send(frame);
  }

  #open(): Promise<void> {
    if (!this.#opening) {
      const opening = this.#tryUntilOpen(this.#lifetime.signal).finally(() => {
        // After a disconnect and a new `connect`, the old series may settle late and must not
        // clear its successor.
        if (this.#opening === opening) this.#opening = undefined;
      });
      // Nobody awaits a reconnect in the background, so its abort would otherwise be an unhandled
      // rejection.
      opening.catch(() => undefined);
      this.#opening = opening;
    }
    return this.#opening;
  }

  async #tryUntilOpen(signal: AbortSignal): Promise<void> {
    // Waits 800, 1,600, 3,200 and 6,400 ms, then 8,000 ms each time.
    for (let wait = RECONNECT_BASE_MS; ; wait = Math.min(2 * wait, RECONNECT_MAX_MS)) {
      try {
        // Without `await`, a rejection would bypass the `catch` and end the retries.
        return await this.#tryOnce(signal);
      } catch (error) {
        signal.throwIfAborted();
        this.#lastError = error as Error;
      }
      await delay(wait, signal);
    }
  }

  #tryOnce(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const stream = this.openStream({
        onOpen: () => {
          if (signal.aborted) return;
          this.#stream = stream;
          resolve();
        },
        onMessage: (message) => {
          if (!signal.aborted) this.#events.onMessage(message);
        },
        onClose: (error) => {
          // One signal serves many attempts, so each has to remove its listener.
          signal.removeEventListener('abort', close);
          reject(error ?? new TransportError('连接断开', 'DISCONNECTED'));
          // Only the loss of the current stream passes. A failed attempt is left to the loop in
          // `#tryUntilOpen`.
          if (this.#stream !== stream) return;
          this.#dropConnection();
          void this.#open();
        },
      });
      const close = () => stream.close();
      signal.addEventListener('abort', close, { once: true });
    });
  }

  #dropConnection(): void {
    if (!this.#stream) return;
    // Cleared before the report, so a handler that calls back finds no stream.
    this.#stream = undefined;
    this.#events.onDisconnect();
  }
}

/** Connects over the gateway's private pipe and sends the token as the first frame. */
export class PipeTransport extends GatewayTransport {
  readonly #path: string;
  readonly #token: string;

  constructor({ path, token }: { path: string; token: string }, events: GatewayTransportEvents) {
    super(events);
    this.#path = path;
    this.#token = token;
  }

  protected openStream({ onOpen, onMessage, onClose }: StreamEvents): Stream {
    const socket = createConnection(this.#path);
    // The identity function leaves the body unparsed, so the receiver can decide how to parse a
    // large message.
    const decoder = new FrameDecoder(MESSAGE_MAX_BYTES, (body) => body);
    const handleDecodeError = (error: FrameCodecError) => {
      // Frame boundaries are lost, and only a new stream can recover.
      if (error instanceof FrameLengthError) socket.destroy(error);
    };
    let failure: Error | undefined;
    socket.once('connect', () => {
      // Written before `onOpen`, so that no request can precede the token.
      socket.write(encodeFrame({ type: 'auth', token: this.#token }));
      onOpen();
    });
    socket.on('data', (chunk) => decoder.read(chunk, (body) => onMessage(body as Buffer), handleDecodeError));
    // The `close` event doesn't carry the cause, so it is kept from the `error` event that comes
    // first.
    socket.once('error', (error) => (failure = error));
    socket.once('close', () => onClose(failure));
    return { send: (frame) => void socket.write(encodeFrame(frame)), close: () => socket.destroy() };
  }
}

/** Connects to the gateway's local port. Any program can reach it, so the upgrade request carries the token. */
export class WebSocketTransport extends GatewayTransport {
  readonly #url: () => string;
  readonly #token: string;

  constructor({ url, token }: { url(): string; token: string }, events: GatewayTransportEvents) {
    super(events);
    this.#url = url;
    this.#token = token;
  }

  protected openStream({ onOpen, onMessage, onClose }: StreamEvents): Stream {
    const headers = { authorization: `Bearer ${this.#token}` };
    // Asks for the URL at each attempt, because a restarted gateway may have another port.
    const socket = new WebSocket(this.#url(), { headers, maxPayload: MESSAGE_MAX_BYTES });
    let failure: Error | undefined;
    socket.once('open', onOpen);
    socket.on('message', (data) => onMessage(data as Buffer));
    socket.on('error', (error) => (failure = error));
    socket.once('close', () => onClose(failure));
    return { send: (frame) => socket.send(JSON.stringify(frame)), close: () => socket.terminate() };
  }
}
