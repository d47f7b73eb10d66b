import { FormulaDataModel } from '@univerjs/preset-sheets-core';
import { matchCellRange } from '#shared/workbook/address';
import { spanOf } from '#shared/workbook/grid/growing-ranges';
import type { List } from '#shared/workbook/grid/table-references';
import type { GridParts } from './create-grid.ts';

const RANGE = /(?<![\p{L}\d_.$!:])\$?[A-Z]{1,3}\$?\d+:\$?[A-Z]{1,3}\$?\d+/gu;

/**
 * Returns the lists that end directly before a row or column with their totals, without those. What is inserted between
 * them belongs to the list. Rows and columns count from 1.
 */
export function findLists({ services, workbook }: GridParts, sheetId: string, isRow: boolean, end: number): List[] {
  const formulas = services.get(FormulaDataModel);
  const sheet = workbook.getSheetBySheetId(sheetId)!;
  const cells = sheet.getSheet();
  const cellAt = (line: number, side: number) =>
    isRow ? cells.getCellRaw(line - 1, side - 1) : cells.getCellRaw(side - 1, line - 1);

  /** Returns the first row or column of what a total counts, or undefined if the cell has no total. */
  function totalAt(line: number, side: number): number | undefined {
    const cell = cellAt(line, side);
    if (!cell?.f && !cell?.si) return undefined;
    const [row, column] = isRow ? [line, side] : [side, line];
    const formula = formulas.getFormulaStringByCell(row - 1, column - 1, sheetId, workbook.getId()) ?? '';
    for (const [text] of formula.matchAll(RANGE)) {
      const range = matchCellRange(text);
      if (!range) continue;
      const [first, last] = spanOf(range, isRow);
      const sides = spanOf(range, !isRow);
      if (last === line - 1 && first < last && sides.every((each) => each === side)) return first;
    }
    return undefined;
  }

  const isFilled = (side: number, first: number) => {
    for (let line = end; line >= first - 1 && line > 0; line -= 1)
      if ((cellAt(line, side)?.v ?? '') !== '') return true;
    return false;
  };
  const lists: { first: number; from: number; to: number }[] = [];
  const sides = isRow ? cells.getColumnCount() : cells.getRowCount();
  for (let side = 1; side <= sides; side += 1) {
    const first = totalAt(end, side);
    // A moving average starts further down than the one above it. A grand total also covers what the subtotal counts.
    if (!first || first > (totalAt(end - 1, side) ?? first)) continue;
    const list = lists.at(-1);
    if (list && side <= list.to) {
      list.first = Math.max(list.first, first);
      continue;
    }
    let [from, to] = [side, side];
    while (from > 1 && isFilled(from - 1, first)) from -= 1;
    while (to < sides && isFilled(to + 1, first)) to += 1;
    lists.push({ first, from, to });
  }
  return lists.map(({ first, from, to }) => {
    const [top, left, bottom, right] = isRow ? [first, from, end - 1, to] : [from, first, to, end - 1];
    return { sheetName: sheet.getSheetName(), range: { top, left, bottom, right } };
  });
}
