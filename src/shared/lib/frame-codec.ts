/** Messages between local processes: a 4-byte little-endian length, then the UTF-8 text of one JSON value. */

export const FRAME_MAX_BYTES = 64 * 1024 * 1024;

const HEADER_BYTES = 4;

export class FrameCodecError extends Error {
  /** The values of the valid frames decoded before the error. */
  readonly values: unknown[];

  constructor(message: string, values: unknown[] = []) {
    super(message);
    this.name = 'FrameCodecError';
    this.values = values;
  }
}

/** The length header is invalid, so the stream may be out of sync. */
export class FrameLengthError extends FrameCodecError {}

export function encodeFrame(value: unknown): Buffer {
  const text = JSON.stringify(value) as string | undefined;
  if (!text) throw new FrameCodecError('帧负载为空（JSON 序列化异常）');
  const length = Buffer.byteLength(text);
  if (length > FRAME_MAX_BYTES) throw new FrameCodecError(`帧负载超长: ${length} > ${FRAME_MAX_BYTES}`);
  const frame = Buffer.allocUnsafe(HEADER_BYTES + length);
  frame.writeUInt32LE(length);
  frame.write(text, HEADER_BYTES);
  return frame;
}

/** Decodes the frames of one stream. After an error, feed an empty chunk to decode the remaining frames. */
export class FrameDecoder {
  readonly #maxBytes: number;
  readonly #parse: typeof parseBody;
  // Concatenated once per frame: doing so for every chunk would take quadratic time.
  #chunks: Buffer[] = [];
  #buffered = 0;
  /** Body length of the frame being received. */
  #length: number | undefined;
  /** Bytes of an oversized body that are still to be skipped. */
  #toSkip = 0;

  /** Pass `parse` to get something else than the frames' JSON values. */
  constructor(maxBytes = FRAME_MAX_BYTES, parse = parseBody) {
    this.#maxBytes = maxBytes;
    this.#parse = parse;
  }

  /** Passes each frame to `onFrame` in order. An invalid frame is reported and skipped. */
  read(chunk: Buffer, onFrame: (value: unknown) => void, onError: (error: FrameCodecError) => void): void {
    for (let rest = chunk; ; rest = Buffer.alloc(0)) {
      const { values, failure } = this.#tryFeed(rest);
      values.forEach(onFrame);
      if (!failure) return;
      onError(failure);
    }
  }

  feed(chunk: Buffer): unknown[] {
    this.#append(chunk);
    const values: unknown[] = [];
    for (;;) {
      if (this.#length === undefined) {
        if (this.#buffered < HEADER_BYTES) return values;
        this.#length = this.#acceptLength(this.#take(HEADER_BYTES).readUInt32LE(), values);
      }
      if (this.#buffered < this.#length) return values;
      const body = this.#take(this.#length);
      this.#length = undefined;
      values.push(this.#parse(body, values));
    }
  }

  /** Received bytes that don't form a whole frame yet. */
  pendingBytes(): number {
    return this.#buffered + (this.#length === undefined ? 0 : HEADER_BYTES);
  }

  #tryFeed(chunk: Buffer): { values: unknown[]; failure?: FrameCodecError } {
    try {
      return { values: this.feed(chunk) };
    } catch (error) {
      if (!(error instanceof FrameCodecError)) throw error;
      return { values: error.values, failure: error };
    }
  }

  #acceptLength(length: number, values: unknown[]): number {
    if (length === 0) {
      this.#take(this.#buffered);
      throw new FrameLengthError('帧长度为 0（协议错误）', values);
    }
    if (length > this.#maxBytes) {
      const received = Math.min(length, this.#buffered);
      this.#take(received);
      this.#toSkip = length - received;
      throw new FrameLengthError(`帧负载超长: ${length} > ${this.#maxBytes}`, values);
    }
    return length;
  }

  #append(chunk: Buffer): void {
    const toSkip = Math.min(this.#toSkip, chunk.length);
    this.#toSkip -= toSkip;
    if (chunk.length === toSkip) return;
    this.#chunks.push(chunk.subarray(toSkip));
    this.#buffered += chunk.length - toSkip;
  }

  #take(size: number): Buffer {
    const taken: Buffer[] = [];
    let missing = size;
    let used = 0;
    while (missing > 0) {
      const chunk = this.#chunks[used]!;
      taken.push(chunk.subarray(0, missing));
      if (chunk.length > missing) {
        this.#chunks[used] = chunk.subarray(missing);
        break;
      }
      missing -= chunk.length;
      used += 1;
    }
    this.#chunks.splice(0, used);
    this.#buffered -= size;
    return taken.length === 1 ? taken[0]! : Buffer.concat(taken, size);
  }
}

function parseBody(body: Buffer, before: unknown[]): unknown {
  try {
    return JSON.parse(body.toString('utf8'));
  } catch {
    throw new FrameCodecError(`帧负载非合法 JSON（len=${body.length}）`, before);
  }
}
