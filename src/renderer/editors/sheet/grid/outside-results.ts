import {
  IDefinedNamesService,
  IFormulaCurrentConfigService,
  IFormulaRuntimeService,
  IFunctionService,
} from '@univerjs/preset-sheets-core';
import { hasOutsideReference } from '#shared/workbook/grid/changes';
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

/** A name, and whether it is called. Names of sheets are left out. */
const WORD = /"[^"]*"|'[^']*'|(?:_xlfn\.)?([\p{L}_][\p{L}\d_.]*)(?![\p{L}\d_.!])(\(?)/giu;

/**
 * Some formulas from a file are beyond the grid: those that refer to other files or to pivot tables, or that call a
 * function it doesn't know, such as a macro's. They keep the results that the file has, and totals count those. Any
 * other new result is right, also an error.
 */
export function keepOutsideResults({
  api,
  services,
  workbook,
}: Pick<GridParts, 'api' | 'services' | 'workbook'>): void {
  const functions = services.get(IFunctionService);
  const names = services.get(IDefinedNamesService);
  const readDefinitions = () =>
    new Map(workbook.getDefinedNames().map((name) => [name.getName().toUpperCase(), name.getFormulaOrRefString()]));
  let definitions = readDefinitions();
  names.update$.subscribe(() => (definitions = readDefinitions()));

  const isBeyondGrid = (formula: string, within: string[] = []): boolean => {
    if (hasOutsideReference(formula)) return true;
    // LAMBDA defines functions within the formula.
    const hasOwnFunctions = /\bLAMBDA\(/i.test(formula);
    return Array.from(formula.matchAll(WORD)).some(([, word, isCalled]) => {
      const name = word?.toUpperCase();
      if (!name || within.includes(name)) return false;
      const definition = definitions.get(name);
      if (definition !== undefined) return isBeyondGrid(definition, [...within, name]);
      // The grid has this function, but no pivot tables.
      return isCalled && !hasOwnFunctions && (name === 'GETPIVOTDATA' || !functions.hasExecutor(name));
    });
  };

  // When cells move, the grid adjusts the formulas and clears their results.
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== 'sheet.mutation.set-range-values') return;
    const { trigger = '', cellValue } = params as ValueChange;
    if (!SHIFT.test(trigger)) return;
    for (const [, cells] of entriesOf(cellValue)) {
      for (const [, cell] of entriesOf(cells)) {
        if (!cell?.f || cell.v !== null || !isBeyondGrid(cell.f)) continue;
        delete cell.v;
        delete cell.t;
      }
    }
  });

  const runtime = services.get(IFormulaRuntimeService);
  const config = services.get(IFormulaCurrentConfigService);
  const setResult = runtime.setRuntimeData.bind(runtime);
  runtime.setRuntimeData = (result) => {
    const { currentUnitId, currentSubUnitId, currentRow, currentColumn } = runtime;
    const formula = config.getFormulaData()[currentUnitId]?.[currentSubUnitId]?.[currentRow]?.[currentColumn]?.f;
    // The new result is then used only if the cell has none.
    if (formula && isBeyondGrid(formula)) runtime.markExternalReferenceUnavailable();
    setResult(result);
  };
}
