import { SheetsSelectionsService, getPrimaryForRange } from '@univerjs/preset-sheets-core';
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
}

/** Whole rows and columns end with the grid, also when they are written as "A1:A1048576". */
function endOf(start: number, end: number, count: number, max: number): number {
  return Number.isNaN(end) || (end === max - 1 && start < count) ? count - 1 : end;
}
