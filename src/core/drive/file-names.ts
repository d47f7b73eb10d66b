const INVALID_NAME_CHARS = /[<>:"/\\|?*\p{Cc}]/gu;
const WINDOWS_DEVICE = /^(?:con|conin\$|conout\$|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]) *(?:\.|$)/i;
// File systems allow 255 bytes, and a part file adds 43 to the name.
const MAX_STEM = { units: 120, bytes: 180 };
const MAX_EXT = { units: 16, bytes: 24 };

/** Turns a name from outside into a safe file name, which is never empty. */
export function sanitizeFileName(value: unknown): string {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  const name = text
    .trim()
    .replace(INVALID_NAME_CHARS, '_')
    .replace(/^[.\s]+/, '');
  const [stem, extension] = splitFileName(name);
  // Windows drops trailing dots and blanks, so such a name would stand for another file.
  const short = (cut(stem, MAX_STEM) + cut(extension, MAX_EXT)).replace(/[.\s]+$/, '');
  return WINDOWS_DEVICE.test(short) ? `_${short}` : short || 'file';
}

function cut(text: string, max: { units: number; bytes: number }): string {
  const characters = Array.from(text.slice(0, max.units).replace(/[\ud800-\udbff]$/, ''));
  while (Buffer.byteLength(characters.join('')) > max.bytes) characters.pop();
  return characters.join('');
}

/** The extension includes its dot. A leading dot belongs to the stem. */
export function splitFileName(name: string): [stem: string, extension: string] {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
}

/** Matches what `appendNameSuffix` adds to a stem. */
export const NAME_SUFFIX = /^ \(\d+\)$/;

export function appendNameSuffix(name: string, number: number): string {
  const [stem, extension] = splitFileName(name);
  return `${stem} (${number})${extension}`;
}
