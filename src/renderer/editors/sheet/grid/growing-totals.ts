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
    priority: 2,
    handler(cell, { subUnitId, row, col }, next) {
      const sheet = workbook.getSheetBySheetId(subUnitId)!;
      const text = cell?.p?.body?.dataStream.trim() ?? String(cell?.v ?? '');
      const written = next(cell);
      const style = typeof written?.s === 'object' ? written.s : undefined;
      const kind = kindOf(
        getNumfmtParseValueFilter(text)?.z ?? style?.n?.pattern ?? sheet.getRange(row, col).getNumberFormat(),
      );
      // A date or a tax rate is no part of a list of amounts.
      const isListed =
        row > 0 && (kind === 'amount' || kind === kindOf(sheet.getRange(row - 1, col).getNumberFormat()));
      const isAdded = isListed && isBlank(sheet.getSheet().getCellRaw(row, col));
      entry = isAdded ? { sheetId: subUnitId, row, column: col } : undefined;
      return written;
    },
  });

  /** Returns the totals that change, by their rows. */
  function findTotals({ sheetId, row, column }: Entry): [row: number, formula: string][] {
    const cells = workbook.getSheetBySheetId(sheetId)!.getSheet();
    const formulaAt = (at: number, line: number) =>
      formulas.getFormulaStringByCell(at - 1, line - 1, sheetId, workbook.getId()) ?? '';
    const typed = cells.getCellRaw(row, column);
    if (typed?.f ? !isListItem(row + 1, column + 1, formulaAt) : typed?.t !== CELL_TYPE.number) return [];
    const grow = (rows: number[]) =>
      growTotals(
        rows.map((below) => formulaAt(below + 1, column + 1)),
        row + 1,
        column + 1,
      );
    let next = row + 1;
    while (next < cells.getRowCount() && isBlank(cells.getCellRaw(next, column))) next += 1;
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
