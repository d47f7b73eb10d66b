/** A timer that fires this late means that the computer slept, or that this process couldn't run for another reason. */
const SLEEP_MS = 1000;

/**
 * A time limit for somebody else's answer. On Windows, timers run on during sleep, so a limit that passed meanwhile
 * starts again: the other side may have slept too, and its answer may be waiting to be read.
 */
export class Deadline {
  readonly #ms: number;
  readonly #onPassed: () => void;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(ms: number, onPassed: () => void) {
    this.#ms = ms;
    this.#onPassed = onPassed;
    this.refresh();
  }

  /** Starts the whole time again. */
  refresh(): void {
    // Only once, because in a hidden window every timer is late.
    this.#start(() => this.#start(this.#onPassed));
  }

  clear(): void {
    clearTimeout(this.#timer);
  }

  #start(onLate: () => void): void {
    this.clear();
    const due = performance.now() + this.#ms;
    this.#timer = setTimeout(() => {
      if (performance.now() - due > SLEEP_MS) onLate();
      else this.#onPassed();
    }, this.#ms);
  }
}
