import { type CellRange, MAX_COLUMNS, MAX_ROWS, columnLabel, matchCellRange } from '../address.ts';
import { LITERAL } from '../formulas/shift-formula.ts';
import type { LinkedSheet } from '../model.ts';

const CELL = String.raw`\$?[A-Z]{1,3}\$?\d+`;
/** `A1`, `A1:B2`, `A:B` or `1:2`. */
export const CELLS = String.raw`${CELL}(?::${CELL})?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+`;
/** `[1]Sales!A1` or `'[1]Sales 2026'!A1:B9`. */
const LINK = new RegExp(
  String.raw`(?:'\[(\d+)\]((?:[^']|'')+)'|\[(\d+)\]([\p{L}\d_.]+))!(${CELLS})(?![\p{L}\d_.(:])|${LITERAL}`,
  'gu',
);

/** The engine reads the copies as further sheets, since it would look for "[1]" among other open workbooks. */
export const linkedSheetName = ({ book, name }: LinkedSheet) => `ZARN.${book}.${name}`;

/** Lets a formula read the copies of cells in other workbooks. A link without a copy stays as it is. */
export function toLinkedCells(formula: string, sheets: readonly LinkedSheet[]): string {
  if (sheets.length === 0 || !formula.includes('[')) return formula;
  return formula.replace(LINK, (link, book1?: string, quoted?: string, book2?: string, plain?: string, cells = '') => {
    const name = (quoted?.replaceAll("''", "'") ?? plain)?.toLowerCase();
    const book = Number(book1 ?? book2);
    const sheet = sheets.find((each) => each.book === book && each.name.toLowerCase() === name);
    return sheet && hasCopy(sheet, cells) ? `'${linkedSheetName(sheet).replaceAll("'", "''")}'!${cells}` : link;
  });
}

export function rangeOfCells(reference: string): CellRange | undefined {
  const cells = reference
    .replaceAll('$', '')
    .replace(/^([A-Z]+):([A-Z]+)$/, (_, left, right) => `${left}1:${right}${MAX_ROWS}`)
    .replace(/^(\d+):(\d+)$/, (_, top, bottom) => `A${top}:${columnLabel(MAX_COLUMNS)}${bottom}`);
  return matchCellRange(cells);
}

function hasCopy({ rows }: LinkedSheet, reference: string): boolean {
  const range = rangeOfCells(reference);
  if (!range) return false;
  for (const { index, cells: row } of rows.values()) {
    const isInside = index >= range.top && index <= range.bottom;
    if (isInside && row.some(({ column }) => column >= range.left && column <= range.right)) return true;
  }
  return false;
}
