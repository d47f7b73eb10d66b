import { AuxError } from './errors.ts';

export const GLOBAL_CONCURRENCY = 2;

/** Limits how many calls run at once, and keeps only the newest call for each key. */
export class CallGate {
  readonly #inflight = new Map<string, AbortController>();
  readonly #waiting: (() => void)[] = [];
  #freePermits = GLOBAL_CONCURRENCY;

  /** Resolves to undefined if the call was cancelled before it got a permit. */
  async runWithReplacement<T>(key: string, call: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
    this.cancel(key, '被新任务顶替');
    const handle = new AbortController();
    this.#inflight.set(key, handle);
    if (this.#freePermits > 0) this.#freePermits -= 1;
    else await new Promise<void>((resolve) => this.#waiting.push(resolve));
    try {
      return handle.signal.aborted ? undefined : await call(handle.signal);
    } finally {
      if (this.#inflight.get(key) === handle) this.#inflight.delete(key);
      const next = this.#waiting.shift();
      if (next) next();
      else this.#freePermits += 1;
    }
  }

  cancel(key: string, reason: string): void {
    this.#inflight.get(key)?.abort(new AuxError('aborted', reason));
  }

  cancelAll(): void {
    for (const key of this.#inflight.keys()) this.cancel(key, '调用已取消');
  }
}
