import { isUtf8 } from 'node:buffer';
import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';

/** Creates a streaming decoder that buffers a character split across two chunks. */
export function createOutputDecoder(): (chunk: Buffer) => string {
  let rest = Buffer.alloc(0);
  return (chunk) => {
    const bytes = Buffer.concat([rest, chunk]);
    const cut = bytes.length - incompleteTailLength(bytes);
    // In GB 18030, the same bytes can be the end of a whole character.
    const end = isUtf8(bytes.subarray(0, cut)) ? cut : bytes.length;
    rest = bytes.subarray(end);
    return decodeRuntimeOutput(bytes.subarray(0, end));
  };
}

/** Returns the length of the incomplete UTF-8 sequence at the end, or 0. */
function incompleteTailLength(bytes: Buffer): number {
  for (let length = 1; length <= Math.min(3, bytes.length); length += 1) {
    const byte = bytes[bytes.length - length]!;
    // Continuation bytes start with the bits 10.
    if (byte >> 6 === 0b10) continue;
    const needed = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1;
    return needed > length ? length : 0;
  }
  return 0;
}
