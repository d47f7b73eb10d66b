/*
 * Checks that cell labels count from 1, raise 0 to 1, and carry from Z into two and three letters.
 */
import { expect, test } from 'vitest';
import { a1CellLabel } from './labels.ts';

test.each([
  [0, 0, 'A1'],
  [2, 26, 'Z2'],
  [1, 28, 'AB1'],
  [9, 703, 'AAA9'],
])('labels row %i, column %i as %s', (row, column, label) => {
  expect(a1CellLabel(row, column)).toBe(label);
});
