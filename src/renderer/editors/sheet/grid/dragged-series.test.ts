import { expect, test } from 'vitest';
import { serialToUtcDate, utcToSerial } from '#shared/workbook/dates';
import { continueDates, continueNumbers } from './dragged-series.ts';

test.each([
  [
    ['2026-01-01', '2026-02-01'],
    ['2026-03-01', '2026-04-01', '2026-05-01'],
  ],
  [
    ['2025-11-30', '2026-01-30'],
    ['2026-03-30', '2026-05-30', '2026-07-30'],
  ],
  [
    ['2026-01-31', '2026-02-28'],
    ['2026-03-31', '2026-04-30', '2026-05-31'],
  ],
  [
    ['2024-02-29', '2025-02-28'],
    ['2026-02-28', '2027-02-28', '2028-02-29'],
  ],
  [
    ['2026-03-15', '2026-02-15'],
    ['2026-01-15', '2025-12-15', '2025-11-15'],
  ],
  [['2026-01-01', '2026-01-08'], undefined],
  [['2026-01-01', '2026-02-02'], undefined],
  [['2026-01-01'], undefined],
])('%s go on with %s', (dates, next) => {
  const serials = dates.map((date) => utcToSerial(Date.parse(date), false));
  const toDay = (serial: number) => serialToUtcDate(serial, false).toISOString().slice(0, 10);
  expect(continueDates(serials, 3, false)?.map(toDay)).toEqual(next);
});

test.each([
  [
    [2, 4, 8],
    [10.6666666666667, 13.6666666666667],
  ],
  [
    [0.048_123, 0.048_124],
    [0.048_125, 0.048_126],
  ],
  [[5], undefined],
])('%s go on with %s', (numbers, next) => {
  expect(continueNumbers(numbers, 2)).toEqual(next);
});
