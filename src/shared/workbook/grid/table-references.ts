import { type CellRange, columnLabel, matchCellRange } from '../address.ts';

export interface List {
  sheetName: string;
  range: CellRange;
}

/** A named table of a sheet, such as `Orders`. */
export interface Table extends List {
  name: string;
  /** With brackets, as formulas name them. */
  columns: string[];
  headerRows: number;
  totalRows: number;
}

export interface Place {
  sheetName: string;
  row: number;
  column: number;
}

/** One entry of a table reference, such as "[Amount]" or "[#Totals]". */
export const TABLE_ITEM = String.raw`\[(?:'.|[^[\]'])*\]`;
const ITEMS = String.raw`(\[(?:'.|[^[\]']|${TABLE_ITEM})*\])`;
const NAME = String.raw`[\p{L}\d_.\\]`;
/** Matches the table's name and the rest, as in `Orders[[#This Row],[Amount]]`. */
export const TABLE_REFERENCE = `(${NAME}+)${ITEMS}`;
export const bracketed = (name: string) => `[${name.replace(/['#[\]]/g, "'$&").replaceAll('_x000a_', '\n')}]`;

/** Without brackets, a name is that of a table only if it isn't a part of something else, such as `T$1` or `T(A1)`. */
const REFERENCE = new RegExp(
  String.raw`"[^"]*"|'[^']*'|(?<!${NAME}|!)(${NAME}*)(?!${NAME})(?:${ITEMS}|(?<=${NAME})(?<![$:]\1)(?![$:]))(?!${NAME}|[!('[])`,
  'gu',
);
const ITEM = new RegExp(TABLE_ITEM, 'gu');

/** Whether it names a table or column that wasn't found. `[1]S1!A1` refers to another file. */
export const hasTableReference = (formula: string): boolean =>
  formula.includes('[') && Array.from(formula.matchAll(REFERENCE)).some(([, , items]) => items);

/** Writes the short form `[@Amount]` out, as files do. */
export const writeOwnRow = (items: string): string =>
  items.replace(/^\[@(.*)\]$/s, (_, columns: string) => {
    if (!columns) return '[#This Row]';
    return `[[#This Row],${columns.startsWith('[') ? columns : `[${columns}]`}]`;
  });

/**
 * Turns `Orders[Amount]` into `$C$2:$C$9`. The grid knows no tables, but computes such a reference and adjusts it when
 * rows or columns move.
 */
export function toCellReferences(formula: string, tables: readonly Table[], place?: Place): string {
  if (tables.length === 0) return formula;
  return formula.replace(REFERENCE, (token, name?: string, items?: string) => {
    if (!name && !items) return token;
    const table = tables.find((each) => (name ? each.name.toLowerCase() === name.toLowerCase() : isIn(each, place)));
    const cells = table && cellsOf(table, writeOwnRow(items || '[]').match(ITEM)!, place?.row);
    if (!cells) return token;
    return table.sheetName === place?.sheetName ? cells : `${quoted(table.sheetName)}!${cells}`;
  });
}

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
export function growReferences(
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
  const own = (isRow ? place.row : place.column) <= last ? lists.find((each) => isIn(each, place)) : undefined;
  return formula.replace(RANGE, (token: string, prefix = '', left = '', top = '', right = '', bottom = '', at = 0) => {
    const range = left && matchCellRange(token.slice(prefix.length));
    if (!range || sheetOf(prefix, place.sheetName) !== sheetName) return token;
    const [start, end] = spanOf(range, isRow);
    // A total may go on below a table, because rows were inserted there.
    const isWhole = isAtStart ? start === first + moved && end >= last + moved : start <= first && end === last;
    if (!isWhole) return token;
    const [lock, endLock] = (isRow ? [top, bottom] : [left, right]).map((edge) => (edge.startsWith('$') ? '$' : ''));
    // `C$2:C5` is a running total, and `C2:E2` belongs to a formula in that row. In a list's rows, a range of the same
    // list without "$" is a running total or a moving average.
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

const isIn = ({ sheetName, range }: List, place: Place | undefined) =>
  sheetName === place?.sheetName &&
  place.row >= range.top &&
  place.row <= range.bottom &&
  place.column >= range.left &&
  place.column <= range.right;

/** The grid quotes a name only where it must, and a formula that comes back with other quotes would count as changed. */
function quoted(sheetName: string): string {
  const isPlain = /^\p{L}[\p{L}\d_]*$/u.test(sheetName) && !/^(?:[A-Z]{1,3}\d+|R\d*|R?\d*C\d*)$/.test(sheetName);
  return isPlain ? sheetName : `'${sheetName.replaceAll("'", "''")}'`;
}

/** Returns undefined if the table has no such part. */
function cellsOf({ range, columns, headerRows, totalRows }: Table, items: string[], row = 0): string | undefined {
  const [first, last] = [range.top + headerRows, range.bottom - totalRows];
  const parts: Record<string, [top: number, bottom: number]> = {
    '[#all]': [range.top, range.bottom],
    '[#headers]': [range.top, first - 1],
    '[#data]': [first, last],
    '[#totals]': [last + 1, range.bottom],
    '[#this row]': [Math.max(row, first), Math.min(row, last)],
  };
  const wanted = items.map((item) => item.toLowerCase());
  const named = wanted.filter((item) => item in parts);
  const rows = (named.length > 0 ? named : ['[#data]']).map((name) => parts[name]!);
  const names = columns.map((column) => column.toLowerCase());
  const indexes = wanted.filter((item) => item !== '[]' && !item.startsWith('[#')).map((item) => names.indexOf(item));
  if (indexes.includes(-1) || rows.some(([top, bottom]) => top > bottom)) return undefined;
  // A reference to its own row follows a formula that is copied to other rows.
  const lock = named.includes('[#this row]') ? '' : '$';
  const corner = (index: number, line: number) => `$${columnLabel(range.left + index)}${lock}${line}`;
  const start = corner(indexes[0] ?? 0, Math.min(...rows.map(([top]) => top)));
  const end = corner(indexes.at(-1) ?? columns.length - 1, Math.max(...rows.map(([, bottom]) => bottom)));
  return start === end ? start : `${start}:${end}`;
}
