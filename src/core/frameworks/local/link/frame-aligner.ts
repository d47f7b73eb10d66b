import { FRAME_MAX_BYTES } from '#shared/lib/frame-codec';

const HEADER_BYTES = 4;
/** The header and the first two characters of the JSON object. */
const START_BYTES = HEADER_BYTES + 2;
const OBJECT_START = /^\{["}\s]/;

/**
 * Removes everything but frames from the agent's output, such as a stray print or an oversized frame. Text can't be
 * mistaken for a frame, because the last byte of a valid length is a control character.
 */
export class FrameAligner {
  /** Too few bytes to tell whether a frame starts with them. */
  #undecided: Buffer = Buffer.alloc(0);
  /** Bytes of the current frame that have not arrived yet. */
  #missing = 0;

  align(chunk: Buffer): { pieces: Buffer[]; skippedBytes: number } {
    const data = this.#undecided.length > 0 ? Buffer.concat([this.#undecided, chunk]) : chunk;
    const pieces: Buffer[] = [];
    let skippedBytes = 0;
    let at = 0;
    while (data.length - at >= (this.#missing > 0 ? 1 : START_BYTES)) {
      this.#missing ||= frameSizeAt(data, at);
      if (this.#missing === 0) {
        at += 1;
        skippedBytes += 1;
        continue;
      }
      const piece = data.subarray(at, at + this.#missing);
      pieces.push(piece);
      at += piece.length;
      this.#missing -= piece.length;
    }
    this.#undecided = data.subarray(at);
    return { pieces, skippedBytes };
  }
}

/** Returns 0 if no frame starts here. */
function frameSizeAt(data: Buffer, at: number): number {
  const length = data.readUInt32LE(at);
  if (length < 2 || length > FRAME_MAX_BYTES) return 0;
  return OBJECT_START.test(data.toString('latin1', at + HEADER_BYTES, at + START_BYTES)) ? HEADER_BYTES + length : 0;
}
