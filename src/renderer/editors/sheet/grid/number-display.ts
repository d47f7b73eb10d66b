import { type IFontCacheItem, SpreadsheetSkeleton } from '@univerjs/preset-sheets-core';
import { type IStyleData, WrapStrategy, isDefaultFormat } from '@univerjs/presets';

interface NumberDisplay {
  /** Replaces the cell's `displayText` if that is a number which is too wide for the column. */
  _applyNumberDisplay(row: number, column: number, cell: IFontCacheItem, style: IStyleData): void;
}

const MAX_DECIMALS = 10;

/** Returns the number with fewer and fewer decimals. */
function* roundedTexts(value: number): Generator<string> {
  for (let decimals = MAX_DECIMALS; decimals >= 0; decimals -= 1) {
    const rounded = String(Number(value.toFixed(decimals)));
    if (rounded === '0' || rounded.includes('e')) return;
    yield rounded;
  }
}

const prototype = SpreadsheetSkeleton.prototype as unknown as NumberDisplay;
// oxlint-disable-next-line no-underscore-dangle -- The grid has no public place for this.
const display = prototype._applyNumberDisplay;

/**
 * A number without a format loses decimals until it fits into its column, as in other spreadsheet programs. The grid
 * would show 131500.5 as "1.3E+05" at once, also where there is just room for all of it.
 */
// oxlint-disable-next-line no-underscore-dangle -- See above.
prototype._applyNumberDisplay = function (row, column, cell, style) {
  const text = cell.displayText ?? '';
  display.call(this, row, column, cell, style);
  const shortened = cell.displayText ?? '';
  if (shortened === text) return;
  const rounded = isDefaultFormat(style.n?.pattern) ? roundedTexts(Number(cell.cellData?.v)) : [];
  // It may touch the left edge, except that a cell with line breaks would break it there.
  const pd = style.tb === WrapStrategy.WRAP ? style.pd : { ...style.pd, l: 0 };
  // With a format, a text that fits stays as it is.
  const tight = { ...style, n: { pattern: '0' }, pd };
  for (const candidate of [text, ...rounded]) {
    cell.displayText = candidate;
    display.call(this, row, column, cell, tight);
    if (cell.displayText === candidate) return;
  }
  cell.displayText = shortened.replace('.E', 'E');
};
