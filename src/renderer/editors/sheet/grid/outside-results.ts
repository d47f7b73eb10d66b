import { keepOutsideResults } from '#shared/workbook/calculation/outside-results';
import { type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

/** What moves cells, or brings back earlier ones. */
export const SHIFT = /\.(?:insert|remove|delete|move)-|\.(?:undo|redo)$/;

/** What "sheet.mutation.set-range-values" does. */
export interface ValueChange {
  subUnitId: string;
  trigger?: string;
  cellValue: GridSheet['cellData'];
}

/** The results that the engine can't compute stay also when cells move. */
export function keepMovedResults({ api, services, workbook }: Pick<GridParts, 'api' | 'services' | 'workbook'>): void {
  const isBeyondEngine = keepOutsideResults(services, workbook.getId());
  // When cells move, the grid adjusts the formulas and clears their results.
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== 'sheet.mutation.set-range-values') return;
    const { trigger = '', cellValue } = params as ValueChange;
    if (!SHIFT.test(trigger)) return;
    for (const [, cells] of entriesOf(cellValue)) {
      for (const [, cell] of entriesOf(cells)) {
        if (!cell?.f || cell.v !== null || !isBeyondEngine(cell.f)) continue;
        delete cell.v;
        delete cell.t;
      }
    }
  });
}
