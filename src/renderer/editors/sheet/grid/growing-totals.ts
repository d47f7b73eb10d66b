import {
  AFTER_CELL_EDIT,
  FormulaDataModel,
  SetRangeValuesCommand,
  SetRangeValuesMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import { type ICellData, type Nullable, getNumfmtParseValueFilter } from '@univerjs/presets';
import { growTotals, isListItem } from '#shared/workbook/formulas/grow-ranges';
import { CELL_TYPE } from '#shared/workbook/grid/records';
import { isDateFormat } from '#shared/workbook/number-format';
import type { GridParts } from './create-grid.ts';

const isBlank = (cell: Nullable<ICellData>) => !cell?.f && !cell?.si && !cell?.p && (cell?.v ?? '') === '';
const kindOf = (format: string) => (isDateFormat(format) ? 'date' : format.includes('%') ? 'share' : 'amount');

interface Entry {
  sheetId: string;
  row: number;
  column: number;
  format?: string;
}

/**
 * A number that is typed into a blank cell between a list and its total is counted, as in other spreadsheet programs.
 * That is how people add to a list: they insert a row above the total.
 */
export function countTypedNumbers({ services, workbook }: GridParts): void {
  const interceptors = services.get(SheetInterceptorService);
  const formulas = services.get(FormulaDataModel);
  /** The blank cell that the user is filling. */
  let entry: Entry | undefined;

  interceptors.writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    handler(cell, { subUnitId, row, col }, next) {
      const isAdded = row > 0 && isBlank(workbook.getSheetBySheetId(subUnitId)!.getSheet().getCellRaw(row, col));
      // The cell gets the format of a typed "10%" only later.
      const format = getNumfmtParseValueFilter(String(cell?.v ?? ''))?.z;
      entry = isAdded ? { sheetId: subUnitId, row, column: col, format } : undefined;
      return next(cell);
    },
  });

  /** Returns the totals that change, by their rows. */
  function findTotals({ sheetId, row, column, format }: Entry): [row: number, formula: string][] {
    const sheet = workbook.getSheetBySheetId(sheetId)!;
    const cells = sheet.getSheet();
    const formulaOf = (at: number, line: number) =>
      formulas.getFormulaStringByCell(at - 1, line - 1, sheetId, workbook.getId()) ?? '';
    const formulaAt = (at: number) => formulaOf(at + 1, column + 1);
    /** In a ledger, a row has either an income or an expense. One with a total belongs to no list. */
    const isEntry = (at: number) => {
      const line = Object.values(cells.getCellMatrix().getRow(at) ?? {});
      return line.some((cell) => typeof cell?.v === 'number') && !line.some((cell) => cell?.f?.includes(':'));
    };
    const formatAt = (at: number) => sheet.getRange(at, column).getNumberFormat();
    const kind = kindOf(format ?? formatAt(row));
    const typed = cells.getCellRaw(row, column);
    const isItem = typed?.f ? isListItem(row + 1, column + 1, formulaOf) : typed?.t === CELL_TYPE.number;
    let next = row + 1;
    while (next < cells.getRowCount() && isBlank(cells.getCellRaw(next, column))) next += 1;
    if (!isItem || !formulaAt(next)) return [];
    let last = row - 1;
    while (last > 0 && isBlank(cells.getCellRaw(last, column)) && isEntry(last)) last -= 1;
    // A date or a tax rate is no part of a list of amounts.
    if (kind !== 'amount' && kind !== kindOf(formatAt(last))) return [];
    const place = { row: row + 1, column: column + 1, last: last + 1, next: next + 1 };
    const grow = (rows: number[]) => growTotals(rows.map(formulaAt), formulaAt(last), place);
    if (grow([next]).size === 0) return [];
    const rows = [next];
    for (let below = next + 1; below < cells.getRowCount(); below += 1) {
      const cell = cells.getCellRaw(below, column);
      if (cell?.f || cell?.si) rows.push(below);
    }
    return Array.from(grow(rows), ([index, formula]) => [rows[index]!, formula]);
  }

  interceptors.interceptCommand({
    getMutations({ id, params }) {
      const nothing = { redos: [], undos: [] };
      if (id !== SetRangeValuesCommand.id || !entry) return nothing;
      const { sheetId, column } = entry;
      // Ctrl+Enter fills several.
      const isOneCell = Object.values((params as { cellValue: object }).cellValue).flatMap(Object.keys).length === 1;
      const totals = isOneCell ? findTotals(entry) : [];
      entry = undefined;
      if (totals.length === 0) return nothing;
      const change = (contents: [row: number, cell: ICellData][]) => ({
        id: SetRangeValuesMutation.id,
        params: {
          unitId: workbook.getId(),
          subUnitId: sheetId,
          cellValue: Object.fromEntries(contents.map(([row, cell]) => [row, { [column]: cell }])),
        },
      });
      const cells = workbook.getSheetBySheetId(sheetId)!.getSheet();
      const old = totals.map(([row]): [number, ICellData] => {
        const { f = null, si = null } = cells.getCellRaw(row, column)!;
        return [row, { f, si }];
      });
      return { redos: [change(totals.map(([row, f]) => [row, { f, si: null }]))], undos: [change(old)] };
    },
  });
}
