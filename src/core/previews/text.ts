import { type DecodedText, decodeText } from '#core/base';

const SAMPLE_BYTES = 4096;

/** Returns undefined for binary data. */
export function decodeTextPreview(bytes: Buffer): DecodedText | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { content: bytes.toString('utf16le') };
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { content: new TextDecoder('utf-16be').decode(bytes) };
  if (looksLikeUtf16Le(bytes)) return { content: bytes.toString('utf16le') };
  return bytes.includes(0) ? undefined : decodeText(bytes);
}

/** In mostly Latin UTF-16LE text, most high bytes are zero and no low byte is. */
function looksLikeUtf16Le(bytes: Buffer): boolean {
  const sample = bytes.subarray(0, SAMPLE_BYTES);
  if (bytes.length % 2 !== 0 || sample.length < 4) return false;
  let high = 0;
  for (let index = 0; index + 1 < sample.length; index += 2) {
    if (sample[index] === 0) return false;
    if (sample[index + 1] === 0) high += 1;
  }
  return high > sample.length / 4;
}
