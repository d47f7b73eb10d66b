import { ZarnError } from '#shared/lib/errors';

/** The service refuses larger frames. */
export const WS_TEXT_FRAME_MAX_BYTES = 16 * 1024;

class WsTextFrameError extends ZarnError {
  constructor(message: string) {
    super(message, 'WS_TEXT_FRAME');
  }
}

const isContinuation = (byte: number) => (byte & 0xc0) === 0x80;

/** Moves a cut back to the start of a character. It always leaves at least one character before the cut. */
export function utf8SafeEnd(bytes: Uint8Array, start: number, proposedEnd: number): number {
  if (proposedEnd >= bytes.length) return bytes.length;
  let end = proposedEnd;
  while (end > start && isContinuation(bytes[end]!)) end -= 1;
  if (end > start) return end;
  const length = 1 + [0xc0, 0xe0, 0xf0].filter((lead) => bytes[start]! >= lead).length;
  return Math.min(start + length, bytes.length);
}

export function splitUtf8WsFrames(bytes: Uint8Array, maxBytes = WS_TEXT_FRAME_MAX_BYTES): Uint8Array[] {
  if (!Number.isFinite(maxBytes) || maxBytes < 4) throw new WsTextFrameError(`WS TEXT 单帧上限非法: ${maxBytes}`);
  const frames: Uint8Array[] = [];
  for (let offset = 0; offset < bytes.length;) {
    const end = utf8SafeEnd(bytes, offset, offset + Math.floor(maxBytes));
    frames.push(bytes.subarray(offset, end));
    offset = end;
  }
  return frames;
}
