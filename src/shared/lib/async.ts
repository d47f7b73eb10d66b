import { Deadline } from './deadline.ts';
import { ZarnError } from './errors.ts';

/** Concurrent calls share one run and its result. */
export function singleFlight<T>(run: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  return () => {
    running ??= run().finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** Runs operations one at a time. A failure does not block later operations. */
export class SerialQueue {
  #last: Promise<unknown> = Promise.resolve();

  /** After `maxTurnMs`, the next operation starts although this one is still running. */
  run<T>(operation: () => Promise<T>, maxTurnMs?: number): Promise<T> {
    const next = this.#last.then(operation);
    const turn = maxTurnMs ? this.#last.then(() => withTimeout(next, maxTurnMs, () => undefined)) : next;
    this.#last = turn.catch(() => undefined);
    return next;
  }
}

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

export function delay(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason);
    const abort = () => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', abort);
      resolve();
    }, ms);
    signal?.addEventListener('abort', abort, { once: true });
  });
}

/** Maps with at most `limit` calls in flight, preserving the order of the items. */
export async function mapLimited<T, R>(items: readonly T[], limit: number, run: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = Array.from({ length: items.length });
  const queue = items.entries();
  const work = async () => {
    for (const [index, item] of queue) results[index] = await run(item);
  };
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work));
  return results;
}

/**
 * Settles like `work`, or after `timeoutMs` with what `onTimeout` returns or throws. Work given as a function receives
 * a signal that aborts on timeout and on `cancellation`; a plain promise keeps running.
 */
export function withTimeout<T, F = never>(
  work: Promise<T> | ((signal: AbortSignal) => Promise<T>),
  timeoutMs: number,
  onTimeout: () => F,
  cancellation?: AbortSignal,
): Promise<T | F> {
  const controller = new AbortController();
  let release = () => {};
  return new Promise<T | F>((resolve, reject) => {
    // The result is settled before the work is aborted, so that the work's own abort error doesn't replace it.
    const fail = (reason: unknown) => {
      reject(reason);
      controller.abort(reason);
    };
    const cancel = () => fail(cancellation?.reason);
    const deadline = new Deadline(timeoutMs, () => {
      try {
        resolve(onTimeout());
        controller.abort();
      } catch (error) {
        fail(error);
      }
    });
    cancellation?.addEventListener('abort', cancel, { once: true });
    release = () => {
      deadline.clear();
      cancellation?.removeEventListener('abort', cancel);
    };
    if (cancellation?.aborted) cancel();
    if (typeof work !== 'function') work.then(resolve, reject);
    else if (!controller.signal.aborted) work(controller.signal).then(resolve, reject);
  }).finally(() => release());
}

/** An `onTimeout` for `withTimeout` that throws an error with the code "TIMEOUT". */
export function throwTimeout(message: string): () => never {
  return () => {
    throw new ZarnError(message, 'TIMEOUT');
  };
}
