import type { ICellData, Nullable, Workbook } from '@univerjs/core';
import type { ISetFormulaCalculationResultMutation } from '@univerjs/engine-formula';
import { entriesOf } from '../grid/records.ts';

export const isFormula = (cell: Nullable<ICellData>): boolean => Boolean(cell?.f || cell?.si);

/**
 * Drops results for cells without a formula. The user typed there while they were computed, or the cells are only in the
 * way of an array formula, and have the value and the format that they had then.
 */
export function keepTypedCells(workbook: Workbook, { unitData }: ISetFormulaCalculationResultMutation): void {
  for (const [sheetId, results] of Object.entries(unitData[workbook.getUnitId()] ?? {})) {
    const cells = workbook.getSheetBySheetId(sheetId)?.getCellMatrix();
    for (const [row, columns] of entriesOf(results ?? {})) {
      for (const [column] of entriesOf(columns)) if (!isFormula(cells?.getValue(row, column))) delete columns[column];
    }
  }
}
