import { ISheetRowFilteredService, SetRowVisibleMutation } from '@univerjs/preset-sheets-core';
import type { CellRange } from '#shared/workbook/address';
import { type GridLine, type GridRange, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

type Parts = Pick<GridParts, 'api' | 'services' | 'workbook'>;

function linesOf({ workbook }: Pick<Parts, 'workbook'>, sheetId: string): Record<number, GridLine | undefined> {
  const sheet = workbook.getWorkbook().getSheetBySheetId(sheetId);
  return (sheet?.getConfig().rowData ?? {}) as Record<number, GridLine | undefined>;
}

/** Totals of what a filter shows leave out the rows that it has hidden. */
export function tellFilteredRows(parts: Parts): void {
  parts.services.get(ISheetRowFilteredService).register((_, sheetId, row) => {
    const line = linesOf(parts, sheetId)[row];
    return Boolean(line?.hd && line.custom?.isFiltered);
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
