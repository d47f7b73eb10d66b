import {
  type ISetSelectionsOperationParams,
  SetSelectionsOperation,
  getPrimaryForRange,
} from '@univerjs/preset-sheets-core';
import type { GridParts } from './create-grid.ts';

/**
 * "2:5" in the name box, or a name for whole rows, selects a range without columns, and "B:B" one without rows. Most
 * commands would do nothing with it.
 */
export function completeSelectedLines({ api, workbook }: Pick<GridParts, 'api' | 'workbook'>): void {
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== SetSelectionsOperation.id) return;
    const { subUnitId, selections } = params as ISetSelectionsOperationParams;
    const sheet = workbook.getWorkbook().getSheetBySheetId(subUnitId);
    if (!sheet) return;
    for (const selection of selections) {
      const { range } = selection;
      const isComplete = !Number.isNaN(range.startRow) && !Number.isNaN(range.startColumn);
      if (isComplete) continue;
      range.startRow ||= 0;
      range.startColumn ||= 0;
      if (Number.isNaN(range.endRow)) range.endRow = sheet.getRowCount() - 1;
      if (Number.isNaN(range.endColumn)) range.endColumn = sheet.getColumnCount() - 1;
      selection.primary = getPrimaryForRange(range, sheet);
    }
  });
}
