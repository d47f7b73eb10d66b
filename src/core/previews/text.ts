import { isAscii, isUtf8 } from 'node:buffer';

const SAMPLE_BYTES = 4096;

/** Returns undefined for binary data. */
export function decodeTextPreview(bytes: Buffer): string | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return bytes.toString('utf16le');
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  if (looksLikeUtf16Le(bytes)) return bytes.toString('utf16le');
  return bytes.includes(0) ? undefined : decodeUtf8OrGbk(bytes);
}

/** Chinese programs on Windows often write GBK, which GB 18030 includes. Either may have broken characters. */
function decodeUtf8OrGbk(bytes: Buffer): string {
  const utf8 = bytes.toString('utf8');
  if (isUtf8(bytes) || isCutUtf8(bytes)) return utf8;
  const gbk = new TextDecoder('gb18030').decode(bytes);
  return damageOf(gbk) < damageOf(utf8) ? gbk : utf8;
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
