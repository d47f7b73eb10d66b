import { BRIDGE_ERROR_MARKER, type BridgeErrorRecord, type Frame } from '#shared/bridge/contract';

interface PendingCall {
  resolve(value: unknown): void;
  reject(error: Error): void;
  /** The slices received so far. */
  content?: string;
}

type Listener = (data: unknown) => void;

const FIRST_RETRY_MS = 100;
const MAX_RETRY_MS = 2000;

/** The page's side of the bridge. Calls are queued until the socket is open. */
export class BridgeClient {
  readonly #address: string;
  readonly #key: string;
  readonly #pending = new Map<number, PendingCall>();
  readonly #listeners = new Map<string, Set<Listener>>();
  /** Calls queued while the socket is not open. */
  readonly #unsent = new Map<number, string>();
  #lastId = 0;
  #retryMs = FIRST_RETRY_MS;
  #socket: WebSocket;

  constructor(address: string, key: string) {
    this.#address = address;
    this.#key = key;
    this.#socket = this.#connect();
  }

  call(op: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      const text = JSON.stringify({ id, op, args } satisfies Frame);
      this.#pending.set(id, { resolve, reject });
      if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(text);
      else this.#unsent.set(id, text);
    });
  }

  subscribe(channel: string, listener: Listener): () => void {
    // Wrapped so that two subscriptions of the same function can be removed independently.
    const entry: Listener = (data) => listener(data);
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  #connect(): WebSocket {
    const socket = new WebSocket(this.#address, this.#key);
    socket.onopen = () => {
      this.#retryMs = FIRST_RETRY_MS;
      for (const text of this.#unsent.values()) socket.send(text);
      this.#unsent.clear();
    };
    socket.onmessage = (event: MessageEvent<string>) => this.#receive(JSON.parse(event.data) as Frame);
    socket.onclose = () => {
      this.#failSentCalls();
      setTimeout(() => {
        this.#socket = this.#connect();
      }, this.#retryMs);
      this.#retryMs = Math.min(this.#retryMs * 2, MAX_RETRY_MS);
    };
    return socket;
  }

  #receive(frame: Frame): void {
    if ('push' in frame) {
      for (const listener of this.#listeners.get(frame.push) ?? []) listener(frame.data);
      return;
    }
    const call = this.#pending.get(frame.id);
    if ('slice' in frame) {
      if (call) call.content = (call.content ?? '') + frame.slice;
      return;
    }
    this.#pending.delete(frame.id);
    const value = 'value' in frame ? frame.value : undefined;
    if ('error' in frame) call?.reject(toError(frame.error));
    else call?.resolve(call.content === undefined ? value : { ...(value as object), content: call.content });
  }

  /** The core may already have executed these calls, so they are rejected instead of retried. */
  #failSentCalls(): void {
    for (const [id, call] of this.#pending) {
      if (this.#unsent.has(id)) continue;
      this.#pending.delete(id);
      call.reject(toError({ message: '与后台服务的连接已中断，请重试', code: 'BRIDGE_DISCONNECTED' }));
    }
  }
}

function toError(record: BridgeErrorRecord): Error {
  return new Error(BRIDGE_ERROR_MARKER + JSON.stringify(record));
}
