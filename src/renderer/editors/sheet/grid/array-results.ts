import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import type { ICellData } from '@univerjs/presets';
import { columnLabel, matchCellRange } from '#shared/workbook/address';
import { type GridCell, type GridRange, type GridSheet, entriesOf } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';

const rangeAt = (row: number, column: number, moreRows: number, moreColumns: number) =>
  `${columnLabel(column + 1)}${row + 1}` +
  (moreRows || moreColumns ? `:${columnLabel(column + 1 + moreColumns)}${row + 1 + moreRows}` : '');

/** Returns the range that the file has for an array formula, at the present place of its cell. */
export function arrayRangeOf({ custom }: ICellData, row: number, column: number): string | undefined {
  const range = matchCellRange(String(custom?.arrayRange ?? ''));
  return range ? rangeAt(row, column, range.bottom - range.top, range.right - range.left) : undefined;
}

type BySheetAndCell<T> = Record<string, Record<number, Record<number, T>>>;

/**
 * The grid keeps the results of array formulas apart from its cells, and moves them with their formula. If they came as
 * values, as in a file, they would stay behind when rows are inserted, and block the formula. Returns a function that
 * hands them over to the grid.
 */
export function takeArrayResults(sheets: GridSheet[]): (parts: Pick<GridParts, 'services' | 'workbook'>) => void {
  const ranges: BySheetAndCell<GridRange> = {};
  const results: BySheetAndCell<Pick<GridCell, 'v' | 't'>> = {};
  for (const { id, cellData } of sheets) {
    for (const [row, cells] of entriesOf(cellData)) {
      for (const key in cells) {
        const cell = cells[key]!;
        const range = cell.ref && matchCellRange(cell.ref);
        if (!range) continue;
        // Computed at once, the grid knows which cells are in the formula's way. Some programs write "#VALUE!".
        if (cell.canGrow && /^#(?:SPILL|VALUE)!$/.test(String(cell.v))) delete cell.v;
        Object.assign(cell, { custom: { arrayRange: cell.ref, canGrow: cell.canGrow } } satisfies ICellData);
        delete cell.ref;
        delete cell.canGrow;
        const [startColumn, endRow, endColumn] = [Number(key), range.bottom - 1, range.right - 1];
        if (endRow === row && endColumn === startColumn) continue;
        ((ranges[id] ??= {})[row] ??= {})[startColumn] = { startRow: row, startColumn, endRow, endColumn };
        for (let y = row; y <= endRow; y += 1) {
          for (const [x, result] of entriesOf(cellData[y] ?? {})) {
            const isInside = x >= startColumn && x <= endColumn;
            if (!isInside || result.v === undefined || (result.f && result !== cell)) continue;
            ((results[id] ??= {})[y] ??= {})[x] = { v: result.v, t: result.t };
            if (result === cell) continue;
            delete result.v;
            delete result.t;
          }
        }
      }
    }
  }
  return ({ services, workbook }) => {
    const model = services.get(FormulaDataModel);
    model.setArrayFormulaRange({ [workbook.getId()]: ranges });
    model.setArrayFormulaCellData({ [workbook.getId()]: results });
  };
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
