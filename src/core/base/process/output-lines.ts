import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';

const MAX_LINE_BYTES = 64 * 1024;
const LINE_FEED = 0x0a;

/**
 * Splits a child's output into lines. Bytes are buffered until the line ends, because a chunk boundary
 * could garble a character or split a secret so that the log doesn't mask it.
 */
export class OutputLines {
  readonly #onLine: (line: string) => void;
  #pending: Buffer[] = [];
  #length = 0;

  constructor(onLine: (line: string) => void) {
    this.#onLine = onLine;
  }

  push(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, start)) {
      this.#keep(chunk.subarray(start, end));
      this.end();
      start = end + 1;
    }
    this.#keep(chunk.subarray(start));
  }

  /** Flushes the buffered line. */
  end(): void {
    const line = decodeRuntimeOutput(Buffer.concat(this.#pending)).replaceAll('\0', '').trimEnd();
    this.#pending = [];
    this.#length = 0;
    if (line.trim()) this.#onLine(line);
  }

  /** Drops bytes beyond the limit. Splitting the line instead could leak a secret in two unmasked halves. */
  #keep(bytes: Buffer): void {
    const kept = bytes.subarray(0, MAX_LINE_BYTES - this.#length);
    if (kept.length === 0) return;
    this.#pending.push(kept);
    this.#length += kept.length;
  }
}
