import { type IFontCacheItem, SpreadsheetSkeleton } from '@univerjs/preset-sheets-core';
import { type IStyleData, isDefaultFormat } from '@univerjs/presets';

interface NumberDisplay {
  /** Sets the cell's `displayText`. */
  _applyNumberDisplay(row: number, column: number, cell: IFontCacheItem, style: IStyleData): void;
}

const MAX_DECIMALS = 10;
/** In place of a number that is too wide: fewer digits with an exponent, or "###". */
const SHORTENED = /E|#/;

const prototype = SpreadsheetSkeleton.prototype as unknown as NumberDisplay;
// oxlint-disable-next-line no-underscore-dangle -- The grid has no public place for this.
const display = prototype._applyNumberDisplay;

/**
 * A number without a format loses decimals until it fits into its column, as in other spreadsheet programs. The grid
 * would show 131500.5 as "1.3E+05" at once, also where there is just room for all of it.
 */
// oxlint-disable-next-line no-underscore-dangle -- See above.
prototype._applyNumberDisplay = function (row, column, cell, style) {
  display.call(this, row, column, cell, style);
  const shortened = cell.displayText ?? '';
  const value = Number(cell.cellData?.v);
  if (!SHORTENED.test(shortened) || !isDefaultFormat(style.n?.pattern) || !Number.isFinite(value)) return;
  // With a format, a text that fits stays as it is. It may touch the left edge.
  const tight = { ...style, n: { pattern: '0' }, pd: { ...style.pd, l: 0 } };
  for (let decimals = MAX_DECIMALS; decimals >= 0; decimals -= 1) {
    const rounded = String(Number(value.toFixed(decimals)));
    if (rounded === '0' || rounded.includes('e')) break;
    cell.displayText = rounded;
    display.call(this, row, column, cell, tight);
    if (cell.displayText === rounded) return;
  }
  cell.displayText = shortened.replace('.E', 'E');
};
