import { MAX_COLUMNS, MAX_ROWS, columnLabel, decodeCellAddress, isInsideSheet, matchCellAddress } from '../address.ts';

/** Texts, quoted sheet names and table columns, whose content only looks like a formula. */
export const LITERAL = String.raw`"[^"]*"|'[^']*'|\[(?:[^[\]]|\[[^\]]*\])*\]`;
const CELL = String.raw`\$?[A-Z]{1,3}\$?\d+`;
const REFERENCE = new RegExp(
  String.raw`${LITERAL}|(?<![\p{L}\d_.])(${CELL}(?::${CELL})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\d_.(!\[])`,
  'giu',
);
const LINES = /\$?(?:[A-Z]+|\d+)/gi;

/** What would be before the first line of a sheet is counted from its last one. */
const wrap = (line: number, count: number) => ((line + count - 1) % count) + 1;

/** `YTD2024` would be to the right of the last column, and `D20240101` below the last row. */
export function isName(reference: string): boolean {
  const cell = matchCellAddress(reference);
  return cell !== undefined && !isInsideSheet(cell);
}

/** Returns the formula as it reads when copied by this many rows and columns. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  const shift = (part: string) => {
    if (part.startsWith('$')) return part;
    if (/\d/.test(part)) return String(wrap(Number(part) + rows, MAX_ROWS));
    return columnLabel(wrap(decodeCellAddress(`${part}1`).column + columns, MAX_COLUMNS));
  };
  // In `YTD2023:B5`, only one end is a name.
  const shiftEnd = (end: string) => (isName(end) ? end : end.replace(LINES, shift));
  return formula.replace(REFERENCE, (token, reference?: string) =>
    reference ? reference.split(':').map(shiftEnd).join(':') : token,
  );
}

function numberOf(line: string): number {
  const label = line.replace('$', '');
  return /\d/.test(label) ? Number(label) : decodeCellAddress(`${label}1`).column;
}

/** `change` gets the first and last column of each range, and its first and last row. */
function changeRanges(formula: string, change: (first: string, last: string) => [first: string, last: string]): string {
  return formula.replace(REFERENCE, (token, reference?: string) => {
    if (!reference?.includes(':')) return token;
    const lines = reference.match(LINES)!;
    const pairs = lines.slice(lines.length / 2).map((last, index) => change(lines[index]!, last));
    return [0, 1].map((end) => pairs.map((pair) => pair[end]).join('')).join(':');
  });
}

/**
 * Turns `B$5:B1` into `B1:B$5`. Copied to other rows, the two mean different cells. Without a single "$", they don't, and
 * `=== 14:05 ===` is no formula.
 */
export const orderRanges = (formula: string): string =>
  changeRanges(formula, (first, last) => {
    const isMixed = first.startsWith('$') !== last.startsWith('$');
    return isMixed && numberOf(first) > numberOf(last) ? [last, first] : [first, last];
  });

/**
 * When a row is inserted or the formula is copied, `A2:A1048576` would become `A3:A1048577`, which other programs can't
 * read. `inserted` are the new cells, counted from 0.
 */
export const endWithSheet = (formula: string, inserted?: { startRow: number; startColumn: number }): string =>
  changeRanges(formula, (first, last) => {
    const isRow = /\d/.test(last);
    const count = isRow ? MAX_ROWS : MAX_COLUMNS;
    const excess = numberOf(last) - count;
    // `YTD2023:YTD2024` are names.
    if (excess <= 0 || numberOf(first) > count) return [first, last];
    const moveTo = (line: string, target: number) =>
      line.replace(/[^$]+/, isRow ? String(target) : columnLabel(target));
    // A range that had all rows still has them.
    const isWhole = inserted?.[isRow ? 'startRow' : 'startColumn'] === 0 && numberOf(first) === excess + 1;
    return [isWhole ? moveTo(first, 1) : first, moveTo(last, count)];
  });
