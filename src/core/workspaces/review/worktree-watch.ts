import { errorMessage } from '#shared/lib/errors';

export interface WorktreeWatchDeps {
  watchId: string;
  fingerprint(): Promise<string>;
  log(line: string): void;
  onChanged(): void;
}

const CHECK_GAP_MS = 2000;
/** In a large repository git works for seconds, so the pause grows with them. */
const GAP_PER_CHECK = 4;

/**
 * Notifies about every change to a working tree until closed. It compares fingerprints instead of watching the folder,
 * because on Windows a watched folder can't be moved with the one above it, nor can its drive be ejected.
 */
export class WorktreeWatch {
  readonly #deps: WorktreeWatchDeps;
  #fingerprint: string | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(deps: WorktreeWatchDeps) {
    this.#deps = deps;
  }

  /** Resolves when the fingerprint that later ones are compared with is known. */
  async start(): Promise<void> {
    const startedAt = performance.now();
    await this.#check();
    const gapMs = Math.max(CHECK_GAP_MS, GAP_PER_CHECK * (performance.now() - startedAt));
    if (!this.#isClosed) this.#timer = setTimeout(() => void this.start(), gapMs);
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#timer);
  }

  async #check(): Promise<void> {
    try {
      const fingerprint = await this.#deps.fingerprint();
      const isChanged = this.#fingerprint !== undefined && this.#fingerprint !== fingerprint;
      this.#fingerprint = fingerprint;
      if (!isChanged || this.#isClosed) return;
      this.#log('指纹变化（poll），推送变更');
      this.#deps.onChanged();
    } catch (error) {
      this.#log(`指纹读取失败（poll）: ${errorMessage(error)}`);
    }
  }

  #log(text: string): void {
    this.#deps.log(`订阅(${this.#deps.watchId}) ${text}`);
  }
}
