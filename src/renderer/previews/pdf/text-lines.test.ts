import { expect, test } from 'vitest';
import type { TextPiece } from './page-text.ts';
import { findCellGaps } from './text-lines.ts';

/** A line of which only the wide blanks matter, given by their places and widths. */
const lineOf = (...blanks: [left: number, width: number][]) =>
  blanks.map(([left, width], index) => {
    const item = { str: ' ', width, transform: [10, 0, 0, 10, left, 0] };
    return { item, isLineEnd: index === blanks.length - 1 } as TextPiece;
  });

test.each([
  [
    'a table, also for its blank cells',
    [lineOf([100, 50], [200, 50]), lineOf([90, 160]), lineOf([220, 20])],
    '1 1 2 1',
  ],
  [
    'justified text only in its widest line',
    [lineOf([100, 12], [200, 12]), lineOf([40, 12]), lineOf([150, 12])],
    '1 1',
  ],
])('wide blanks become tabs in %s', (_, lines, expected) => {
  const tabs = [...findCellGaps(lines.flat()).values()];
  expect(tabs.map(({ length }) => length).join(' ')).toBe(expected);
});
