import { FormulaDataModel, ISheetClipboardService } from '@univerjs/preset-sheets-core';
import { type GridRange, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { cellAt, touches } from './whole-arrays.ts';

/**
 * Where a formula fills several cells, the grid copies the formula alone, and the other cells as empty ones. Copies their
 * values instead if the formula isn't copied with them.
 */
export function copyResults({ services, workbook }: GridParts): void {
  const model = services.get(FormulaDataModel);
  let sheetId = '';
  let ranges: GridRange[] = [];
  services.get(ISheetClipboardService).addClipboardHook({
    id: 'copied-results',
    onBeforeCopy(unitId, subUnitId, copied) {
      sheetId = subUnitId;
      ranges = [];
      for (const [row, columns] of entriesOf(model.getArrayFormulaRange()[unitId]?.[sheetId] ?? {})) {
        for (const [column, range] of entriesOf(columns)) if (!touches(copied, cellAt(row, column))) ranges.push(range);
      }
    },
    getCellValueBySpecialMatrix(row, column) {
      const sheet = workbook.getWorkbook().getSheetBySheetId(sheetId)!;
      const cell = sheet.getCellRaw(row, column);
      const result = model.getArrayFormulaCellData()[workbook.getId()]?.[sheetId]?.[row]?.[column];
      const isFilled = ranges.some((range) => touches(range, cellAt(row, column)));
      if (!isFilled || !result || (cell?.v ?? cell?.p)) return undefined;
      return { ...cell, v: result.v, t: result.t, displayV: String(sheet.getCell(row, column)?.v ?? '') };
    },
  });
}
