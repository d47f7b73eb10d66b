import { isAscii, isUtf8 } from 'node:buffer';
import { guessOldEncoding } from './old-encoding.ts';

const SAMPLE_BYTES = 4096;

export interface DecodedText {
  content: string;
  /** The name of the encoding if the text may have another one. */
  doubtfulEncoding?: string;
}

/** Returns undefined for binary data. */
export function decodeTextPreview(bytes: Buffer): DecodedText | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return { content: bytes.toString('utf16le') };
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return { content: new TextDecoder('utf-16be').decode(bytes) };
  if (looksLikeUtf16Le(bytes)) return { content: bytes.toString('utf16le') };
  return bytes.includes(0) ? undefined : decodeBytes(bytes);
}

/** Programs on Windows often write the old encoding of their country. It or UTF-8 may have broken characters. */
function decodeBytes(bytes: Buffer): DecodedText {
  const utf8 = bytes.toString('utf8');
  if (isUtf8(bytes) || isCutUtf8(bytes)) return { content: utf8 };
  const { label, doubtfulName } = guessOldEncoding(bytes);
  const content = new TextDecoder(label).decode(bytes);
  if (damageOf(content) >= damageOf(utf8)) return { content: utf8 };
  return doubtfulName ? { content, doubtfulEncoding: doubtfulName } : { content };
}

const damageOf = (text: string) => text.split('\ufffd').length;

/** A file that is still being written may end in the middle of a character. */
function isCutUtf8(bytes: Buffer): boolean {
  return [1, 2, 3].some((cut) => isUtf8(bytes.subarray(0, -cut)) && !isAscii(bytes.subarray(0, -cut)));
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
