import { idOf } from '#shared/lib/fields';

const INVALID_NAME_CHARS = /[<>:"/\\|?*\p{Cc}]/gu;
const WINDOWS_DEVICE = /^(?:con|conin\$|conout\$|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]) *(?:\.|$)/i;
// Office programs can't open a Windows path of more than 259 characters. Elsewhere, a name may have 255 bytes.
const MAX_STEM = { units: 120, bytes: process.platform === 'win32' ? Infinity : 220 };
const MAX_EXT = { units: 16, bytes: 24 };

/** Turns any value into a name that is safe on every system, and never empty. */
export function cleanFileName(value: unknown): string {
  const name = (idOf(value) ?? '')
    .replace(INVALID_NAME_CHARS, '_')
    .replace(/^[.\s]+/, '')
    // Windows drops trailing dots and blanks, so such a name would stand for another file.
    .replace(/[.\s]+$/, '');
  return WINDOWS_DEVICE.test(name) ? `_${name}` : name || 'file';
}

/** Like `cleanFileName`, for a file on this computer, whose name can't be as long as one in the cloud. */
export function sanitizeFileName(value: unknown): string {
  const [stem, extension] = splitFileName(cleanFileName(value));
  return (cut(stem, MAX_STEM) + cut(extension, MAX_EXT)).replace(/[.\s]+$/, '');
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
