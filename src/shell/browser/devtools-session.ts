import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export interface DevToolsMessage {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface PendingCall {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** A debugging-protocol session with the browser or one of its pages. */
export class DevToolsSession {
  readonly #write: (message: DevToolsMessage) => void;
  readonly #calls = new Map<number, PendingCall>();
  readonly #listeners = new Map<string, ((params: unknown) => void)[]>();
  #lastId = 0;
  #isOpen = true;
  #close!: () => void;
  /** Resolves when the page closes or the browser exits. */
  readonly closed = new Promise<void>((resolve) => {
    this.#close = resolve;
  });

  constructor(write: (message: DevToolsMessage) => void) {
    this.#write = write;
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  send<M extends keyof Commands>(
    method: M,
    ...[params]: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    return new Promise<unknown>((resolve, reject) => {
      if (!this.#isOpen) return reject(new Error(`${method}: the page is closed`));
      this.#lastId += 1;
      this.#calls.set(this.#lastId, { method, resolve, reject });
      this.#write({ id: this.#lastId, method, params: params ?? {} });
    }) as Promise<Commands[M]['returnType']>;
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): void {
    this.#listeners.set(event, [...(this.#listeners.get(event) ?? []), listener as (params: unknown) => void]);
  }

  receive({ id, method, params, result, error }: DevToolsMessage): void {
    if (method !== undefined) {
      for (const listener of this.#listeners.get(method) ?? []) listener(params);
      return;
    }
    const call = this.#calls.get(id ?? 0);
    this.#calls.delete(id ?? 0);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }

  /** Rejects pending calls, because the browser never responds to calls to a closed page. */
  end(): void {
    this.#isOpen = false;
    this.#close();
    for (const call of this.#calls.values()) call.reject(new Error(`${call.method}: the page is closed`));
    this.#calls.clear();
  }
}
