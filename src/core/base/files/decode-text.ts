import { isAscii, isUtf8 } from 'node:buffer';
import { guessOldEncoding } from './old-encoding.ts';

export interface DecodedText {
  content: string;
  /** The name of the encoding if the text may have another one. */
  doubtfulEncoding?: string;
}

/**
 * Decodes the text of a file. Programs on Windows often write the old encoding of their country. It or UTF-8 may have
 * broken characters.
 */
export function decodeText(bytes: Buffer): DecodedText {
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
