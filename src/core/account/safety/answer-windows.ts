const RISK_WINDOW_SIZE = 500;
const RISK_WINDOW_OVERLAP = 50;

export interface AnswerWindowOptions {
  windowSize?: number;
  overlap?: number;
}

/** Splits a streaming answer into overlapping windows of fixed length. */
export class AnswerWindowAccumulator {
  readonly #windowSize: number;
  readonly overlap: number;
  /** Buffered text, from the start of the next window. */
  #rest = '';
  /** How many characters of `#rest` were already part of the previous window. */
  #sentLength = 0;

  constructor({ windowSize = RISK_WINDOW_SIZE, overlap = RISK_WINDOW_OVERLAP }: AnswerWindowOptions = {}) {
    if (overlap >= windowSize) {
      throw new Error(`风控滑窗参数非法：overlap(${overlap}) 必须小于 windowSize(${windowSize})`);
    }
    this.#windowSize = windowSize;
    this.overlap = overlap;
  }

  /** Returns the windows completed by this text. */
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

  /** Returns the remaining text, or null if the last window already covered it. */
  finalize(): string | null {
    const tail = this.#rest.length > this.#sentLength ? this.#rest : null;
    this.#rest = '';
    this.#sentLength = 0;
    return tail;
  }
}
