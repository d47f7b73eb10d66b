/*
 * Checks next fire times, minute matching and field parsing against fixed tables, then against
 * croner on pseudo-random expressions. Start times are written as UTC text without a zone and
 * results are read back as UTC, even when the expression follows another zone's clock, so expected
 * values there are shifted by the zone's offset. The random part computes each answer twice and
 * leaves out Berlin cases around clock changes, where the two implementations follow different
 * rules.
 */
import { Cron } from 'croner';
import { describe, expect, test } from 'vitest';
import { cronMatchesMinute, nextCronFireAt, parseField } from './cron-expression.ts';

const utc = (text: string) => Date.parse(`${text}Z`);
const next = (expression: string, from: string, timeZone = 'UTC', days?: number) => {
  const at = nextCronFireAt(expression, timeZone, utc(from), days);
  return at && new Date(at).toISOString().slice(0, 16);
};

// The search starts with the minute after the given one, so 09:00:00 leads to the next day while
// 08:59:30 still gives 09:00. A step needs a range or a star to have an effect: 5/15 matches
// minute 5 alone, so 00:05 is followed by 01:05. A step of 0 leaves no minutes, hence undefined.
test.each([
  ['0 9 * * *', '2026-03-10T08:59:30', '2026-03-10T09:00'],
  ['0 9 * * *', '2026-03-10T09:00:00', '2026-03-11T09:00'],
  // The 13th and every Friday.
  ['0 0 13 * 5', '2026-03-07T00:00', '2026-03-13T00:00'],
  ['0 0 13 * 5', '2026-03-13T00:00', '2026-03-20T00:00'],
  ['0 0 9 ? * 1', '2026-03-10T00:00', '2026-03-16T09:00'],
  ['0 0 9 1 * ? *', '2026-03-10T00:00', '2026-04-01T09:00'],
  ['0 9 * * 7', '2026-03-10T00:00', '2026-03-15T09:00'],
  ['0 9 * jan MON-WED', '2026-03-10T00:00', '2027-01-04T09:00'],
  ['5/15 * * * *', '2026-03-10T00:05', '2026-03-10T01:05'],
  ['0 30 8 1 1 ? 2029', '2026-03-10T00:00', '2029-01-01T08:30'],
  ['0 0 29 2 *', '2026-03-10T00:00', '2028-02-29T00:00'],
  ['*/0 * * * *', '2026-03-10T00:00', undefined],
  ['0 9 * *', '2026-03-10T00:00', undefined],
])('%s after %s fires at %s', (expression, from, expected) => {
  expect(next(expression, from)).toBe(expected);
});

describe('across daylight saving changes', () => {
  const berlin = 'Europe/Berlin';
  test.each([
    // 29 March 2026 has no 02:30; the day is an hour short.
    ['30 2 * * *', '2026-03-28T12:00', '2026-03-30T00:30'],
    ['0 12 29 * *', '2026-03-29T08:00', '2026-03-29T10:00'],
    ['*/15 * * * *', '2026-03-29T00:50', '2026-03-29T01:00'],
    // On 25 October 2026, 02:30 occurs twice.
    ['30 2 * * *', '2026-10-24T12:00', '2026-10-25T00:30'],
    ['0 9 * * *', '2026-10-25T04:00', '2026-10-25T08:00'],
  ])('%s after %s fires at %s', (expression, from, expected) => {
    expect(next(expression, from, berlin)).toBe(expected);
  });

  // Midnight at UTC-4 would be 04:00Z, but the clock then already shows 01:00. Going back 13 hours
  // from 13:00 lands on 23:00 of the day before, so localDayStart has to add the missing hour.
  test('handles a day that starts at 01:00', () => {
    // Chile skips midnight on 6 September 2026.
    expect(next('0 1 * * *', '2026-09-05T12:00', 'America/Santiago')).toBe('2026-09-06T04:00');
  });
});

test('ignores fire times beyond the horizon', () => {
  expect(next('0 0 31 * *', '2026-03-01T00:00', 'UTC', 5)).toBeUndefined();
  expect(next('0 0 31 * *', '2026-03-01T00:00', 'UTC', 40)).toBe('2026-03-31T00:00');
});

test('matches a minute in the given time zone', () => {
  expect(cronMatchesMinute('0 9 * * *', utc('2026-03-10T01:00:59'), 'Asia/Shanghai')).toBe(true);
  expect(cronMatchesMinute('0 9 * * *', utc('2026-03-10T01:00:59'), 'UTC')).toBe(false);
  expect(() => cronMatchesMinute('0 9 * * *', 0, 'Mars/Base')).toThrow();
});

test.each([
  ['1,5-7,20-30/5', [1, 5, 6, 7, 20, 25, 30]],
  ['10-5', []],
  ['58-70', [58, 59]],
  ['L, 3,x/2', [3]],
])('parses the field %s as %s', (text, values) => {
  expect([...parseField(text, 0, 59)]).toEqual(values);
});

test.each(['UTC', 'Asia/Shanghai', 'Europe/Berlin'])(
  'agrees with another library on random expressions in %s',
  (zone) => {
    let seed = 7;
    const random = (min: number, max: number) => min + ((seed = (seed * 48_271) % 2_147_483_647) % (max - min + 1));
    const field = (min: number, max: number) => {
      // Stopping at max - 1 leaves room for a higher end, so no range is reversed and empty.
      const from = random(min, max - 1);
      const range = `${from}-${random(from + 1, max)}`;
      return ['*', '*', `${from}`, range, `*/${random(2, 5)}`, `${range}/2`, `${from},${random(min, max)}`][
        random(0, 6)
      ];
    };
    const changes = [utc('2026-03-29T01:00'), utc('2026-10-25T01:00')];
    const isNearChange = (instant: number) => changes.some((change) => Math.abs(instant - change) <= 3_600_000);
    let compared = 0;
    for (let round = 0; round < 400; round += 1) {
      // Day numbers are drawn up to 28, which every month has, so each expression has a next run.
      const expression = [field(0, 59), field(0, 23), field(1, 28), field(1, 12), field(0, 6)].join(' ');
      // Every other round starts within two days of a clock change.
      const from =
        round % 2
          ? changes[random(0, 1)]! + random(-2880, 600) * 60_000
          : utc('2026-01-01T00:00') + random(0, 3e7) * 1000;
      const expected = new Cron(expression, { timezone: zone }).nextRun(new Date(from))!.getTime();
      const actual = nextCronFireAt(expression, zone, from)!;
      // The library moves a skipped time to the next hour and fires a repeated one once; here the wall clock decides.
      const [year, at] = [new Date(expected).getUTCFullYear(), Math.min(expected, actual)];
      // The list of changes covers 2026 only, so a later Berlin run can't be tested for nearness
      // to one.
      if (zone === 'Europe/Berlin' && (isNearChange(from) || isNearChange(at) || year > 2026)) continue;
      expect(new Date(actual), `${expression} after ${new Date(from).toISOString()}`).toEqual(new Date(expected));
      compared += 1;
    }
    // Without this, skipping too many rounds would go unnoticed.
    expect(compared).toBeGreaterThan(300);
  },
);
