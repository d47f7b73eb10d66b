import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import type { ICellData, IUnitRange } from '@univerjs/presets';
import { columnLabel, matchCellRange } from '#shared/workbook/address';
import { isFormula } from '#shared/workbook/calculation/typed-cells';
import { type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { cellAt, touches } from './whole-arrays.ts';

const rangeAt = (row: number, column: number, moreRows: number, moreColumns: number) =>
  `${columnLabel(column + 1)}${row + 1}` +
  (moreRows || moreColumns ? `:${columnLabel(column + 1 + moreColumns)}${row + 1 + moreRows}` : '');

/** Returns the range that the file has for an array formula, at the present place of its cell. */
export function arrayRangeOf({ custom }: ICellData, row: number, column: number): string | undefined {
  const range = matchCellRange(String(custom?.arrayRange ?? ''));
  return range ? rangeAt(row, column, range.bottom - range.top, range.right - range.left) : undefined;
}

/** Adds the results of formulas that fill several cells, which the grid keeps apart from its cells. */
export function addArrayResults(
  { services, workbook }: GridParts,
  sheetId: string,
  cells: GridSheet['cellData'],
): void {
  const model = services.get(FormulaDataModel);
  const results = model.getArrayFormulaCellData()[workbook.getId()]?.[sheetId] ?? {};
  for (const [row, ranges] of entriesOf(model.getArrayFormulaRange()[workbook.getId()]?.[sheetId] ?? {})) {
    for (const [column, range] of entriesOf(ranges)) {
      const formula = cells[row]?.[column];
      // A blocked formula fills no cells, and its range would overlap others.
      if (!range || !formula?.f || formula.v === '#SPILL!') continue;
      // Formulas from the file have their range already.
      if (!formula.ref) formula.canGrow = true;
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

function* arraysOf({ services, workbook }: GridParts) {
  const unitId = workbook.getId();
  for (const [sheetId, rows] of Object.entries(services.get(FormulaDataModel).getArrayFormulaRange()[unitId] ?? {})) {
    for (const [row, columns] of entriesOf(rows)) {
      for (const [column, range] of entriesOf(columns)) yield { unitId, sheetId, row, column, range };
    }
  }
}

/**
 * When a cell changes, the grid forgets what array formulas had there. The results of a calculation that began earlier
 * bring it back, so `forgetAgain` must follow them. It returns the ranges of the formulas that were replaced.
 */
export function followChanges(parts: GridParts): { onStart(): void; forgetAgain(): IUnitRange[] } {
  const model = parts.services.get(FormulaDataModel);
  const forget = model.updateArrayFormulaCellData.bind(model);
  let changes: Parameters<typeof forget>[] = [];
  model.updateArrayFormulaCellData = (...change) => {
    changes.push(change);
    return forget(...change);
  };
  return {
    onStart() {
      changes = [];
    },
    forgetAgain() {
      const before = Array.from(arraysOf(parts));
      const repeat = (change: (typeof changes)[number]) => {
        forget(...change);
        model.updateArrayFormulaRange(...change);
      };
      changes.forEach(repeat);
      // The grid itself keeps the results of a formula that was cut to another sheet.
      for (const { unitId, sheetId, row, column } of Array.from(arraysOf(parts))) {
        const cell = parts.workbook.getWorkbook().getSheetBySheetId(sheetId)?.getCellMatrix().getValue(row, column);
        if (!isFormula(cell)) repeat([unitId, sheetId, { [row]: { [column]: null } }]);
      }
      const sheets = model.getArrayFormulaRange()[parts.workbook.getId()];
      return before.filter(({ sheetId, row, column }) => !sheets?.[sheetId]?.[row]?.[column]);
    },
  };
}

/**
 * Adds the array formulas that fill or need a changed cell. When it was changed, their range may not have been known yet.
 */
export function addArrays(parts: GridParts, changed: IUnitRange[]): void {
  const areas = [...changed];
  for (const { unitId, sheetId, row, column, range } of arraysOf(parts)) {
    if (areas.some((area) => area.sheetId === sheetId && touches(area.range, range)))
      changed.push({ unitId, sheetId, range: cellAt(row, column) });
  }
}
