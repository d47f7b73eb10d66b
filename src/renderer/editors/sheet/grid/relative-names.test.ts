/*
 * Builds one workbook in the real library and checks how defined names and a cell formula read
 * after rows, columns or cells shift. The cases ask the interceptor service only for the changes a
 * command would bring, its redos and undos, and never run the command itself. The sheet therefore
 * keeps its size and content, and all cases can share one instance.
 */
import {
  IDefinedNamesService,
  LexerTreeBuilder,
  SheetInterceptorService,
  UniverFormulaEnginePlugin,
  UniverSheetsFormulaPlugin,
  UniverSheetsPlugin,
} from '@univerjs/preset-sheets-core';
import { type IWorkbookData, LocaleType, RANGE_TYPE, Univer, UniverInstanceType } from '@univerjs/presets';
import { afterAll, expect, test } from 'vitest';
import { repairEngine } from '#shared/workbook/calculation/repair-engine';
import { keepRelativeNames } from './relative-names.ts';

/**
 * Only B5 is a cell here. D20240101 has a row number past 1048576, and column YTD would come after
 * XFD, the last one.
 */
const FORMULA = '=B5*D20240101+SUM(YTD2023:YTD2024)';

const univer = new Univer({ locale: LocaleType.ZH_CN });
univer.registerPlugins([[UniverSheetsPlugin], [UniverFormulaEnginePlugin], [UniverSheetsFormulaPlugin]]);
univer.createUnit<IWorkbookData, never>(UniverInstanceType.UNIVER_SHEET, {
  id: 'book',
  sheetOrder: ['s'],
  sheets: { s: { id: 's', name: 'S1', rowCount: 99, columnCount: 9, cellData: { 4: { 0: { f: FORMULA } } } } },
});
// oxlint-disable-next-line no-underscore-dangle -- This is how the library hands out its services.
const services = univer.__getInjector();
repairEngine(services);
// Must come before the first test, since it replaces methods on the controller of this instance.
keepRelativeNames(services);
afterAll(() => univer.dispose());

/**
 * Indexes start at 0 and ends are inclusive, so this covers all 9 columns of the sheet.
 */
const ROW_1 = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 8, rangeType: RANGE_TYPE.ROW };
const COLUMN_A = { startRow: 0, endRow: 98, startColumn: 0, endColumn: 0, rangeType: RANGE_TYPE.COLUMN };
const A1 = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 };

// Parts without "$" must stay as written, while those with it follow the cells. `S1!XFD1` is
// tracked as nearly the whole sheet and outlives row 1, but `S1!A$1` is tracked as row 1 alone and
// becomes `#REF!`.
test.each([
  ['VLOOKUP(S1!$A1,S1!$D$1:$E$9,2,0)&"x"', 'VLOOKUP(S1!$A1,S1!$D$2:$E$10,2,0)&"x"', 'insert-row', ROW_1],
  ['VLOOKUP(S1!$A1,S1!$D$1:$E$9,2,0)&"x"', 'VLOOKUP(S1!$B1,S1!$E$1:$F$9,2,0)&"x"', 'insert-col', COLUMN_A],
  ['VLOOKUP(S1!$A1,S1!$D$1:$E$9,2,0)&"x"', 'VLOOKUP(S1!$A1,S1!$D$1:$E$8,2,0)&"x"', 'remove-row', ROW_1],
  // A running total from row 2 on, whose formulas begin there.
  ['SUM(S1!$B$2:$B1)', 'SUM(S1!$B$3:$B1)', 'insert-row', ROW_1],
  ['SUM(S1!$B$2:$B1)', 'SUM(S1!$A$2:$A1)', 'remove-col', COLUMN_A],
  ['S1!$A1 * 1.13', 'S1!$A1 * 1.13', 'remove-row', ROW_1],
  ['S1!XFD1+S1!A$1', 'S1!XFD1+#REF!', 'remove-row', ROW_1],
  ['S1!$A1+S1!$A$1', 'S1!$A1+S1!$A$8', 'move-range', A1],
  ['-S1!$A$1&"a ""b"""', '-#REF!&"a ""b"""', 'remove-row', ROW_1],
  ['(S1!$A$1:$A$2,S1!$C$1)', '(S1!$A$2:$A$3,S1!$C$2)', 'insert-row', ROW_1],
  ['S1!$A$1:$B$2 S1!$B:$B', 'S1!$B$1:$C$2 S1!$C:$C', 'insert-col', COLUMN_A],
  ['S1!$A$1:S1!$A$3', 'S1!$A$2:$A$4', 'insert-row', ROW_1],
  ['S1!$1:$1048576', 'S1!$1:$1048576', 'insert-row', ROW_1],
  ['S1!$A:$XFD', 'S1!$A:$XFD', 'insert-col', COLUMN_A],
  ['S1!$A$2:$A$1048576', 'S1!$A$3:$A$1048576', 'insert-row', ROW_1],
  ['S1!$A$2:$A$1048576', 'S1!$A$2:$A$1048576', 'insert-row', { ...ROW_1, startRow: 4, endRow: 4 }],
  ['S1!$B:$XFD', 'S1!$B:$XFD', 'insert-col', { ...COLUMN_A, startColumn: 3, endColumn: 3 }],
])('%s becomes %s after %s', (formulaOrRefString, expected, command, range) => {
  const name = { id: 'n', name: '名称', formulaOrRefString };
  services.get(IDefinedNamesService).registerDefinedNames('book', { n: name });
  // Inserting and removing read `range`, moving reads the other two. Row index 7 is why `$A$1`
  // turns into `$A$8`.
  const params = {
    unitId: 'book',
    subUnitId: 's',
    range,
    fromRange: range,
    toRange: { ...range, startRow: 7, endRow: 7 },
  };
  const info = { id: `sheet.command.${command}`, params };
  const { redos, undos } = services.get(SheetInterceptorService).onCommandExecute(info);
  // The changes can also concern the formula in A5, so the name's own is picked by its id.
  const [changed, restored] = [redos, undos].map((changes) =>
    changes.map((change) => change.params as typeof name).find(({ id }) => id === name.id)!,
  );
  // Quotes around the sheet name mean the same, so they don't count as a difference.
  expect(changed!.formulaOrRefString.replaceAll("'S1'", 'S1')).toBe(expected);
  expect(restored).toMatchObject(name);
});

test('names that look like cells outside the sheet stay the same when a formula is filled or a row is inserted', () => {
  const moved = FORMULA.replace('B5', 'B6');
  // Zero columns and one row further, as when filling down by one cell.
  expect(services.get(LexerTreeBuilder).moveFormulaRefOffset(FORMULA, 0, 1)).toBe(moved);
  const params = { unitId: 'book', subUnitId: 's', range: ROW_1 };
  const { redos } = services.get(SheetInterceptorService).onCommandExecute({ id: 'sheet.command.insert-row', params });
  expect(JSON.stringify(redos)).toContain(`"${moved}"`);
});
