import { type CellRange, columnLabel, matchCellRange } from '../address.ts';
import { type List, type Place, type Table, isIn } from './table-references.ts';

/** Leaves out references to other files and to several sheets, such as `[1]S1!A1:A2` and `S1:S3!A1:A2`. */
const RANGE =
  /"[^"]*"|(?<![\p{L}\d_.$!:\]])('(?:[^']|'')*'!|[\p{L}\d_.]+!)?(\$?[A-Z]{1,3})(\$?\d+):(\$?[A-Z]{1,3})(\$?\d+)/gu;
const CELL = String.raw`('(?:[^']|'')*'!|[\p{L}\d_.]+!)?(\$[A-Z]{1,3}\$)(\d+)`;
const CELLS = new RegExp(`(?<=[(,*])${CELL}(?=[,*)])`, 'gu');
/** In a table with a single row, `Orders[Amount]` is one cell. In these calls, it can only mean the whole column. */
const COLUMN_CALLS = new RegExp(
  String.raw`\b(?:(?:SUM|COUNTA?|AVERAGE|MAX|MIN|SUBTOTAL)\((?:\d+,)?${CELL}|(?:SUMPRODUCT|(?:SUM|COUNT|AVERAGE)IFS?)\(${CELL}(?:[,*](?:"[^"]*"|[^"()])*)?)\)`,
  'giu',
);

/**
 * Makes ranges that cover a table's data include rows that were inserted between its header and its totals. Only those
 * at the edges of the data need that. Takes a formula whose references have already moved down, and the tables of the
 * sheet as they were before.
 */
export function growTables(
  formula: string,
  place: Place,
  tables: readonly Table[],
  row: number,
  count: number,
): string {
  let result = formula;
  for (const { sheetName, range, columns, headerRows, totalRows } of tables) {
    const [first, last] = [range.top + headerRows, range.bottom - totalRows];
    const isAtTop = headerRows > 0 && row === first;
    if (!isAtTop && !(totalRows > 0 && row === last + 1)) continue;
    const moved = isAtTop ? count : 0;
    if (first === last) {
      // A cell beside the table may hold what SUMIF looks for.
      const labels = columns.map((_, index) => `$${columnLabel(range.left + index)}$`);
      const growCell = (token: string, prefix = '', column = '', line = '') =>
        Number(line) === first + moved && labels.includes(column) && sheetOf(prefix, place.sheetName) === sheetName
          ? `${prefix}${column}${first}:${column}${last + count}`
          : token;
      result = result.replace(COLUMN_CALLS, (call) => call.replace(CELLS, growCell));
    }
    result = growRanges(result, place, tables, { sheetName, isRow: true, first, last, isAtStart: isAtTop, count });
  }
  return result;
}

/**
 * Makes ranges that cover a list include rows or columns that were inserted between it and its totals. The lists are
 * without their totals, as they were before, and end at the same row or column.
 */
export function growLists(formula: string, place: Place, lists: readonly List[], isRow: boolean, count: number) {
  // Another list beside these may have a subtotal or moving average that ends at the same row.
  if (!refersTo(lists, formula, place)) return formula;
  const startOf = ({ range }: List) => (isRow ? range.top : range.left);
  // A sheet of payslips has a list for each person, too many to go through the formula for each.
  const { sheetName, range } = lists.reduce((shortest, list) => (startOf(list) > startOf(shortest) ? list : shortest));
  const [first, last] = spanOf(range, isRow);
  return growRanges(formula, place, lists, { sheetName, isRow, first, last, isAtStart: false, count });
}

const refersTo = (lists: readonly List[], formula: string, place: Place): boolean =>
  Array.from(formula.matchAll(RANGE)).some(([token, prefix = '', left]) => {
    const found = left && matchCellRange(token.slice(prefix.length));
    if (!found) return false;
    const sheet = sheetOf(prefix, place.sheetName);
    return lists.some(({ sheetName, range }) => {
      const isBeside = found.right < range.left || found.left > range.right;
      return sheetName === sheet && !isBeside && found.top <= range.bottom && found.bottom >= range.top;
    });
  });

/** Rows or columns that were inserted at an edge of a list. */
interface Growth {
  sheetName: string;
  isRow: boolean;
  /** Those of the list as it was before. */
  first: number;
  last: number;
  isAtStart: boolean;
  count: number;
}

/** Matches up to an argument of a call that multiplies or joins what is in a row, such as quantity and price. */
const ROW_CALL = /\b(?:PRODUCT|CONCAT|TEXTJOIN)\([^()]*$/i;

/** The ranges may lie beside the list, since SUMIFS needs ranges of the same size. */
function growRanges(formula: string, place: Place, lists: readonly List[], growth: Growth): string {
  const { sheetName, isRow, first, last, isAtStart, count } = growth;
  const moved = isAtStart ? count : 0;
  const own = (isRow ? place.row : place.column) === last ? lists.find((each) => isIn(each, place)) : undefined;
  return formula.replace(RANGE, (token: string, prefix = '', left = '', top = '', right = '', bottom = '', at = 0) => {
    const range = left && matchCellRange(token.slice(prefix.length));
    if (!range || sheetOf(prefix, place.sheetName) !== sheetName) return token;
    const [start, end] = spanOf(range, isRow);
    // A total may go on below a table, because rows were inserted there.
    const isWhole = isAtStart ? start === first + moved && end >= last + moved : start <= first && end === last;
    if (!isWhole) return token;
    const [lock, endLock] = (isRow ? [top, bottom] : [left, right]).map((edge) => (edge.startsWith('$') ? '$' : ''));
    // `C$2:C5` is a running total, and `C2:E2` belongs to a formula in that row. In a list's last row, a range of the
    // same list without "$" is a running total or a moving average.
    const cell = { sheetName, row: range.top, column: range.left, [isRow ? 'row' : 'column']: last };
    const isOwn = own && isIn(own, cell);
    if (lock !== endLock || (!lock && (isOwn || start === end))) return token;
    // A column that is inserted between the price and the amount isn't another factor.
    if (!isRow && ROW_CALL.test(formula.slice(0, at))) return token;
    const [from, to] = (isAtStart ? [first, end] : [start, last + count]).map(
      (line) => `${lock}${isRow ? line : columnLabel(line)}`,
    );
    return prefix + (isRow ? `${left}${from}:${right}${to}` : `${from}${top}:${to}${bottom}`);
  });
}

export const spanOf = ({ top, left, bottom, right }: CellRange, isRow: boolean): [first: number, last: number] =>
  isRow ? [top, bottom] : [left, right];

const sheetOf = (prefix: string, ownSheet: string) =>
  prefix
    ? prefix
        .slice(0, -1)
        .replace(/^'(.*)'$/s, '$1')
        .replaceAll("''", "'")
    : ownSheet;
