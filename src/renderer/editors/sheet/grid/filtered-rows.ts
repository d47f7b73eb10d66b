import {
  INTERCEPTOR_POINT,
  type IMoveRangeCommandParams,
  ISheetRowFilteredService,
  MoveRangeCommand,
  SetRowVisibleMutation,
  SheetInterceptorService,
} from '@univerjs/preset-sheets-core';
import type { CellRange } from '#shared/workbook/address';
import { type GridLine, type GridRange, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

type Parts = Pick<GridParts, 'api' | 'services' | 'workbook'>;

const SHIFT_CELLS = /^sheet\.command\.(?:insert|delete)-range-move-(down|up|left|right)-confirm$/;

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
  const hasFiltered = (sheetId: string, first: number, last: number) =>
    Array.from(entriesOf(linesOf(parts, sheetId))).some(
      ([row, line]) => row >= first && row <= last && isFiltered(line),
    );
  // The grid refuses to move cells up or down there with a question, which it asks again for each hidden row that the
  // user answers with "取消". To the left or right, it would move and delete hidden cells, too.
  api.addEvent(api.Event.BeforeCommandExecute, (event) => {
    const [, direction] = SHIFT_CELLS.exec(event.id) ?? [];
    if (!direction) return;
    const sheet = workbook.getActiveSheet();
    const range = sheet.getSelection()?.getActiveRangeList()[0]?.getRange();
    const last = /left|right/.test(direction) ? range?.endRow : undefined;
    if (!hasFiltered(sheet.getSheetId(), range?.startRow ?? 0, last ?? Infinity)) return;
    event.cancel = true;
    onRefused();
  });
  // Cells that are cut or dragged would take hidden ones along, and overwrite those at their new place. That is what
  // the user expects only of whole columns.
  services.get(SheetInterceptorService).interceptBeforeCommand({
    async performCheck({ id, params }) {
      if (id !== MoveRangeCommand.id) return true;
      const sheet = workbook.getActiveSheet();
      const { fromRange, toRange, fromSubUnitId, toSubUnitId } = params as IMoveRangeCommandParams;
      const isAllowed =
        fromRange.endRow - fromRange.startRow + 1 >= sheet.getMaxRows() ||
        (!hasFiltered(fromSubUnitId ?? sheet.getSheetId(), fromRange.startRow, fromRange.endRow) &&
          !hasFiltered(toSubUnitId ?? sheet.getSheetId(), toRange.startRow, toRange.endRow));
      if (!isAllowed) onRefused();
      return isAllowed;
    },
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
