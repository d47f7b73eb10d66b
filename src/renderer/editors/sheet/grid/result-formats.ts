import { entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { SHIFT, type ValueChange } from './outside-results.ts';

/**
 * The grid gives every result the number format of the cells that its formula names. Only a formula that the user has
 * just entered takes it, so that computing the others again leaves their look alone.
 */
export function keepFormats({ api }: Pick<GridParts, 'api'>): void {
  const entered = new Set<string>();
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params, options }) => {
    if (id !== 'sheet.mutation.set-range-values') return;
    const { subUnitId, trigger = '', cellValue } = params as ValueChange;
    if (SHIFT.test(trigger)) return;
    for (const [row, cells] of entriesOf(cellValue)) {
      for (const [column, cell] of entriesOf(cells)) {
        const key = `${subUnitId} ${row} ${column}`;
        if (!options?.applyFormulaCalculationResult) {
          if (cell?.f) entered.add(key);
        } else if (cell && !entered.delete(key)) {
          delete cell.s;
        }
      }
    }
  });
}
