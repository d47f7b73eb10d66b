import { SerialQueue } from '#shared/lib/async';
import { parseJson } from '#shared/lib/json';
import type { SecureStore } from './secure-store.ts';

const ACCOUNT = 'default';

/** A secret stored as JSON. Writes and removals are applied in call order. */
export class SecretRecord<T> {
  readonly #store: SecureStore;
  readonly #service: string;
  readonly #parse: (value: unknown) => T | undefined;
  readonly #writes = new SerialQueue();

  constructor(store: SecureStore, service: string, parse: (value: unknown) => T | undefined) {
    this.#store = store;
    this.#service = service;
    this.#parse = parse;
  }

  /** Returns undefined if nothing valid is stored. Retries a failed read once, then throws. */
  async read(): Promise<T | undefined> {
    const read = () => this.#store.read(this.#service, ACCOUNT);
    const text = await read().catch(read);
    const value = text === null ? undefined : parseJson(text);
    return value === undefined ? undefined : this.#parse(value);
  }

  write(value: T): Promise<void> {
    return this.#writes.run(() => this.#store.set(this.#service, ACCOUNT, JSON.stringify(value)));
  }

  remove(): Promise<void> {
    return this.#writes.run(() => this.#store.remove(this.#service, ACCOUNT));
  }
}
