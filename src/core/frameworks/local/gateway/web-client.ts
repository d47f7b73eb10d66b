import { randomUUID } from 'node:crypto';
import type { GatewayWebEndpoint } from '#core/runtime';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { FrameworkError } from '../../errors.ts';
import { diskFullText } from '../link/disk-full.ts';
import { isConnectionAck } from '../link/frames.ts';
import { Replies } from '../link/replies.ts';
import { PipeTransport, WebSocketTransport, type GatewayTransport } from './transports.ts';

export const REQUEST_TIMEOUT_MS = 20_000;
const HANDSHAKE_TIMEOUT_MS = 10_000;
/** Takes some 10 ms to parse. */
const LARGE_MESSAGE_BYTES = 2 * 1024 * 1024;
const ACKNOWLEDGEMENT = 'connection.ack';

export interface GatewayEvent {
  event: string;
  payload: Fields;
}

export interface GatewayWebEvents {
  onEvent(event: GatewayEvent): void;
  onDisconnect(): void;
}

export interface RequestOptions {
  timeoutMs?: number;
  /** Returns the payload of a reply that is too large to be parsed on the event loop. */
  readLarge?(message: Buffer): Promise<Fields>;
}

/** Sends requests to the gateway and receives its events. Connects on demand. */
export class GatewayWebClient {
  readonly #events: GatewayWebEvents;
  readonly #transport: GatewayTransport;
  readonly #acknowledgement = new Replies<void>();
  /** The payloads, and the whole messages of replies that aren't parsed here. */
  readonly #replies = new Replies<Fields | Buffer>();
  /** The ids of the requests whose reply may be such a message. */
  readonly #mayBeLarge = new Set<string>();
  #connected = false;
  #isClosed = false;
  #connecting: Promise<void> | undefined;

  constructor(endpoint: GatewayWebEndpoint, events: GatewayWebEvents) {
    this.#events = events;
    const received = {
      onMessage: (message: Buffer) => this.#receive(message),
      onDisconnect: () => this.#drop('连接断开'),
    };
    this.#transport =
      endpoint.kind === 'pipe' ? new PipeTransport(endpoint, received) : new WebSocketTransport(endpoint, received);
  }

  async connect(): Promise<void> {
    if (this.#connected) return;
    if (this.#isClosed) throw new FrameworkError('连接已关闭', 'DISCONNECTED');
    this.#connecting ??= this.#handshake().finally(() => {
      this.#connecting = undefined;
    });
    return this.#connecting;
  }

  /** Closes the client permanently, so a late call can't reopen the connection. */
  disconnect(): void {
    this.#isClosed = true;
    this.#acknowledgement.rejectAll(handshakeError);
    this.#drop('连接已关闭');
    this.#transport.disconnect();
  }

  /** Resolves with the response payload, or rejects on an error response. */
  async request(
    method: string,
    params: Fields = {},
    { timeoutMs = REQUEST_TIMEOUT_MS, readLarge }: RequestOptions = {},
  ): Promise<Fields> {
    await this.connect();
    const id = randomUUID();
    const timeoutError = () => new FrameworkError(`RPC 超时: ${method}`, 'RPC_TIMEOUT');
    const reply = this.#replies.wait(id, timeoutMs, timeoutError);
    if (readLarge) this.#mayBeLarge.add(id);
    try {
      this.#transport.send({ type: 'req', id, method, params });
    } catch (error) {
      this.#replies.reject(id, error);
    }
    const payload = await reply.finally(() => this.#mayBeLarge.delete(id));
    return readLarge && Buffer.isBuffer(payload) ? readLarge(payload) : (payload as Fields);
  }

  async #handshake(): Promise<void> {
    // Start waiting before connecting, because the acknowledgement may arrive as soon as the stream opens.
    const acknowledged = this.#acknowledgement.wait(ACKNOWLEDGEMENT, HANDSHAKE_TIMEOUT_MS, handshakeError);
    this.#transport.connect().catch((error: unknown) => this.#acknowledgement.reject(ACKNOWLEDGEMENT, error));
    await acknowledged;
  }

  #receive(content: Buffer): void {
    if (content.length > LARGE_MESSAGE_BYTES) {
      // A request's id is random, so no other message contains it.
      const answered = [...this.#mayBeLarge].find((requestId) => content.includes(requestId));
      if (answered) return this.#replies.resolve(answered, content);
    }
    const message = parseJson(content.toString());
    if (isConnectionAck(message)) {
      this.#connected = true;
      return this.#acknowledgement.resolve(ACKNOWLEDGEMENT, undefined);
    }
    const { type, event, id, ok, payload, error, code } = fieldsOf(message);
    if (type === 'event') return this.#events.onEvent({ event: textOf(event) ?? '', payload: fieldsOf(payload) });
    if (type !== 'res' || typeof id !== 'string') return;
    if (ok !== false) return this.#replies.resolve(id, fieldsOf(payload));
    const reason = textOf(error) ?? 'request failed';
    this.#replies.reject(id, new FrameworkError(diskFullText(reason) ?? reason, textOf(code) ?? 'CRON_RPC_FAILED'));
  }

  /** Leaves a pending handshake alone, because the transport reconnects by itself. */
  #drop(message: string): void {
    const wasConnected = this.#connected;
    this.#connected = false;
    this.#replies.rejectAll(() => new FrameworkError(message, 'DISCONNECTED'));
    if (wasConnected) this.#events.onDisconnect();
  }
}

function handshakeError(): FrameworkError {
  return new FrameworkError('Gateway WebChannel 握手超时', 'CONNECT_FAILED');
}
