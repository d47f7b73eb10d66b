import { decodeRuntimeOutput } from '#shared/lib/decode-runtime-output';

/** How much of one file's text or changes is read. */
export const FILE_LIMIT = 2 * 1024 * 1024;
const LINE_FEED = 0x0a;

/** Decodes at most `FILE_LIMIT` bytes. Cuts at a line end: a partial character would break encoding detection. */
export function decodeStart(bytes: Uint8Array, isCut = bytes.length > FILE_LIMIT): { text: string; isCut: boolean } {
  const start = isCut ? bytes.subarray(0, bytes.lastIndexOf(LINE_FEED, FILE_LIMIT - 1) + 1) : bytes;
  return { text: decodeRuntimeOutput(start), isCut };
}
