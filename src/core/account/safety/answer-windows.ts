const RISK_WINDOW_SIZE = 500;
const RISK_WINDOW_OVERLAP = 50;

export interface AnswerWindowOptions {
  windowSize?: number;
  overlap?: number;
}

/** Cuts a growing answer into windows of one length, each repeating the end of the one before it. */
export class AnswerWindowAccumulator {
  readonly #windowSize: number;
  readonly overlap: number;
  /** The answer from the start of the next window on. */
  #rest = '';
  /** How much of it the last window held already. */
  #sentLength = 0;

  constructor({ windowSize = RISK_WINDOW_SIZE, overlap = RISK_WINDOW_OVERLAP }: AnswerWindowOptions = {}) {
    if (overlap >= windowSize) {
      throw new Error(`风控滑窗参数非法：overlap(${overlap}) 必须小于 windowSize(${windowSize})`);
    }
    this.#windowSize = windowSize;
    this.overlap = overlap;
  }

  /** Answers the windows that the text completes. */
  append(text: string): string[] {
    this.#rest += text;
    const windows: string[] = [];
    let start = 0;
    for (; this.#rest.length - start >= this.#windowSize; start += this.#windowSize - this.overlap) {
      windows.push(this.#rest.slice(start, start + this.#windowSize));
    }
    if (start > 0) {
      this.#rest = this.#rest.slice(start);
      this.#sentLength = this.overlap;
    }
    return windows;
  }

  /** The end of the answer, unless the last window held it all. */
  finalize(): string | null {
    const tail = this.#rest.length > this.#sentLength ? this.#rest : null;
    this.#rest = '';
    this.#sentLength = 0;
    return tail;
  }
}
