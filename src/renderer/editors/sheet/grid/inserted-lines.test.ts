import {
  FormulaDataModel,
  IDefinedNamesService,
  InsertRowCommand,
  LexerTreeBuilder,
  SheetInterceptorService,
  UpdateFormulaController,
} from '@univerjs/preset-sheets-core';
import { expect, test } from 'vitest';
import type { GridParts } from './create-grid.ts';
import { countInsertedLines } from './inserted-lines.ts';

type Column = (number | string | undefined)[];

/** Inserts a row into a sheet with one column, and returns the formula in its last row. `row` counts from 0. */
function totalAfterInsertion(column: Column, row: number): unknown {
  const total = column.length - 1;
  const formulaAt = (line: number) => (typeof column[line] === 'string' ? column[line] : undefined);
  const cells = {
    getName: () => 'S1',
    getColumnCount: () => 1,
    getRowCount: () => column.length,
    getCellRaw: (line: number) => ({ v: column[line], f: formulaAt(line) }),
  };
  const sheet = { getSheetId: () => 'S1', getSheetName: () => 'S1', getSheet: () => cells };
  const updater = { _getMovedFormula: (..._: unknown[]): unknown => undefined };
  const interceptors = {
    onCommandExecute: (_: object): object => {
      // oxlint-disable-next-line no-underscore-dangle -- The library's own name.
      const formula = updater._getMovedFormula({ f: formulaAt(total) }, total, 0, { sheetId: 'S1' });
      return { redos: [], undos: [], formula };
    },
  };
  const services = new Map<unknown, unknown>([
    [FormulaDataModel, { getFormulaStringByCell: formulaAt }],
    [LexerTreeBuilder, new LexerTreeBuilder()],
    [IDefinedNamesService, { getDefinedNameMap: () => ({}) }],
    [UpdateFormulaController, updater],
    [SheetInterceptorService, interceptors],
  ]);
  const workbook = { getId: () => 'W', getSheetBySheetId: () => sheet, getSheetByName: () => sheet };
  countInsertedLines({ services, workbook } as unknown as GridParts, () => []);
  const params = { subUnitId: 'S1', range: { startRow: row, endRow: row } };
  return (interceptors.onCommandExecute({ id: InsertRowCommand.id, params }) as { formula: unknown }).formula;
}

test.each<[place: string, Column, row: number, formula: string]>([
  ['directly above the total', [10, 20, 30, '=SUM(A1:A3)'], 3, '=SUM(A1:A4)'],
  ['above a blank row', [10, 20, 30, undefined, '=SUM(A1:A3)'], 3, '=SUM(A1:A4)'],
  ['below a blank row', [10, 20, 30, undefined, '=SUM(A1:A3)'], 4, '=SUM(A1:A5)'],
  ['below a blank row that the total covers', [10, 20, 30, undefined, '=SUM(A1:A4)'], 4, '=SUM(A1:A5)'],
])('a total counts a row that is inserted %s', (_, column, row, formula) => {
  expect(totalAfterInsertion(column, row)).toBe(formula);
});
