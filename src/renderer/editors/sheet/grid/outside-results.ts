import { hasOutsideReference } from '#shared/workbook/grid/changes';
import { type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

const SHIFT = /\.(?:insert|remove|delete|move)-|\.(?:undo|redo)$/;

/**
 * When cells move, the grid adjusts the formulas and clears their results. It can't compute those again that refer to
 * other files, so they keep the results that the file has.
 */
export function keepOutsideResults({ api }: Pick<GridParts, 'api'>): void {
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== 'sheet.mutation.set-range-values') return;
    const { trigger = '', cellValue } = params as { trigger?: string; cellValue: GridSheet['cellData'] };
    if (!SHIFT.test(trigger)) return;
    for (const [, cells] of entriesOf(cellValue)) {
      for (const [, cell] of entriesOf(cells)) {
        if (!cell?.f || cell.v !== null || !hasOutsideReference(cell.f)) continue;
        delete cell.v;
        delete cell.t;
      }
    }
  });
}
