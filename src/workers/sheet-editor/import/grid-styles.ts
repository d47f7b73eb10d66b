import type { Border } from 'exceljs';
import {
  BASELINES,
  BORDER_SIDES,
  BORDER_STYLES,
  DOUBLE_UNDERLINE,
  type GridStyle,
  HORIZONTAL,
  VERTICAL,
  WRAP,
} from '#shared/workbook/grid/records';
import type { CellColor, CellStyle } from '#shared/workbook/model';
import { withCommonNotation } from '#shared/workbook/number-format';
import type { ThemePalette } from '#shared/workbook/theme';
import { resolveColor } from '../../spreadsheet/colors.ts';

const codeOf = (names: readonly unknown[], name: string | undefined) =>
  name && names.includes(name) ? names.indexOf(name) : undefined;

/** Converts the file's styles, and gives equal ones the same key. */
export class GridStyles {
  readonly styles: Record<string, GridStyle> = {};
  readonly #keys = new Map<string, string | undefined>([['{}', undefined]]);
  readonly #palette: ThemePalette;

  constructor(palette: ThemePalette) {
    this.#palette = palette;
  }

  keyOf(source: CellStyle, numberFormat?: string): string | undefined {
    const style = this.#convert(source, numberFormat);
    const json = JSON.stringify(style);
    if (!this.#keys.has(json)) {
      const key = `s${this.#keys.size}`;
      this.#keys.set(json, key);
      this.styles[key] = JSON.parse(json) as GridStyle;
    }
    return this.#keys.get(json);
  }

  #color(color: CellColor | undefined) {
    const rgb = resolveColor(color, this.#palette);
    return rgb ? { rgb } : undefined;
  }

  #convert({ font = {}, fill, alignment = {}, border = {} }: CellStyle, pattern: string | undefined): GridStyle {
    const { horizontal, vertical, textRotation } = alignment;
    const side = (line: Partial<Border> | undefined) => {
      const s = codeOf(BORDER_STYLES, line?.style);
      return s ? { s, cl: this.#color(line?.color) ?? { rgb: '#000000' } } : undefined;
    };
    const sides = [
      ...Object.entries(BORDER_SIDES).map(([key, name]) => [key, side(border[name])]),
      ['tl_br', border.diagonal?.down && side(border.diagonal)],
      ['bl_tr', border.diagonal?.up && side(border.diagonal)],
    ].filter(([, line]) => line);
    const isDouble = String(font.underline).startsWith('double');
    return {
      ff: font.name,
      fs: font.size,
      bl: font.bold ? 1 : undefined,
      it: font.italic ? 1 : undefined,
      ul:
        font.underline && font.underline !== 'none' ? { s: 1, t: isDouble ? DOUBLE_UNDERLINE : undefined } : undefined,
      st: font.strike ? { s: 1 } : undefined,
      va: codeOf(BASELINES, font.vertAlign),
      cl: this.#color(font.color),
      bg: this.#color(
        fill?.type === 'gradient' ? fill.stops[0]?.color : fill?.pattern === 'solid' ? fill.fgColor : undefined,
      ),
      bd: sides.length > 0 ? (Object.fromEntries(sides) as GridStyle['bd']) : undefined,
      n: pattern && pattern !== 'General' ? { pattern: withCommonNotation(pattern) } : undefined,
      ht: codeOf(HORIZONTAL, horizontal === 'centerContinuous' ? 'center' : horizontal),
      vt: codeOf(VERTICAL, vertical === 'middle' ? 'center' : vertical),
      tb: alignment.wrapText ? WRAP : undefined,
      stf: alignment.shrinkToFit ? 1 : undefined,
      tr: textRotation === 'vertical' ? { a: 0, v: 1 } : textRotation ? { a: -textRotation } : undefined,
    };
  }
}
