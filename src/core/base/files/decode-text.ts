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
  const content = withSigns(new TextDecoder(label).decode(bytes), label);
  if (damageOf(content) >= damageOf(utf8)) return { content: utf8 };
  return doubtfulName ? { content, doubtfulEncoding: doubtfulName } : { content };
}

/** Where Windows-1252 differs from Latin-1, from 0x80 on. */
const WINDOWS_SIGNS = '€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ';

/** Some versions of Node read Windows-1252 as Latin-1, which has invisible characters in place of "€" and "–". */
const withSigns = (text: string, label: string) =>
  label === 'windows-1252' ? text.replace(/[\x80-\x9f]/g, (sign) => WINDOWS_SIGNS[sign.charCodeAt(0) - 0x80]!) : text;

const damageOf = (text: string) => text.split('\ufffd').length;

/** A file that is still being written may end in the middle of a character. */
function isCutUtf8(bytes: Buffer): boolean {
  return [1, 2, 3].some((cut) => isUtf8(bytes.subarray(0, -cut)) && !isAscii(bytes.subarray(0, -cut)));
}
