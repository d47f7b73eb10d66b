import { expect, test } from 'vitest';
import { buildFullFileSplitRows, parseHunkLines, toSplitRows } from './diff-rows.ts';
import { reviewFileRelativeDir } from './review-files.ts';

const MARKER = '\\ No newline at end of file';
const hunk = (oldStart: number, newStart: number, ...lines: string[]) => ({
  oldStart,
  newStart,
  oldLines: 0,
  newLines: 0,
  lines,
});

test.each([
  [hunk(4, 4, '-a', '-b', '+c', ' d'), ['4a|4c', '5b|', '6d|5d']],
  [hunk(0, 1, '+a', MARKER), ['|1a', `|${MARKER}`]],
  [hunk(1, 1, ' a', MARKER), ['1a|1a']],
  [hunk(1, 1, ' a\r', '-b\r', '+b'), ['1a|1a', '2b\r|2b']],
  [hunk(1, 1, '-b', MARKER, '+b\r', '+c', MARKER), ['1b|1b', `${MARKER}|2c`, `|${MARKER}`]],
])('pairs the lines of hunk %#', (changes, expected) => {
  const rows = toSplitRows(parseHunkLines(changes)).map(
    ({ left, right }) => `${left?.oldNo ?? ''}${left?.text ?? ''}|${right?.newNo ?? ''}${right?.text ?? ''}`,
  );
  expect(rows).toEqual(expected);
});

const wholeFile = (...args: Parameters<typeof buildFullFileSplitRows>) =>
  buildFullFileSplitRows(...args)?.map(({ left, right }) =>
    [left, right].map((cell) => (cell ? `${cell.no}${cell.text}${cell.changed ? '*' : ''}` : '')).join('|'),
  );

test('fills the gaps between hunks and hides carriage returns', () => {
  const hunks = [hunk(3, 4, '-x\r', '+d\r'), hunk(1, 1, ' a\r', '+b\r')];
  expect(wholeFile('a\r\nb\r\nc\r\nd\r\ne\r\n', hunks)).toEqual(['1a|1a', '|2b*', '2c|3c', '3x*|4d*', '4e|5e']);
});

test('marks a line that was appended to a file without a final newline', () => {
  expect(wholeFile('a\nb\n', [hunk(1, 1, '-a', MARKER, '+a', '+b')])).toEqual(['1a*|1a*', '|2b*']);
});

test('shows whole files of up to 6000 lines', () => {
  expect(wholeFile('a\n'.repeat(6000), [])).toHaveLength(6000);
  expect(wholeFile('a\n'.repeat(6001), [])).toBeUndefined();
});

test.each([
  ['C:\\ws\\src\\a.txt', 'src'],
  ['C:\\ws\\a.txt', ''],
  ['C:\\ws2\\a.txt', 'C:\\ws2'],
])('shows the folder of %s', (path, expected) => {
  expect(reviewFileRelativeDir(path, 'c:/ws/')).toBe(expected);
});
