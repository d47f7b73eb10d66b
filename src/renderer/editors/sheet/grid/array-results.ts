import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import { columnLabel, matchCellRange } from '#shared/workbook/address';
import { type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { SHIFT, type ValueChange } from './outside-results.ts';

const rangeAt = (row: number, column: number, moreRows: number, moreColumns: number) =>
  `${columnLabel(column + 1)}${row + 1}` +
  (moreRows || moreColumns ? `:${columnLabel(column + 1 + moreColumns)}${row + 1 + moreRows}` : '');

/** The grid doesn't update the range of an array formula that moves. */
export function movedArrayRange(ref: string, row: number, column: number): string | undefined {
  const range = matchCellRange(ref);
  return range && rangeAt(row, column, range.bottom - range.top, range.right - range.left);
}

/** The range of an array formula stays with its cell, also when the user enters another formula there. */
export function dropOldRanges({ api, workbook }: Pick<GridParts, 'api' | 'workbook'>): void {
  api.addEvent(api.Event.BeforeCommandExecute, ({ id, params, options }) => {
    if (id !== 'sheet.mutation.set-range-values' || options?.applyFormulaCalculationResult) return;
    const { subUnitId, trigger = '', cellValue } = params as ValueChange;
    if (SHIFT.test(trigger)) return;
    const old = workbook.getWorkbook().getSheetBySheetId(subUnitId)?.getCellMatrix();
    for (const [row, cells] of entriesOf(cellValue)) {
      for (const [column, cell] of entriesOf(cells)) {
        const { f, ref } = old?.getValue(row, column) ?? {};
        if (cell?.f && !(ref && f === cell.f)) Object.assign(cell, { ref: null });
      }
    }
  });
}

/**
 * Adds the results of formulas that fill several cells, which the grid keeps apart from its cells. `saved` are the cells
 * of the file: an ordinary formula there has a single result, even where the grid computes a list.
 */
export function addArrayResults(
  { services, workbook }: GridParts,
  sheetId: string,
  cells: GridSheet['cellData'],
  saved: GridSheet['cellData'] = {},
): void {
  const model = services.get(FormulaDataModel);
  const results = model.getArrayFormulaCellData()[workbook.getId()]?.[sheetId] ?? {};
  for (const [row, ranges] of entriesOf(model.getArrayFormulaRange()[workbook.getId()]?.[sheetId] ?? {})) {
    for (const [column, range] of entriesOf(ranges)) {
      const formula = cells[row]?.[column];
      // A blocked formula fills no cells, and its range would overlap others.
      if (!range || !formula?.f || formula.v === '#SPILL!') continue;
      const { f, ref, v, t } = saved[row]?.[column] ?? {};
      if (f === formula.f && !ref && v !== '#SPILL!') {
        Object.assign(formula, { v, t });
        continue;
      }
      formula.ref = rangeAt(row, column, range.endRow - row, range.endColumn - column);
      for (let y = row; y <= range.endRow; y += 1) {
        for (let x = column; x <= range.endColumn; x += 1) {
          const { v, t } = results[y]?.[x] ?? {};
          if (v !== undefined && v !== null) (cells[y] ??= {})[x] = { ...cells[y]?.[x], v, t: t ?? undefined };
        }
      }
    }
  }
}
