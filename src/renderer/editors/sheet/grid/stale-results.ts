import { ICalculateFormulaService, SetTriggerFormulaCalculationStartMutation } from '@univerjs/preset-sheets-core';
import type { GridParts } from './create-grid.ts';

const MOVES_CELLS = /^sheet\.mutation\.(?:insert|remove|delete|move)-/;

/**
 * When cells move during a calculation, the grid would write its results to the places where the formulas were. Starts
 * the calculation again instead.
 */
export function dropStaleResults({ api, services }: Pick<GridParts, 'api' | 'services'>): void {
  api.addEvent(api.Event.CommandExecuted, ({ id }) => {
    if (!MOVES_CELLS.test(id)) return;
    services.get(ICalculateFormulaService).stopFormulaExecution();
    void api.executeCommand(SetTriggerFormulaCalculationStartMutation.id, {}, { onlyLocal: true });
  });
}
