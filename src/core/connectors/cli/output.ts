import { StringDecoder } from 'node:string_decoder';

const MAX_LINE_LENGTH = 32_768;

/** Shared by the two output streams of one run. */
export interface OutputBudget {
  bytesLeft: number;
  isExceeded: boolean;
}

/** Keeps as much of a stream as the budget allows, and passes on all of its lines that aren't too long. */
export class CapturedOutput {
  text = '';
  readonly #budget: OutputBudget;
  readonly #onLine: (line: string) => void;
  readonly #decoder = new StringDecoder('utf8');
  /** Undefined while the rest of an overlong line is skipped. */
  #line: string | undefined = '';

  constructor(budget: OutputBudget, onLine: (line: string) => void) {
    this.#budget = budget;
    this.#onLine = onLine;
  }

  write(chunk: Buffer): void {
    this.#take(this.#decoder.write(chunk));
  }

  end(): void {
    this.#take(this.#decoder.end());
    if (this.#line) this.#onLine(this.#line);
  }

  #take(text: string): void {
    const budget = this.#budget;
    const bytes = Buffer.byteLength(text);
    if (bytes <= budget.bytesLeft) {
      this.text += text;
    } else {
      budget.isExceeded = true;
      if (budget.bytesLeft > 0) this.text += Buffer.from(text).toString('utf8', 0, budget.bytesLeft);
    }
    budget.bytesLeft = Math.max(0, budget.bytesLeft - bytes);
    this.#watchLines(text);
  }

  #watchLines(text: string): void {
    for (let start = 0; start < text.length;) {
      const lineFeed = text.indexOf('\n', start);
      const end = lineFeed < 0 ? text.length : lineFeed + 1;
      const line = this.#line === undefined ? undefined : this.#line + text.slice(start, end);
      this.#line = line !== undefined && line.length <= MAX_LINE_LENGTH ? line : undefined;
      if (lineFeed >= 0) {
        if (this.#line) this.#onLine(this.#line);
        this.#line = '';
      }
      start = end;
    }
  }
}
