import type { GridLine, GridRange } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

/**
 * An undo gives restored rows and columns their sizes and hidden state in the order of the entries that the grid has
 * for them. Where one without an entry came before, the next one's state would go to it.
 */
export function keepRemovedLines({ api, workbook }: Pick<GridParts, 'api' | 'workbook'>): void {
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    const [, axis] = /^sheet\.command\.remove-(row|col)-by-range$/.exec(id) ?? [];
    if (!axis) return;
    const { subUnitId, range } = params as { subUnitId: string; range: GridRange };
    const config = workbook.getWorkbook().getSheetBySheetId(subUnitId)?.getConfig();
    if (!config) return;
    const [lines, first, last] =
      axis === 'row'
        ? [config.rowData, range.startRow, range.endRow]
        : [config.columnData, range.startColumn, range.endColumn];
    for (let index = first; index <= last; index += 1) (lines as Record<number, GridLine>)[index] ??= {};
  });
}
