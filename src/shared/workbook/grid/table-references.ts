import { type CellRange, columnLabel } from '../address.ts';

/** A named table of a sheet, such as `Orders`. */
export interface Table {
  name: string;
  sheetName: string;
  range: CellRange;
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
 * Turns `Orders[Amount]` into `$C$2:$C$9`, which the grid computes and adjusts when rows or columns move. It isn't told
 * about the tables, since an export drops them.
 */
export function toCellReferences(formula: string, tables: readonly Table[], place?: Place): string {
  if (tables.length === 0) return formula;
  return formula.replace(REFERENCE, (token, name?: string, items?: string) => {
    if (!name && !items) return token;
    const table = tables.find((each) => (name ? each.name.toLowerCase() === name.toLowerCase() : isIn(each, place)));
    const written = writeOwnRow(items || '[]');
    // A script may have left out the inner brackets of `[[#This Row],Amount]`.
    const isComplete = !/[^[\]:,\s]/.test(written.replace(ITEM, ''));
    const cells = table && isComplete && cellsOf(table, written.match(ITEM)!, place?.row);
    if (!cells) return token;
    return table.sheetName === place?.sheetName ? cells : `${quoted(table.sheetName)}!${cells}`;
  });
}

export const isIn = ({ sheetName, range }: Table, place: Place | undefined) =>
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

/** Files have the English names, but people type these, also in texts for INDIRECT. */
const CHINESE_PARTS: Record<string, string> = {
  '[#全部]': '[#all]',
  '[#标题]': '[#headers]',
  '[#数据]': '[#data]',
  '[#汇总]': '[#totals]',
  '[#此行]': '[#this row]',
};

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
  const wanted = items.map((item) => CHINESE_PARTS[item] ?? item.toLowerCase());
  const named = wanted.filter((item) => item.startsWith('[#'));
  if (!named.every((name) => name in parts)) return undefined;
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
