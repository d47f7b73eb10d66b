import { SheetsSelectionsService, getPrimaryForRange } from '@univerjs/preset-sheets-core';
import type { GridParts } from './create-grid.ts';

/**
 * "2:5" in the name box, or a name for whole rows, selects a range without columns, and "B:B" one without rows. Most
 * commands would do nothing with it.
 */
export function completeSelectedLines({ services, workbook }: Pick<GridParts, 'services' | 'workbook'>): void {
  // Names are selected without a command.
  const selected = services.get(SheetsSelectionsService).getWorkbookSelections(workbook.getId());
  const setSelections = selected.setSelections.bind(selected);
  selected.setSelections = (sheetId, selections = [], type) => {
    const sheet = workbook.getWorkbook().getSheetBySheetId(sheetId);
    for (const selection of sheet ? selections : []) {
      const { range } = selection;
      const isComplete = !Number.isNaN(range.startRow) && !Number.isNaN(range.startColumn);
      if (isComplete) continue;
      range.startRow ||= 0;
      range.startColumn ||= 0;
      if (Number.isNaN(range.endRow)) range.endRow = sheet!.getRowCount() - 1;
      if (Number.isNaN(range.endColumn)) range.endColumn = sheet!.getColumnCount() - 1;
      selection.primary = getPrimaryForRange(range, sheet!);
    }
    setSelections(sheetId, selections, type);
  };
}
