import {
  INTERCEPTOR_POINT,
  ISheetRowFilteredService,
  SetRowVisibleMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import type { CellRange } from '#shared/workbook/address';
import { type GridLine, type GridRange, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

type Parts = Pick<GridParts, 'api' | 'services' | 'workbook'>;

const SHIFT_CELLS = /^sheet\.command\.(?:insert-range-move-down|delete-range-move-up)-confirm$/;

function linesOf({ workbook }: Pick<Parts, 'workbook'>, sheetId: string): Record<number, GridLine | undefined> {
  const sheet = workbook.getWorkbook().getSheetBySheetId(sheetId);
  return (sheet?.getConfig().rowData ?? {}) as Record<number, GridLine | undefined>;
}

const isFiltered = (line: GridLine | undefined) => Boolean(line?.hd && line.custom?.isFiltered);

/**
 * Tells the grid which rows a filter has hidden. Totals leave them out, and what the user deletes, clears, formats or
 * copies across them leaves them alone.
 */
export function tellFilteredRows(parts: Parts, onRefused: () => void): void {
  const { api, services, workbook } = parts;
  const isFilteredRow = (sheetId: string, row: number) => isFiltered(linesOf(parts, sheetId)[row]);
  services.get(ISheetRowFilteredService).register((_, sheetId, row) => isFilteredRow(sheetId, row));
  services.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.ROW_FILTERED, {
    handler: (_, { subUnitId, row }) => isFilteredRow(subUnitId, row),
  });
  // The grid refuses this with a question, which it asks again for each hidden row that the user answers with "取消".
  api.addEvent(api.Event.BeforeCommandExecute, (event) => {
    if (!SHIFT_CELLS.test(event.id)) return;
    const sheet = workbook.getActiveSheet();
    const first = sheet.getSelection()?.getActiveRangeList()[0]?.getRow() ?? 0;
    const lines = Array.from(entriesOf(linesOf(parts, sheet.getSheetId())));
    if (!lines.some(([row, line]) => row >= first && isFiltered(line))) return;
    event.cancel = true;
    onRefused();
  });
}

/**
 * Shows the rows again that a filter has hidden, except inside the filters in `kept`, which are by sheet name. Returns
 * whether there were any.
 */
export function showFilteredRows(parts: Parts, kept: ReadonlyMap<string, CellRange>): boolean {
  const { api, workbook } = parts;
  let hasShown = false;
  for (const sheet of workbook.getSheets()) {
    const subUnitId = sheet.getSheetId();
    const filter = kept.get(sheet.getSheetName());
    const ranges: GridRange[] = [];
    for (const [row, line] of entriesOf(linesOf(parts, subUnitId))) {
      const isKept = filter && row >= filter.top && row < filter.bottom;
      if (!line?.custom?.isFiltered || isKept) continue;
      delete line.custom;
      if (!line.hd) continue;
      if (ranges.at(-1)?.endRow === row - 1) ranges.at(-1)!.endRow = row;
      else ranges.push({ startRow: row, endRow: row, startColumn: 0, endColumn: sheet.getMaxColumns() - 1 });
    }
    if (ranges.length === 0) continue;
    hasShown = true;
    // This is no change by the user, and an undo must not hide the rows again.
    const params = { unitId: workbook.getId(), subUnitId, ranges };
    api.syncExecuteCommand(SetRowVisibleMutation.id, params, { onlyLocal: true });
  }
  return hasShown;
}
