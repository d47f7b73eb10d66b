/**
 * Reduces CSS colors to six hex digits without "#", and reads their alpha as a separate number.
 * `normalizeHex` does the parsing, and the other converters go through it. Decimal channels above
 * 255 are capped.
 */
const channelsToHex = (channels: string[]) =>
  channels.map((channel) => Math.min(255, Number(channel)).toString(16).padStart(2, '0').toUpperCase()).join('');

/** Returns six upper-case hex digits, or else the fallback as it is. */
export function normalizeHex(color: string | undefined, fallback: string): string {
  const text = (color ?? '').trim().replace(/^#/, '').toUpperCase();
  if (/^[\dA-F]{3}$/.test(text)) return text.replace(/./g, '$&$&');
  if (/^[\dA-F]{6}(?:[\dA-F]{2})?$/.test(text)) return text.slice(0, 6);
  const channels = /^RGBA?\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)/.exec(text);
  return channels ? channelsToHex(channels.slice(1)) : fallback;
}

/** Always returns six upper-case hex digits. */
export function cssColorToHex(color: string | undefined, fallback = '000000'): string {
  // A fallback that isn't six or eight hex digits becomes black, or else `normalizeHex` would
  // return it as it is.
  const usable = /^#?([\da-f]{6})(?:[\da-f]{2})?$/i.exec(fallback.trim())?.[1] ?? '000000';
  return normalizeHex(color, usable.toUpperCase());
}

export function parseColorWithAlpha(color: string): { hex: string; alpha: number } {
  const hex = cssColorToHex(color);
  const decimal = /^rgba?\(\s*\d+\s*,\s*\d+\s*,\s*\d+\s*,\s*([\d.]+)\s*\)$/i.exec(color.trim())?.[1];
  // `decimal` is a string, so "0" passes the check and gives alpha 0.
  if (decimal) return { hex, alpha: Math.min(1, Number.parseFloat(decimal) || 0) };
  const digits = /^#?[\da-f]{6}([\da-f]{2})$/i.exec(color.trim())?.[1];
  // "#00000080" gives 128 / 255, rounded to 0.502.
  return { hex, alpha: digits ? Math.round((Number.parseInt(digits, 16) / 255) * 1000) / 1000 : 1 };
}

export const isNoFill = (fill: string) => ['', 'transparent', 'none'].includes(fill.trim().toLowerCase());
