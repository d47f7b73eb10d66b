const PACE_MS = 16;
const MAX_HELD = 64 * 1024;

/**
 * Throttles program output: emits the first chunk immediately, then one batch per frame. Pauses the source when the
 * buffer is full, so that the window doesn't fall behind.
 */
export class PacedOutput {
  readonly #source: { pause(): void; resume(): void };
  readonly #onData: (text: string) => void;
  #held = '';
  #timer: NodeJS.Timeout | undefined;

  constructor(source: { pause(): void; resume(): void }, onData: (text: string) => void) {
    this.#source = source;
    this.#onData = onData;
  }

  push(text: string): void {
    this.#held += text;
    if (!this.#timer) this.flush();
    else if (this.#held.length > MAX_HELD) this.#source.pause();
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#held) return;
    this.#timer = setTimeout(() => this.flush(), PACE_MS);
    this.#onData(this.#held);
    this.#held = '';
    this.#source.resume();
  }
}
