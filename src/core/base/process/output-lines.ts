import { decodeOutput } from '#shared/lib/decode-output';

const MAX_LINE_BYTES = 64 * 1024;
const LINE_FEED = 0x0a;

/**
 * Cuts a child's output into lines. Bytes are kept until their line ends: a character or a secret cut by
 * the border of a chunk would be garbled, or pass the guard of the log.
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

  /** Hands out the line that has no end yet. */
  end(): void {
    const line = decodeOutput(Buffer.concat(this.#pending)).replaceAll('\0', '').trimEnd();
    this.#pending = [];
    this.#length = 0;
    if (line.trim()) this.#onLine(line);
  }

  /** What a line holds beyond the limit is dropped: cut in two, it could show half a secret in each part. */
  #keep(bytes: Buffer): void {
    const kept = bytes.subarray(0, MAX_LINE_BYTES - this.#length);
    if (kept.length === 0) return;
    this.#pending.push(kept);
    this.#length += kept.length;
  }
}
