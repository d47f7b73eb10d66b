import type { Log } from '#core/base';
import type { Platform } from '#shell';

export interface KeepAwakeDeps {
  platform: Pick<Platform, 'preventSleep'>;
  log: Pick<Log, 'warn'>;
}

/** Prevents system sleep while enabled and the core is running. */
export class KeepAwake {
  readonly #deps: KeepAwakeDeps;
  #active: AbortController | undefined;

  constructor(deps: KeepAwakeDeps) {
    this.#deps = deps;
  }

  set(enabled: boolean): void {
    if (!enabled) return this.dispose();
    if (this.#active) return;
    const active = new AbortController();
    this.#active = active;
    this.#deps.platform.preventSleep(active.signal).catch((reason: unknown) => {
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
