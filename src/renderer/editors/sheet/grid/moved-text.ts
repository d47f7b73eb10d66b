import { IEditorBridgeService } from '@univerjs/preset-sheets-core';
import { CommandType, ICommandService, type Injector } from '@univerjs/presets';
import { SHIFT } from './outside-results.ts';

/**
 * The grid reads the text of the selected cell once, and when rows or columns are inserted or deleted, it moves the place
 * where typed text goes, but not the selection. After the undo of a deletion, the user would overwrite another cell.
 */
export function followMovedText(services: Injector): void {
  const editor = services.get(IEditorBridgeService);
  services.get(ICommandService).onCommandExecuted(({ id, type }) => {
    if (type === CommandType.COMMAND && SHIFT.test(id) && !editor.isVisible().visible) editor.refreshEditCellState();
  });
}
