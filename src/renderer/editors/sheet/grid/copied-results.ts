import { FormulaDataModel, ISheetClipboardService } from '@univerjs/preset-sheets-core';
import { extractPureTextFromCell } from '@univerjs/presets';
import { type GridRange, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { raisedTextOf } from './rich-text.ts';
import { cellAt, touches } from './whole-arrays.ts';

/**
 * Where a formula fills several cells, the grid copies the formula alone, and the other cells as empty ones. Copies their
 * texts, too, and their values if the formula isn't copied with them. Raised digits stay raised for other programs.
 */
export function copyResults({ services, workbook }: GridParts): void {
  const model = services.get(FormulaDataModel);
  let sheetId = '';
  /** What is filled by formulas that aren't copied. */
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
      const raised = raisedTextOf(cell);
      if (raised) return { ...cell, displayV: raised };
      const result = model.getArrayFormulaCellData()[workbook.getId()]?.[sheetId]?.[row]?.[column];
      if (!result || (cell?.v ?? cell?.p)) return undefined;
      const isFilled = ranges.some((range) => touches(range, cellAt(row, column)));
      // The text for other programs, which the grid leaves out for cells that it has no record of.
      const displayV = extractPureTextFromCell(sheet.getCell(row, column));
      return { ...cell, ...(isFilled && { v: result.v, t: result.t }), displayV };
    },
  });
}
