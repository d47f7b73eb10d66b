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

test('after an inserted row, thousands of calls of INDIRECT are computed again as few ranges, but none for another file', () => {
  const univer = new Univer({ locale: LocaleType.ZH_CN });
  univer.registerPlugins([[UniverSheetsPlugin], [UniverFormulaEnginePlugin], [UniverSheetsFormulaPlugin]]);
  const ownFile = `=INDIRECT("'"&TEXT(ROW(A1),"[DBNum1]")&"月'!B2")`;
  const anotherFile = `=INDIRECT("'["&TRIM(A1)&"]一月'!B2")`;
  const rows = Array.from({ length: 2000 }, (_, row) => [row, { 2: { f: row === 999 ? anotherFile : ownFile } }]);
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
  const lines = dirtyRanges!.slice(0, 2).map((each) => [each.range.startRow, each.range.endRow]);
  expect(lines).toEqual([
    [0, 998],
    [1000, 1999],
  ]);
  univer.dispose();
});
