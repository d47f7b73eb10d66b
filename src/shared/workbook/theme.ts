import { streamXml } from '../files/xml-stream.ts';
import type { Workbook } from './model.ts';

/** Six upper-case hex digits for each theme colour index. */
export type ThemePalette = readonly string[];

/** Cell colours number the light colour of each pair first, unlike the theme file. */
const THEME_COLOR_NAMES = 'lt1 dk1 lt2 dk2 accent1 accent2 accent3 accent4 accent5 accent6 hlink folHlink'.split(' ');
const DEFAULT_THEME_COLORS =
  'FFFFFF 000000 E7E6E6 44546A 4472C4 ED7D31 A5A5A5 FFC000 5B9BD5 70AD47 0563C1 954F72'.split(' ');

export const isHexColor = (text: string | undefined): text is string => /^[\da-f]{6}$/i.test(text ?? '');

export function parseThemePalette({ themeXml }: Pick<Workbook, 'themeXml'>): ThemePalette {
  const palette = [...DEFAULT_THEME_COLORS];
  if (!themeXml) return palette;
  streamXml(themeXml, {
    open(name, attributes, parents) {
      const color = name === 'srgbClr' ? attributes.val : name === 'sysClr' ? attributes.lastClr : undefined;
      // A theme may list further colour schemes that it doesn't use.
      if (!isHexColor(color) || parents.includes('extraClrScheme')) return;
      const index = THEME_COLOR_NAMES.findIndex((slot) => parents.includes(slot));
      if (index >= 0) palette[index] = color.toUpperCase();
    },
  });
  return palette;
}

/** The names that drawings use for the colours before the accents. */
const DRAWING_NAMES = ['bg1', 'tx1', 'bg2', 'tx2'];

/** Reads the colours of a drawing, whose file adjusts them in elements of their own. */
export class DrawingColorReader {
  #base = '';

  constructor(readonly palette: ThemePalette) {}

  /** Returns the colour as it is after this element, if the element names or changes one. */
  open(name: string, val: string | undefined): string | undefined {
    if (name === 'srgbClr') this.#base = isHexColor(val) ? val.toUpperCase() : '';
    else if (name === 'schemeClr') {
      const index = Math.max(
        ...[DRAWING_NAMES, THEME_COLOR_NAMES].map((names) => names.findIndex((each) => each === val)),
      );
      this.#base = this.palette[index] ?? '';
    } else if (name !== 'lumMod' && name !== 'lumOff') return undefined;
    if (!this.#base) return undefined;
    // "lumOff" follows the "lumMod" that leaves room for it.
    const amount = Number(val) / 100_000;
    const tint = name === 'lumMod' ? amount - 1 : name === 'lumOff' ? amount : 0;
    return `#${applyTint(this.#base, tint)}`;
  }
}

export function chartAccentColors(palette: ThemePalette): string[] {
  return palette.slice(4, 10).map((color) => `#${color}`);
}

export function colorChannels(hex: string): [red: number, green: number, blue: number] {
  const value = Number.parseInt(hex, 16);
  return [value >> 16, (value >> 8) & 255, value & 255];
}

/** Moves the colour's HSL lightness towards white (tint up to 1) or black (down to -1). Hue and saturation stay. */
export function applyTint(hex: string, tint: number): string {
  const amount = Math.max(-1, Math.min(1, tint));
  if (!amount) return hex.toUpperCase();
  const channels = colorChannels(hex).map((channel) => channel / 255);
  const original = (Math.max(...channels) + Math.min(...channels)) / 2;
  const lightness = amount < 0 ? original * (1 + amount) : original * (1 - amount) + amount;
  // How far the channels may be from the lightness. Black and white leave no room.
  const roomAt = (light: number) => Math.min(light, 1 - light);
  const scale = roomAt(lightness) / (roomAt(original) || 1);
  const toHex = (channel: number) =>
    Math.round((lightness + (channel - original) * scale) * 255)
      .toString(16)
      .padStart(2, '0');
  return channels.map(toHex).join('').toUpperCase();
}
