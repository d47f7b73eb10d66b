import {
  type ISetSelectionsOperationParams,
  SelectionMoveType,
  SetSelectionsOperation,
} from '@univerjs/preset-sheets-core';
import type { GridParts } from './create-grid.ts';

/**
 * When cells were cut and pasted to another sheet, an undo selects them where they came from. Unless their sheet is
 * shown at that moment, the next text that the user types would go to that place in the sheet they see.
 */
export function showUndoneMoves({ api, workbook }: Pick<GridParts, 'api' | 'workbook'>): void {
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== SetSelectionsOperation.id) return;
    const { subUnitId, type } = params as ISetSelectionsOperationParams;
    if (type !== SelectionMoveType.MOVE_END || subUnitId === workbook.getActiveSheet().getSheetId()) return;
    const sheet = workbook.getSheetBySheetId(subUnitId);
    if (sheet && !sheet.isSheetHidden()) workbook.setActiveSheet(sheet);
  });
}
