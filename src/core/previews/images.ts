/**
 * Identifies an image by its bytes, and makes the text of an SVG valid as XML. Detection compares
 * the first 16 bytes with fixed signatures, then reads the brands of an `ftyp` box, and last looks
 * for an `svg` root element. The first step that gives an answer ends the search.
 */
export interface ImageFormat {
  format: 'png' | 'jpeg' | 'gif' | 'webp' | 'bmp' | 'ico' | 'tiff' | 'avif' | 'heif' | 'svg' | 'unknown';
  mime?: string;
}

const UNKNOWN: ImageFormat = { format: 'unknown' };
const HEIF_BRANDS = ['heic', 'heix', 'hevc', 'hevx', 'heim', 'heis', 'mif1', 'msf1'];

/**
 * Matched against latin1 text, where each byte becomes one character, so `\x89` stands for the
 * byte 0x89.
 */
const SIGNATURES: [ImageFormat, RegExp][] = [
  [{ format: 'png', mime: 'image/png' }, /^\x89PNG\r\n\x1a\n/],
  [{ format: 'jpeg', mime: 'image/jpeg' }, /^\xff\xd8\xff/],
  [{ format: 'gif', mime: 'image/gif' }, /^GIF8[79]a/],
  [{ format: 'webp', mime: 'image/webp' }, /^RIFF[\s\S]{4}WEBP/],
  [{ format: 'bmp', mime: 'image/bmp' }, /^BM/],
  [{ format: 'ico', mime: 'image/x-icon' }, /^\0\0\x01\0/],
  [{ format: 'tiff', mime: 'image/tiff' }, /^(?:II\*\0|MM\0\*)/],
];
const HEAD_BYTES = 16;

/** Detects the image format from the content, ignoring the file name. */
export function sniffImageFormat(bytes: Buffer): ImageFormat {
  const head = bytes.toString('latin1', 0, HEAD_BYTES);
  const signed = SIGNATURES.find(([, signature]) => signature.test(head));
  if (signed) return signed[0];
  const contained = sniffIsoBmff(bytes);
  if (contained) return contained;
  return looksLikeSvg(bytes) ? { format: 'svg', mime: 'image/svg+xml' } : UNKNOWN;
}

/** Reads the brands in the leading `ftyp` box. Returns undefined if there is none. */
function sniffIsoBmff(bytes: Buffer): ImageFormat | undefined {
  if (bytes.length < 12 || bytes.toString('latin1', 4, 8) !== 'ftyp') return undefined;
  const boxSize = bytes.readUInt32BE(0);
  // A size below 16 leaves no room for further brands, so the whole buffer is scanned instead.
  // With size 24, brands are read at 8, 16 and 20; bytes 12 to 15 hold the minor version.
  const end = boxSize >= 16 ? Math.min(boxSize, bytes.length) : bytes.length;
  const brands = [bytes.toString('latin1', 8, 12)];
  for (let at = 16; at + 4 <= end; at += 4) brands.push(bytes.toString('latin1', at, at + 4));
  // Checked first, because AVIF files often list `mif1` too.
  if (brands.includes('avif') || brands.includes('avis')) return { format: 'avif', mime: 'image/avif' };
  return brands.some((brand) => HEIF_BRANDS.includes(brand)) ? { format: 'heif', mime: 'image/heif' } : UNKNOWN;
}

const PROLOGUE_BYTES = 4096;

/** Matches one XML declaration, comment or doctype before the root element. */
const PROLOGUE = /^\s*(?:<\?[\s\S]*?\?>|<!--[\s\S]*?-->|<!DOCTYPE[^>[]*(?:\[[^\]]*\])?\s*>)/i;

function looksLikeSvg(bytes: Buffer): boolean {
  let text = bytes.toString('utf8', 0, PROLOGUE_BYTES).replace(/^\ufeff/, '');
  // Each match removes characters, so the loop ends. A comment cut off at 4096 bytes doesn't match
  // and stays.
  while (PROLOGUE.test(text)) text = text.replace(PROLOGUE, '');
  return /^\s*<(?:\w+:)?svg[\s>/]/i.test(text);
}

const ENTITIES: Record<string, number> = {
  nbsp: 160,
  ensp: 8194,
  emsp: 8195,
  thinsp: 8201,
  ndash: 8211,
  mdash: 8212,
  lsquo: 8216,
  rsquo: 8217,
  ldquo: 8220,
  rdquo: 8221,
  middot: 183,
  bull: 8226,
  copy: 169,
  reg: 174,
  trade: 8482,
  hellip: 8230,
};

/** Replaces named HTML entities, which are invalid in XML, with numeric ones. */
export function sanitizeSvgXml(text: string): string {
  return text.replace(/^\ufeff/, '').replaceAll(/&(\w+);/g, (whole, name: string) => {
    // `hasOwn` keeps names such as `constructor` from finding inherited members. `&amp;` isn't
    // listed and stays.
    const code = Object.hasOwn(ENTITIES, name.toLowerCase()) ? ENTITIES[name.toLowerCase()] : undefined;
    return code ? `&#${code};` : whole;
  });
}
