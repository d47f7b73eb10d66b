/*
 * Lets one part of the code await an answer that another part delivers later by id. `wait`
 * registers the promise, and an answer, an error or the deadline settles it.
 */
import { Deadline } from '#shared/lib/deadline';

interface Waiting<T> {
  resolve(value: T): void;
  reject(error: unknown): void;
}

/** Pending responses by request id. Each settles once and is then removed. */
export class Replies<T> {
  readonly #waiting = new Map<string, Waiting<T>>();

  has(id: string): boolean {
    return this.#waiting.has(id);
  }

  /** A timeout of 0 waits without limit. */
  wait(id: string, timeoutMs: number, timeoutError: () => Error): Promise<T> {
    return new Promise<T>((resolve, reject) => {
      const end = () => {
        deadline?.clear();
        this.#waiting.delete(id);
      };
      // Both paths run `end` first, which stops the deadline and frees the id. A late or repeated
      // answer then finds no entry and is ignored.
      const waiting: Waiting<T> = {
        resolve: (value) => (end(), resolve(value)),
        reject: (error) => (end(), reject(error)),
      };
      const deadline = timeoutMs > 0 ? new Deadline(timeoutMs, () => waiting.reject(timeoutError())) : undefined;
      this.#waiting.set(id, waiting);
    });
  }

  resolve(id: string, value: T): void {
    this.#waiting.get(id)?.resolve(value);
  }

  reject(id: string, error: unknown): void {
    this.#waiting.get(id)?.reject(error);
  }

  rejectAll(error: () => Error): void {
    // Each rejection deletes its own entry during the loop, which a Map iterator allows.
    for (const waiting of this.#waiting.values()) waiting.reject(error());
  }
}
