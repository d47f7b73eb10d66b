import {
  IActiveDirtyManagerService,
  InsertRowMutation,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import { type IWorkbookData, LocaleType, Univer, UniverInstanceType, type Workbook } from '@univerjs/presets';
import { expect, test } from 'vitest';
import type { GridParts } from './create-grid.ts';
import { followSheetRanges } from './sheet-ranges.ts';

/** Returns the first and last rows of the ranges that are computed again after a row is inserted below the formulas. */
function rowsComputedAgain(formulas: string[]) {
  const univer = new Univer({ locale: LocaleType.ZH_CN });
  univer.registerPlugins([[UniverSheetsPlugin], [UniverFormulaEnginePlugin], [UniverSheetsFormulaPlugin]]);
  const rows = formulas.map((f, row) => [row, { 2: { f } }]);
  const sheet = { id: 's', name: 'S1', rowCount: 3000, columnCount: 9, cellData: Object.fromEntries(rows) };
  const data = { id: 'book', sheetOrder: ['s'], sheets: { s: sheet } };
  const book = univer.createUnit<IWorkbookData, Workbook>(UniverInstanceType.UNIVER_SHEET, data);
  // oxlint-disable-next-line no-underscore-dangle -- This is how the library hands out its services.
  const services = univer.__getInjector();
  const workbook = { getId: () => 'book', getWorkbook: () => book };
  followSheetRanges({ api: { addEvent: () => undefined, Event: {} }, services, workbook } as unknown as GridParts);
  const range = { startRow: 2500, endRow: 2500, startColumn: 0, endColumn: 8 };
  const { dirtyRanges } = services
    .get(IActiveDirtyManagerService)
    .get(InsertRowMutation.id)!
    .getDirtyData({ id: InsertRowMutation.id, params: { unitId: 'book', subUnitId: 's', range } });
  univer.dispose();
  return dirtyRanges!.map((each) => [each.range.startRow, each.range.endRow]);
}

test('after an inserted row, thousands of calls of INDIRECT are compared with few changed ranges', () => {
  const formulas = Array.from({ length: 2000 }, (_, row) => (row === 999 ? '=1' : '=INDIRECT("B1")'));
  expect(rowsComputedAgain(formulas)).toEqual([
    [0, 998],
    [1000, 1999],
  ]);
});

test('after an inserted row, INDIRECT is computed again in a text with a format such as [h]:mm, but not with a table', () => {
  const formulas = ['=TEXT(INDIRECT(A1&"!B2"),"[h]:mm")', '=SUM(INDIRECT("T[额]"))', '=INDIRECT("R[-1]C",FALSE)'];
  expect(rowsComputedAgain(formulas)).toEqual([
    [0, 0],
    [2, 2],
  ]);
});
