/*
 * Tests the saver with a fake job runner, and the shift log that tells it which rows have moved.
 * The saver tests follow one file through a refused, an accepted and a later export. The log tests
 * check that copies inherit earlier steps and that steps which undo each other leave an empty
 * state, since the saver compares that state to choose between a patch and an export.
 */
import { expect, test, vi } from 'vitest';
import type { GridWorkbook } from '#shared/workbook/grid/records';
import { ShiftLog, historyOf } from './grid/shift-log.ts';
import type { RunJob } from './run-job.ts';
import { type SaveQuestion, WorkbookSaver } from './workbook-saver.ts';

const [LOADED, PLAIN, COMPLETE] = [1, 2, 3].map((byte) => Uint8Array.of(byte));
/**
 * The id is the same each time, so a different name means a renamed sheet, not a new one.
 */
const withSheet = (name: string) =>
  ({
    sheets: [{ id: 'a', name, freeze: {}, mergeData: [], rowData: {}, columnData: {}, cellData: {} }],
  }) as unknown as GridWorkbook;

test('drawings are dropped only with consent, and come back with the next export', async () => {
  const preserve = vi.fn<(...args: unknown[]) => Promise<unknown>>().mockRejectedValue(new Error('damaged'));
  // Only the job that carries the drawings over can fail here. The export itself yields PLAIN,
  // which tells a file without drawings from COMPLETE.
  const run = (async (name, ...args) =>
    name === 'preserve' ? preserve(...args) : name === 'losses' ? { losses: [], filters: new Map() } : PLAIN) as RunJob;
  const showFilteredRows = async () => withSheet('新');
  let mayDrop = false;
  // Agrees to each export, so the outcome depends only on the second question, about the drawings.
  const ask = async ({ kind }: SaveQuestion) => kind === 'export' || mayDrop;
  const saver = new WorkbookSaver(
    { bytes: LOADED!, records: withSheet('旧'), shifts: '' },
    { run, ask, showFilteredRows, isCurrent: () => true },
  );

  expect(await saver.build(withSheet('新'), '')).toBeUndefined();
  mayDrop = true;
  const version = await saver.build(withSheet('新'), '');
  expect(version?.bytes).toBe(PLAIN);
  saver.accept(version!);

  preserve.mockResolvedValue(COMPLETE);
  // The shifts differ from the accepted version's, which leads to an export again.
  expect((await saver.build(withSheet('更新'), 'a row insert 1 1,b row insert 1 1'))?.bytes).toBe(COMPLETE);
  // The drawings come from LOADED although PLAIN was saved in between. The sheet is keyed by its
  // name in the loaded file, and the step of sheet b is left out of its history.
  expect(preserve).toHaveBeenLastCalledWith(
    PLAIN,
    LOADED,
    new Map([['旧', { name: '更新', shifts: ['a row insert 1 1'] }]]),
    [],
    true,
  );
});

test('a copied sheet follows what moved in its original before', () => {
  const log = new ShiftLog();
  log.record('sheet.mutation.insert-row', { subUnitId: 'a', range: rows(1) }, () => 100);
  log.recordCopy('b', 'a');
  log.record('sheet.mutation.insert-row', { subUnitId: 'a', range: rows(5) }, () => 100);
  log.record('sheet.mutation.insert-row', { subUnitId: 'b', range: rows(7) }, () => 100);
  const steps = log.state.split(',');
  // The copy was made after the first insertion, so it inherits that one but not the original's
  // later insertion at row 5.
  expect(historyOf('b', steps)).toEqual({ originalId: 'a', shifts: ['a row insert 1 1', 'b row insert 7 7'] });
  expect(historyOf('a', steps).shifts).toEqual(['a row insert 1 1', 'a row insert 5 5']);
  // A copy that is removed again must leave no trace in the state.
  log.recordCopy('c', 'a');
  log.recordRemoval('c');
  // An undone deletion inserts the copy again, as it was.
  log.recordRemoval('b');
  log.recordCopy('b', 'a');
  expect(log.state).toBe(steps.join());
});

/**
 * Rows count from zero and the end is included.
 */
const rows = (startRow: number, endRow = startRow) => ({ startRow, endRow, startColumn: 0, endColumn: 9 });

// A move's target is given in positions from before the move. Moving rows 1 and 2 to 6 puts them
// at 4 and 5, because the rows between close up; moving 4 and 5 to 1 restores the order.
test.each([
  ['insert-row', { range: rows(2) }, 'remove-rows', { range: rows(2) }, true],
  ['insert-row', { range: rows(2) }, 'remove-rows', { range: rows(5) }, false],
  [
    'move-rows',
    { sourceRange: rows(1, 2), targetRange: rows(6, 7) },
    'move-rows',
    { sourceRange: rows(4, 5), targetRange: rows(1, 2) },
    true,
  ],
  [
    'move-rows',
    { sourceRange: rows(1, 2), targetRange: rows(6, 7) },
    'move-rows',
    { sourceRange: rows(1, 2), targetRange: rows(6, 7) },
    false,
  ],
])('%s %j, then %s %j: the rows are back in place: %s', (first, one, second, two, isBack) => {
  const log = new ShiftLog();
  log.record(`sheet.mutation.${first}`, one, () => 100);
  log.record(`sheet.mutation.${second}`, two, () => 100);
  expect(log.state === '').toBe(isBack);
});

test('rows that are added at the end of the sheet, and removed there by an undo, move nothing', () => {
  const log = new ShiftLog();
  // The callback gives the row count after the change. Rows 200 to 499 of 500 are the last ones,
  // so no row lies behind them to be moved.
  log.record('sheet.mutation.insert-row', { range: rows(200, 499) }, () => 500);
  expect(log.state).toBe('');
  log.record('sheet.mutation.remove-rows', { range: rows(200, 499) }, () => 200);
  expect(log.state).toBe('');
  // With 201 rows afterwards, the row that was at 199 is now at 200, so this one does count.
  log.record('sheet.mutation.insert-row', { range: rows(199) }, () => 201);
  expect(log.state).not.toBe('');
});
