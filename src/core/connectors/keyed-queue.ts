/** Runs operations of the same key one at a time, in call order. */
export class KeyedQueue {
  readonly #last = new Map<string, Promise<unknown>>();

  async run<T>(key: string, operation: () => T | Promise<T>): Promise<T> {
    const next = (this.#last.get(key) ?? Promise.resolve()).then(operation, operation);
    this.#last.set(key, next);
    try {
      return await next;
    } finally {
      if (this.#last.get(key) === next) this.#last.delete(key);
    }
  }
}
