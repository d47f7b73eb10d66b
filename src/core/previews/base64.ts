import { setImmediate } from 'node:timers/promises';

/** A multiple of 3, so that only the last slice is padded. */
const SLICE_BYTES = 3 * 512 * 1024;

/** Encodes in slices, because a large video would block the core for up to a second. */
export async function toBase64(bytes: Buffer): Promise<string> {
  let text = '';
  for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
    if (at > 0) await setImmediate();
    text += bytes.toString('base64', at, at + SLICE_BYTES);
  }
  return text;
}
