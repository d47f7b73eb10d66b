/*
 * Hands out a fixed number of slots and queues whoever comes later until a slot is released or
 * their signal aborts.
 */
import { refuse } from '../errors.ts';

/** Admits a limited number of operations at a time, in arrival order. */
export class ConnectorOperationLimiter {
  readonly #limit: number;
  /**
   * A Set keeps the order of insertion and lets an aborted waiter leave from the middle.
   */
  readonly #queue = new Set<() => void>();
  #running = 0;

  constructor(limit = 2) {
    if (!Number.isInteger(limit) || limit < 1) refuse('连接器并发上限无效');
    this.#limit = limit;
  }

  /** Returns the function that frees the slot. */
  async acquire(signal: AbortSignal): Promise<() => void> {
    signal.throwIfAborted();
    if (this.#running < this.#limit) this.#running += 1;
    else await this.#wait(signal);
    let isReleased = false;
    return () => {
      // A second call must not free a slot that now belongs to someone else.
      if (isReleased) return;
      isReleased = true;
      // The slot passes straight to the next in line without lowering the count, so a newcomer
      // can't slip in between.
      const [admitNext] = this.#queue;
      if (admitNext) admitNext();
      else this.#running -= 1;
    };
  }

  #wait(signal: AbortSignal): Promise<void> {
    return new Promise((resolve, reject) => {
      const admit = () => {
        this.#queue.delete(admit);
        signal.removeEventListener('abort', leave);
        resolve();
      };
      const leave = () => {
        this.#queue.delete(admit);
        reject(signal.reason);
      };
      this.#queue.add(admit);
      signal.addEventListener('abort', leave, { once: true });
    });
  }
}
