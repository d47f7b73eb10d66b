import { SheetsSelectionsService, getPrimaryForRange } from '@univerjs/preset-sheets-core';
import { ICommandService } from '@univerjs/presets';
import { MAX_COLUMNS, MAX_ROWS } from '#shared/workbook/address';
import type { GridParts } from './create-grid.ts';
import { growTo } from './grow.ts';

/**
 * "2:5" in the name box, or a name for whole rows, selects a range without columns, and "B:B" one without rows. Most
 * commands would do nothing with it. A name may also stand for cells beyond the grid, where a selection makes closing
 * the file fail.
 */
export function completeSelectedLines(parts: Pick<GridParts, 'api' | 'services' | 'workbook'>): void {
  const { services, workbook } = parts;
  // Names are selected without a command.
  const selected = services.get(SheetsSelectionsService).getWorkbookSelections(workbook.getId());
  const setSelections = selected.setSelections.bind(selected);
  selected.setSelections = (sheetId, selections = [], type) => {
    const sheet = workbook.getWorkbook().getSheetBySheetId(sheetId);
    for (const selection of sheet ? selections : []) {
      const { range } = selection;
      const [rows, columns] = [sheet!.getRowCount(), sheet!.getColumnCount()];
      const isInGrid =
        range.startRow >= 0 && range.startColumn >= 0 && range.endRow < rows && range.endColumn < columns;
      if (isInGrid) continue;
      range.startRow ||= 0;
      range.startColumn ||= 0;
      range.endRow = endOf(range.startRow, range.endRow, rows, MAX_ROWS);
      range.endColumn = endOf(range.startColumn, range.endColumn, columns, MAX_COLUMNS);
      growTo(parts, sheetId, { row: range.endRow, column: range.endColumn });
      selection.primary = getPrimaryForRange(range, sheet!);
    }
    setSelections(sheetId, selections, type);
  };
  // The undo of an inserted row shortens the grid, but not the selection of a whole column.
  services.get(ICommandService).onCommandExecuted(({ id, params }) => {
    if (!/^sheet\.mutation\.remove-(?:rows|col)$/.test(id)) return;
    const { subUnitId } = params as { subUnitId: string };
    const sheet = workbook.getWorkbook().getSheetBySheetId(subUnitId)!;
    const [lastRow, lastColumn] = [sheet.getRowCount() - 1, sheet.getColumnCount() - 1];
    for (const selection of selected.getSelectionsOfWorksheet(subUnitId)) {
      const { range } = selection;
      if (range.endRow <= lastRow && range.endColumn <= lastColumn) continue;
      for (const row of ['startRow', 'endRow'] as const) range[row] = Math.min(range[row], lastRow);
      for (const column of ['startColumn', 'endColumn'] as const) range[column] = Math.min(range[column], lastColumn);
      selection.primary = getPrimaryForRange(range, sheet);
    }
  });
}

/** Whole rows and columns end with the grid, also when they are written as "A1:A1048576". */
function endOf(start: number, end: number, count: number, max: number): number {
  return Number.isNaN(end) || (end === max - 1 && start < count) ? count - 1 : end;
}
