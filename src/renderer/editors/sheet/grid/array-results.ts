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

function* arraysOf(parts: GridParts) {
  const unitId = parts.workbook.getId();
  for (const [sheetId, rows] of Object.entries(
    parts.services.get(FormulaDataModel).getArrayFormulaRange()[unitId] ?? {},
  )) {
    const cells = parts.workbook.getWorkbook().getSheetBySheetId(sheetId)?.getCellMatrix();
    for (const [row, columns] of entriesOf(rows)) {
      for (const [column, range] of entriesOf(columns))
        yield { unitId, sheetId, row, column, range, hasFormula: isFormula(cells?.getValue(row, column)) };
    }
  }
}

/** Forgets results of array formulas that were removed while they were computed. Returns the ranges that they filled. */
export function forgetOldArrays(parts: GridParts): IUnitRange[] {
  const model = parts.services.get(FormulaDataModel);
  const old = Array.from(arraysOf(parts)).filter(({ hasFormula }) => !hasFormula);
  const cells: Record<string, Record<number, Record<number, null>>> = {};
  for (const { sheetId, row, column } of old) ((cells[sheetId] ??= {})[row] ??= {})[column] = null;
  for (const [sheetId, changes] of Object.entries(cells)) {
    model.updateArrayFormulaCellData(parts.workbook.getId(), sheetId, changes);
    model.updateArrayFormulaRange(parts.workbook.getId(), sheetId, changes);
  }
  return old.map(({ unitId, sheetId, range }) => ({ unitId, sheetId, range }));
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
