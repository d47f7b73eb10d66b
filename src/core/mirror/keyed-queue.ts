/** Runs the operations of one key in order, and those of different keys side by side. */
export class KeyedQueue {
  readonly #tails = new Map<string, Promise<unknown>>();

  run(key: string, operation: () => Promise<void>): Promise<void> {
    const result = (this.#tails.get(key) ?? Promise.resolve()).then(operation);
    const tail: Promise<unknown> = result
      .catch(() => undefined)
      .then(() => this.#tails.get(key) === tail && this.#tails.delete(key));
    this.#tails.set(key, tail);
    return result;
  }
}
