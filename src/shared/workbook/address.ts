/**
 * Converts between spreadsheet addresses such as "B2" and numbers that count from 1. The match
 * functions return undefined for text they can't accept, and their decode and parse counterparts
 * throw instead. Ranges must lie within these sheet limits, but a single address is checked only
 * by isInsideSheet.
 */
export const MAX_ROWS = 1_048_576;
export const MAX_COLUMNS = 16_384;

/** Rows and columns count from 1. */
export interface CellAddress {
  row: number;
  column: number;
}

/** Includes all four edges. */
export interface CellRange {
  top: number;
  left: number;
  bottom: number;
  right: number;
}

export function matchCellAddress(text: string): CellAddress | undefined {
  const match = /^\$?([a-z]+)\$?(\d+)$/i.exec(text);
  if (!match) return undefined;
  let column = 0;
  // Letters are digits from 1 to 26, so "AB" is 1 * 26 + 2 = 28.
  for (const letter of match[1]!.toUpperCase()) column = column * 26 + letter.charCodeAt(0) - 64;
  return { row: Number(match[2]), column };
}

export function decodeCellAddress(text: string): CellAddress {
  const address = matchCellAddress(text);
  if (!address) throw new Error(`Invalid spreadsheet cell address: ${text}`);
  return address;
}

export function isInsideSheet({ row, column }: CellAddress): boolean {
  // The column needs no lower bound for a matched address, because one letter already gives at
  // least 1.
  return row >= 1 && row <= MAX_ROWS && column <= MAX_COLUMNS;
}

export function matchCellRange(text: string): CellRange | undefined {
  const corners = text.trim().split(':').map(matchCellAddress);
  // For a single cell both corners are the same, so "B2" is a range of one cell.
  const [first, last] = [corners[0], corners.at(-1)];
  if (corners.length > 2 || !first || !last || !isInsideSheet(first) || !isInsideSheet(last)) return undefined;
  // Reversed corners such as "B2:A1" are refused, not swapped.
  if (last.row < first.row || last.column < first.column) return undefined;
  return { top: first.row, left: first.column, bottom: last.row, right: last.column };
}

export function parseCellRange(text: string): CellRange {
  const range = matchCellRange(text);
  if (!range) throw new Error(`Invalid spreadsheet range: ${text}`);
  return range;
}

export function columnLabel(column: number): string {
  if (!Number.isInteger(column) || column < 1) throw new RangeError('Column index must be a positive integer');
  let label = '';
  // Subtracting 1 makes up for the missing zero digit: 28 gives "B" and leaves 1, which gives "A",
  // so the label is "AB".
  for (let rest = column; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    label = String.fromCharCode(65 + ((rest - 1) % 26)) + label;
  }
  return label;
}
