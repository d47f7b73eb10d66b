import { SetRangeValuesCommand, SetRangeValuesMutation, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import type { ICellData, Nullable } from '@univerjs/presets';
import { growRanges } from '#shared/workbook/formulas/grow-ranges';
import { CELL_TYPE, type GridRange } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

const isBlank = (cell: Nullable<ICellData>) => !cell?.f && !cell?.si && !cell?.p && (cell?.v ?? '') === '';

/**
 * A number that is typed into a blank cell between a list and its total is counted, as in other spreadsheet programs.
 * That is how people add to a list: they insert a row above the total.
 */
export function growTotals({ api, services, workbook }: GridParts): void {
  const sheetOf = (id: string) => workbook.getWorkbook().getSheetBySheetId(id);
  /** The cell that is being filled. */
  let filled: GridRange | undefined;
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== SetRangeValuesCommand.id) return;
    const { subUnitId, range } = params as { subUnitId: string; range?: GridRange };
    const isCell = range && range.startRow === range.endRow && range.startColumn === range.endColumn;
    filled = isCell && isBlank(sheetOf(subUnitId)?.getCellRaw(range.startRow, range.startColumn)) ? range : undefined;
  });
  services.get(SheetInterceptorService).interceptCommand({
    getMutations({ id, params }) {
      const nothing = { redos: [], undos: [] };
      if (id !== SetRangeValuesCommand.id || !filled) return nothing;
      const { subUnitId } = params as { subUnitId: string };
      const { startRow: row, startColumn: column } = filled;
      const sheet = sheetOf(subUnitId)!;
      const typed = sheet.getCellRaw(row, column);
      if (!typed?.f && typed?.t !== CELL_TYPE.number) return nothing;
      let below = row + 1;
      while (below < sheet.getRowCount() && isBlank(sheet.getCellRaw(below, column))) below += 1;
      const { f = null, si = null } = sheet.getCellRaw(below, column) ?? {};
      const formula = (f ?? si) && workbook.getSheetBySheetId(subUnitId)!.getRange(below, column).getFormula();
      const grown = formula && growRanges(formula, row, column);
      if (!grown) return nothing;
      const change = (cell: ICellData) => ({
        id: SetRangeValuesMutation.id,
        params: { unitId: workbook.getId(), subUnitId, cellValue: { [below]: { [column]: cell } } },
      });
      return { redos: [change({ f: grown, si: null })], undos: [change({ f, si })] };
    },
  });
}
