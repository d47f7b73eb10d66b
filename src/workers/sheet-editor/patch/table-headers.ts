import {
  attributeOf,
  decodeXmlText,
  editAll,
  escapeText,
  findElement,
  findElements,
  withAttributes,
} from '#shared/files/xml-text';
import { ZarnError } from '#shared/lib/errors';
import { matchCellRange } from '#shared/workbook/address';
import type { SheetChanges } from '#shared/workbook/grid/changes';
import { SHEET_REFUSED } from '#shared/workbook/grid/protocol';
import { CELL_TYPE, type GridRange } from '#shared/workbook/grid/records';
import { TABLE_ITEM, TABLE_REFERENCE, bracketed } from '#shared/workbook/grid/table-references';
import type { WorkbookPackage } from '../workbook-package.ts';

export interface ColumnRename {
  table: string;
  from: string;
  to: string;
}

/**
 * A table repeats the texts of its header cells, and a file in which they differ needs repair. Updates the tables of
 * a sheet, and makes the changed header cells texts.
 */
export function updateTables(file: WorkbookPackage, sheetPath: string, changes: SheetChanges): ColumnRename[] {
  const renames: ColumnRename[] = [];
  for (const { type, target } of file.relationships(sheetPath)) {
    const xml = type.endsWith('/table') ? findElement(file.read(target) ?? '', 'table')?.xml : undefined;
    const range = matchCellRange(attributeOf(xml, 'ref') ?? '');
    if (!xml || !range) continue;
    const table = attributeOf(xml, 'displayName') ?? '';
    const isInTable = ({ startRow, startColumn, endRow, endColumn }: GridRange) =>
      startRow < range.bottom && endRow >= range.top - 1 && startColumn < range.right && endColumn >= range.left - 1;
    if (changes.merges?.some(isInTable)) {
      throw new ZarnError(`表「${table}」中不能有合并单元格，请取消合并后再保存`, SHEET_REFUSED);
    }
    if (attributeOf(xml, 'headerRowCount') === '0') continue;
    const names = [...findElements(xml, 'tableColumn')].map((column) => attributeOf(column.xml, 'name') ?? '');
    const headers = changes.cells.filter(
      ({ row, column, content }) => content && row + 1 === range.top && column + 1 - range.left in names,
    );
    if (headers.length === 0) continue;
    for (const header of headers) {
      const index = header.column + 1 - range.left;
      const text = String(header.content!.v ?? '');
      header.content = { v: text, t: CELL_TYPE.forcedText };
      renames.push({ table, from: names[index]!, to: text });
      names[index] = text.replaceAll('\n', '_x000a_');
    }
    if (names.includes('') || new Set(names.map((name) => name.toLowerCase())).size < names.length) {
      throw new ZarnError(`表「${table}」的列标题不能为空或重复，请修改后再保存`, SHEET_REFUSED);
    }
    file.edit(target, 'table', (root) =>
      editAll(root, 'tableColumn', (column) => withAttributes(column.xml, { name: names.shift() })),
    );
  }
  return renames;
}

const FORMULA =
  /(<(f|definedName|calculatedColumnFormula|totalsRowFormula|formula[12]?)(?:\s[^<>]*)?(?<!\/)>)([^<]*\[[^<]*)/g;

/** Makes the formulas of a part use the new column names. */
export function followColumnRenames(xml: string, renames: ColumnRename[]): string {
  const follow = (formula: string) =>
    formula.replace(new RegExp(`"[^"]*"|${TABLE_REFERENCE}`, 'gu'), (token, table?: string, columns = '') => {
      if (!table) return token;
      const rename = (column: string) => {
        const found = renames.find((entry) => entry.table === table && bracketed(entry.from) === column);
        return found ? bracketed(found.to) : column;
      };
      return table + columns.replace(new RegExp(TABLE_ITEM, 'gu'), rename);
    });
  return xml.replace(FORMULA, (whole, tag: string, _name, text: string) => {
    const formula = decodeXmlText(text);
    return follow(formula) === formula ? whole : tag + escapeText(follow(formula));
  });
}
