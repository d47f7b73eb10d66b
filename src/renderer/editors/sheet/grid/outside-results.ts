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

const CALL = /"[^"]*"|'[^']*'|(?:_xlfn\.)?([\p{L}_][\p{L}\d_.]*)\(/giu;

/**
 * The grid can't compute formulas that refer to other files or to pivot tables, or that call a function it doesn't
 * know, such as a macro's. They keep the results that the file has.
 */
export function keepOutsideResults({
  api,
  services,
  workbook,
}: Pick<GridParts, 'api' | 'services' | 'workbook'>): void {
  const functions = services.get(IFunctionService);
  const names = services.get(IDefinedNamesService);
  const isUnknown = (name: string) =>
    // The grid has this function, but no pivot tables.
    name === 'GETPIVOTDATA' || !(functions.hasExecutor(name) || names.getValueByName(workbook.getId(), name));
  const hasUnknownCall = (formula: string) =>
    // LAMBDA defines functions within the formula.
    !/\bLAMBDA\(/i.test(formula) &&
    Array.from(formula.matchAll(CALL)).some(([, name]) => name && isUnknown(name.toUpperCase()));

  // When cells move, the grid adjusts the formulas and clears their results.
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params }) => {
    if (id !== 'sheet.mutation.set-range-values') return;
    const { trigger = '', cellValue } = params as ValueChange;
    if (!SHIFT.test(trigger)) return;
    for (const [, cells] of entriesOf(cellValue)) {
      for (const [, cell] of entriesOf(cells)) {
        if (!cell?.f || cell.v !== null || !(hasOutsideReference(cell.f) || hasUnknownCall(cell.f))) continue;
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
    if (formula && hasUnknownCall(formula)) runtime.markExternalReferenceUnavailable();
    setResult(result);
  };
}
