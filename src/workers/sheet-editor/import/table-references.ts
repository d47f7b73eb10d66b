import { attributeOf, findElement, findElements } from '#shared/files/xml-text';
import { type CellRange, columnLabel, matchCellRange } from '#shared/workbook/address';
import { TABLE_ITEM, TABLE_REFERENCE, bracketed } from '../patch/table-headers.ts';
import type { WorkbookPackage } from '../workbook-package.ts';

interface Table {
  sheetName: string;
  range: CellRange;
  /** With brackets, as formulas name them. */
  columns: string[];
  headerRows: number;
  totalRows: number;
}

const REFERENCE = new RegExp(String.raw`"[^"]*"|'[^']*'|${TABLE_REFERENCE}`, 'gu');
const ITEM = new RegExp(TABLE_ITEM, 'gu');

/** By name, in lower case. */
export type Tables = Map<string, Table>;

export function readTables(file: WorkbookPackage): Tables {
  const tables: Tables = new Map();
  for (const [sheetName, sheet] of file.sheetTargets()) {
    for (const { type, target } of file.relationships(sheet.target)) {
      const xml = type.endsWith('/table') ? findElement(file.read(target) ?? '', 'table')?.xml : undefined;
      const range = matchCellRange(attributeOf(xml, 'ref') ?? '');
      if (!xml || !range) continue;
      tables.set((attributeOf(xml, 'displayName') ?? '').toLowerCase(), {
        sheetName,
        range,
        columns: [...findElements(xml, 'tableColumn')].map((column) =>
          bracketed(attributeOf(column.xml, 'name') ?? ''),
        ),
        headerRows: Number(attributeOf(xml, 'headerRowCount') ?? 1),
        totalRows: Number(attributeOf(xml, 'totalsRowCount') ?? 0),
      });
    }
  }
  return tables;
}

/**
 * Turns `Orders[Amount]` into `$C$2:$C$9`. The grid knows no tables, but computes such a reference and adjusts it when
 * rows or columns move. The file keeps its own text until the user changes the formula.
 */
export function toCellReferences(formula: string, tables: Tables, place?: { sheetName: string; row: number }): string {
  if (tables.size === 0 || !formula.includes('[')) return formula;
  return formula.replace(REFERENCE, (token, name?: string, items?: string) => {
    const table = name && tables.get(name.toLowerCase());
    const cells = table && cellsOf(table, items!.match(ITEM)!, place?.row);
    if (!cells) return token;
    return table.sheetName === place?.sheetName ? cells : `${quoted(table.sheetName)}!${cells}`;
  });
}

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
  const named = items.map((item) => item.toLowerCase()).filter((item) => item in parts);
  const rows = (named.length > 0 ? named : ['[#data]']).map((name) => parts[name]!);
  const indexes = items.filter((item) => item !== '[]' && !item.startsWith('[#')).map((item) => columns.indexOf(item));
  if (indexes.includes(-1) || rows.some(([top, bottom]) => top > bottom)) return undefined;
  // A reference to its own row follows a formula that is copied to other rows.
  const lock = named.includes('[#this row]') ? '' : '$';
  const corner = (index: number, line: number) => `$${columnLabel(range.left + index)}${lock}${line}`;
  const start = corner(indexes[0] ?? 0, Math.min(...rows.map(([top]) => top)));
  const end = corner(indexes.at(-1) ?? columns.length - 1, Math.max(...rows.map(([, bottom]) => bottom)));
  return start === end ? start : `${start}:${end}`;
}
