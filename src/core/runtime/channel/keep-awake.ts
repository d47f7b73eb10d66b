import type { Log } from '#core/base';
import { withTimeout } from '#shared/lib/async';
import type { Platform } from '#shell';

/** A system that refuses does so at once. */
const REFUSAL_MS = 500;

export interface KeepAwakeDeps {
  platform: Pick<Platform, 'preventSleep'>;
  log: Pick<Log, 'warn'>;
}

/** Prevents system sleep while enabled and the core is running. */
export class KeepAwake {
  readonly #deps: KeepAwakeDeps;
  #active: AbortController | undefined;
  /** Stays pending or resolves while the computer is kept awake. */
  #request: Promise<void> = Promise.resolve();

  constructor(deps: KeepAwakeDeps) {
    this.#deps = deps;
  }

  get isActive(): boolean {
    return this.#active !== undefined;
  }

  /** Rejects if the system has refused. */
  confirm(): Promise<void> {
    return withTimeout(this.#request, REFUSAL_MS, () => undefined);
  }

  set(enabled: boolean): void {
    if (!enabled) return this.dispose();
    if (this.#active) return;
    const active = new AbortController();
    this.#active = active;
    this.#request = this.#deps.platform.preventSleep(active.signal);
    this.#request.catch((reason: unknown) => {
      if (this.#active !== active) return;
      this.#active = undefined;
      this.#deps.log.warn(`保持唤醒已失效: ${String(reason)}`);
    });
  }

  dispose(): void {
    this.#active?.abort();
    this.#active = undefined;
  }
}
