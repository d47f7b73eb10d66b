import type { CellStyle } from '#shared/workbook/model';
import type { PreviewStyle } from '#shared/workbook/preview-model';
import type { ThemePalette } from '#shared/workbook/theme';
import { styleToCss } from './styles.ts';

/** Gives equal styles the same id. Id 0 is the empty style. */
export class StyleRegistry {
  readonly styles: PreviewStyle[] = [{}];
  readonly #ids = new Map([['{}', 0]]);
  readonly #converted = new Map<CellStyle, number>();
  readonly #palette: ThemePalette;

  constructor(palette: ThemePalette) {
    this.#palette = palette;
  }

  add(style: PreviewStyle): number {
    const key = JSON.stringify(style);
    if (!this.#ids.has(key)) this.#ids.set(key, this.styles.push(style) - 1);
    return this.#ids.get(key)!;
  }

  /** Cells with the same format share one record, which is converted only once. */
  addCellStyle(style: CellStyle): number {
    if (!style.font && !style.fill && !style.alignment && !style.border) return 0;
    if (!this.#converted.has(style)) this.#converted.set(style, this.add(styleToCss(style, this.#palette)));
    return this.#converted.get(style)!;
  }

  overlay(id: number, properties: PreviewStyle): number {
    return this.add({ ...this.styles[id], ...properties });
  }
}
