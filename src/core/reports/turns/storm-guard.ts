const WINDOW_MS = 1_000;
const MAX_FRAMES = 10;
const MAX_BYTES = 64 * 1024;
const MIN_QUIET_MS = 1_000;
const MAX_QUIET_MS = 10_000;
/** The average rate that a long answer is held to. */
const BYTES_PER_MS = 128;

/** Every frame repeats the whole answer, so without pauses the traffic would grow with the square of its length. */
export class StormGuard {
  quietUntil = 0;
  #windowStartedAt = 0;
  #frames = 0;
  #bytes = 0;

  count(bytes: number, now: number): void {
    if (now - this.#windowStartedAt >= WINDOW_MS) [this.#windowStartedAt, this.#frames, this.#bytes] = [now, 0, 0];
    this.#frames += 1;
    this.#bytes += bytes;
    if (this.#frames <= MAX_FRAMES && this.#bytes <= MAX_BYTES) return;
    this.quietUntil = now + Math.min(MAX_QUIET_MS, Math.max(MIN_QUIET_MS, this.#bytes / BYTES_PER_MS));
  }
}
