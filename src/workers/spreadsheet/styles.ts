import type { Border } from 'exceljs';
import { officeFontStack } from '#shared/files/office-fonts';
import type { CellStyle } from '#shared/workbook/model';
import type { PreviewStyle } from '#shared/workbook/preview-model';
import type { ThemePalette } from '#shared/workbook/theme';
import { resolveColor } from './colors.ts';
import { pointsToPixels } from './units.ts';

const HORIZONTAL = new Map([
  ['center', 'center'],
  ['centerContinuous', 'center'],
  ['right', 'flex-end'],
  ['distributed', 'space-between'],
]);
const BORDER_LINES = new Map([
  ['hair', '1px dotted'],
  ['dotted', '1px dotted'],
  ['thin', '1px solid'],
  ['dashed', '1px dashed'],
  ['double', '2px double'],
  ['thick', '3px solid'],
]);

export function styleToCss({ font, fill, alignment, border }: CellStyle, palette: ThemePalette): PreviewStyle {
  const css: PreviewStyle = {};
  applyFont(css, font, palette);
  applyFill(css, fill, palette);
  applyAlignment(css, alignment);
  applyBorder(css, 'Top', border?.top, palette);
  applyBorder(css, 'Right', border?.right, palette);
  applyBorder(css, 'Bottom', border?.bottom, palette);
  applyBorder(css, 'Left', border?.left, palette);
  return css;
}

function applyFont(css: PreviewStyle, font: CellStyle['font'], palette: ThemePalette): void {
  if (!font) return;
  if (font.name) css.fontFamily = officeFontStack(font.name);
  if (font.size) Object.assign(css, { fontSize: `${pointsToPixels(font.size)}px`, lineHeight: 'normal' });
  if (font.bold) css.fontWeight = 700;
  if (font.italic) css.fontStyle = 'italic';
  const color = resolveColor(font.color, palette);
  if (color) css.color = color;
  const lines = [font.underline && font.underline !== 'none' && 'underline', font.strike && 'line-through'];
  if (lines.some(Boolean)) css.textDecorationLine = lines.filter(Boolean).join(' ');
  if (font.underline === 'double' || font.underline === 'doubleAccounting') css.textDecorationStyle = 'double';
  if (font.vertAlign === 'superscript') css.verticalAlign = 'super';
  if (font.vertAlign === 'subscript') css.verticalAlign = 'sub';
}

function applyFill(css: PreviewStyle, fill: CellStyle['fill'], palette: ThemePalette): void {
  if (fill?.type === 'pattern' && fill.pattern !== 'none') {
    const foreground = resolveColor(fill.fgColor, palette);
    const background = fill.pattern === 'solid' ? foreground : resolveColor(fill.bgColor, palette);
    if (background) css.backgroundColor = background;
    if (foreground && fill.pattern !== 'solid') {
      css.backgroundImage = `repeating-linear-gradient(45deg, ${foreground} 0 1px, transparent 1px 4px)`;
    }
  } else if (fill?.type === 'gradient') {
    const stops = fill.stops
      .flatMap(({ color, position }) => {
        const resolved = resolveColor(color, palette);
        return resolved ? `${resolved} ${Math.round(position * 10_000) / 100}%` : [];
      })
      .join(', ');
    if (!stops) return;
    // The file leaves out the kind and the angle of a gradient that runs from left to right.
    css.backgroundImage =
      fill.gradient === 'path'
        ? `radial-gradient(circle at ${fill.center.left * 100}% ${fill.center.top * 100}%, ${stops})`
        : `linear-gradient(${(fill.degree || 0) + 90}deg, ${stops})`;
  }
}

function applyAlignment(css: PreviewStyle, alignment: CellStyle['alignment']): void {
  if (!alignment) return;
  const { horizontal, vertical, wrapText, indent, readingOrder, textRotation } = alignment;
  if (horizontal) css.justifyContent = HORIZONTAL.get(horizontal) ?? 'flex-start';
  if (horizontal === 'justify') css.textAlign = 'justify';
  if (vertical) css.alignItems = vertical === 'top' ? 'flex-start' : vertical === 'middle' ? 'center' : 'flex-end';
  if (wrapText) Object.assign(css, { whiteSpace: 'normal', overflowWrap: 'anywhere' });
  if (indent) css.paddingLeft = `${8 + 9 * indent}px`;
  if (readingOrder === 'rtl') css.direction = 'rtl';
  if (textRotation) css.textRotation = textRotation;
}

function applyBorder(
  css: PreviewStyle,
  side: string,
  border: Partial<Border> | undefined,
  palette: ThemePalette,
): void {
  const style: string | undefined = border?.style;
  if (!style || style === 'none') return;
  const line = BORDER_LINES.get(style) ?? (/dash/i.test(style) ? '2px dashed' : '2px solid');
  css[`border${side}`] = `${line} ${resolveColor(border?.color, palette) ?? '#000000'}`;
}
