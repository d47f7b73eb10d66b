/*
 * Turns the colour forms of a workbook into CSS colours and mixes such colours for colour scales.
 * `interpolateColor` reads the strings that `resolveColor` returns, so the two have to agree on
 * their format.
 */
import type { CellColor } from '#shared/workbook/model';
import { type ThemePalette, applyTint, colorChannels } from '#shared/workbook/theme';

const BASIC_COLORS = '000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF';
/**
 * The position is the colour index, 0 to 63, so the order matters. The basic colours fill 0 to 7
 * and again 8 to 15, which makes 10 red.
 */
const INDEXED_COLORS = `${BASIC_COLORS} ${BASIC_COLORS}
  800000 008000 000080 808000 800080 008080 C0C0C0 808080 9999FF 993366 FFFFCC CCFFFF 660066 FF8080 0066CC CCCCFF
  000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF 00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99
  3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696 003366 339966 003300 333300 993300 993366 333399 333333`.split(
  /\s+/,
);

/**
 * An explicit RGB value goes before a theme colour, and that before an index. Without a tint,
 * "80FF0000" has an opacity of 128 / 255 and gives "rgba(255, 0, 0, 0.502)".
 */
export function resolveColor(color: CellColor | undefined, palette: ThemePalette): string | undefined {
  if (!color) return undefined;
  const [, alpha = 'FF', rgb] = /^([\da-f]{2})?([\da-f]{6})$/i.exec(color.argb ?? '') ?? [];
  const base = rgb ?? (color.theme === undefined ? INDEXED_COLORS[color.indexed ?? -1] : palette[color.theme]);
  if (!base) return undefined;
  const hex = applyTint(base, color.tint ?? 0);
  // Many programs write an alpha of 00 for an opaque colour.
  const opacity = Number.parseInt(alpha, 16) / 255 || 1;
  return opacity === 1 ? `#${hex}` : `rgba(${colorChannels(hex).join(', ')}, ${Number(opacity.toFixed(3))})`;
}

/** Takes results of `resolveColor`, and ignores their transparency. */
export function interpolateColor(colors: readonly string[], ratio: number): string {
  const channelsOf = (color: string) =>
    color.startsWith('rgb') ? color.match(/\d+/g)!.slice(0, 3).map(Number) : colorChannels(color.replace('#', ''));
  // With three colours, a ratio of 0.75 gives position 1.5, halfway from the second to the third.
  // `colors` must not be empty.
  const position = Math.max(0, Math.min(1, ratio)) * (colors.length - 1);
  const lower = Math.floor(position);
  const end = channelsOf(colors[Math.min(colors.length - 1, lower + 1)]!);
  const mixed = channelsOf(colors[lower]!).map((start, index) =>
    Math.round(start + (end[index]! - start) * (position - lower)),
  );
  return `rgb(${mixed.join(', ')})`;
}
