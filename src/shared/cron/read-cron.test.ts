/*
 * Checks how cron expressions are read as schedules, which date a one-time job gets, and when two
 * expressions count as the same times. Fixed tables cover the special forms. The random test then
 * walks through time minute by minute, asking isRunTime whether the reading would run, and
 * compares each hit with nextCronFireAt, so a reading passes only if it predicts the real runs.
 */
import { expect, test } from 'vitest';
import { HOUR_MS, MINUTE_MS, nextCronFireAt } from './cron-expression.ts';
import type { IntervalSchedule } from './cron.ts';
import { ALL_WEEKDAYS, type CronJobFacts, type ScheduleReading, isSameCron, readCron } from './read-cron.ts';

test.each<[string, Partial<ScheduleReading>]>([
  ['0 0 */10 * *', { kind: 'monthly', days: [1, 11, 21, 31], hour: 0, minute: 0 }],
  ['*/90 * * * *', { kind: 'interval', everyMs: HOUR_MS }],
  ['0 */24 * * *', { kind: 'weekly', weekdays: ALL_WEEKDAYS, hour: 0, minute: 0 }],
  ['*/15 9-18/3 * * *', { kind: 'odd-interval', everyMs: 15 * MINUTE_MS, hours: [9, 12, 15, 18] }],
  ['0 */15 * ? * MON *', { kind: 'interval', everyMs: 15 * MINUTE_MS, weekdays: [1] }],
  // Restricting both fields means either day.
  ['0 9 15 * 0-6', { kind: 'other' }],
  ['75 9 * * *', { kind: 'other' }],
  ['0 9 * * 5L', { kind: 'other' }],
  ['59 23 31 2 *', { kind: 'other' }],
  ['0 9 29 2 *', { kind: 'yearly', month: 2, day: 29, hour: 9, minute: 0 }],
])('reads %s as %o', (expression, reading) => {
  expect(readCron(expression)).toMatchObject(reading);
});

test.each<[string, string, CronJobFacts]>([
  ['0 9 5 7 *', '2026-07-05T09:00Z', {}],
  ['0 9 1 1 *', '2027-01-01T09:00Z', {}],
  ['0 9 29 2 *', '2028-02-29T09:00Z', {}],
  ['0 9 5 7 *', '2026-07-05T00:00Z', { timezone: 'Asia/Tokyo' }],
  ['0 0 9 5 7 ? 2031', '2031-07-05T09:00Z', { deleteAfterRun: false }],
  // It has been running for some minutes.
  ['0 10 15 6 *', '2026-06-15T10:00Z', {}],
])('the one-time job %s runs at %s', (expression, runAt, facts) => {
  const changedAt = Date.parse('2026-06-15T10:05Z');
  // The facts come last so that a row can replace the zone or deleteAfterRun. With the shared
  // changedAt in June 2026, 5 July is still ahead, while 1 January moves on to 2027.
  const job = { timezone: 'UTC', deleteAfterRun: true, changedAt, ...facts };
  expect(readCron(expression, job)).toEqual({ kind: 'once', runAt: Date.parse(runAt) });
});

test.each([
  ['0 9 * * 1-5', '0 0 09 ? * MON,TUE,WED,THU,FRI *', true],
  ['*/30 */1 * * 0', '0,30 * * * 7', true],
  ['0 9 * * *', '0 9 * * 0-6', true],
  ['0 9 * * 1-5', '0 9 * * 1-6', false],
  // This one runs every day.
  ['0 9 * * 1', '0 9 1-31 * 1', false],
  ['0 9 L * *', '0 9 15W * *', false],
  ['写周报', '写月报', false],
])('whether %s and %s are the same times: %s', (one, other, isSame) => {
  expect(isSameCron(one, other)).toBe(isSame);
});

test('an expired job has missed the last such date, however recently it was changed', () => {
  // Rounded down to a whole minute, since cron has no seconds and the result must be equal to the
  // millisecond.
  const runAt = Math.floor(Date.now() / MINUTE_MS - 5) * MINUTE_MS;
  const date = new Date(runAt);
  const clock = [date.getUTCMinutes(), date.getUTCHours(), date.getUTCDate(), date.getUTCMonth() + 1];
  const job = { timezone: 'UTC', deleteAfterRun: true, expired: true, changedAt: Date.now() };
  expect(readCron(`${clock.join(' ')} *`, job)).toEqual({ kind: 'once', runAt });
});

test('says when random expressions really run', () => {
  let seed = 11;
  const random = (min: number, max: number) => min + ((seed = (seed * 48_271) % 2_147_483_647) % (max - min + 1));
  const pick = (...texts: string[]) => texts[random(0, texts.length - 1)]!;
  const range = (max: number) => {
    const from = random(0, max - 1);
    return `${from}-${random(from + 1, max)}`;
  };
  let described = 0;
  for (let round = 0; round < 200; round += 1) {
    const minute = pick('*', '0', '0', `${random(0, 59)}`, `*/${random(1, 90)}`, `0,${random(1, 59)}`);
    const hour = pick('*', `${random(0, 23)}`, `*/${random(1, 30)}`, range(23), `${range(23)}/${random(1, 9)}`, '9,14');
    const day = pick('*', '*', '*', '*', `${random(1, 28)}`, `*/${random(2, 31)}`);
    const expression = `${minute} ${hour} ${day} * ${pick('*', '*', '1-5', '0,3,7', 'FRI-SUN')}`;
    const reading = readCron(expression);
    // Without hours, it leaves the minute open.
    if (reading.kind === 'other' || (reading.kind === 'odd-interval' && !reading.hours)) continue;
    let at = Date.UTC(2026, 5, 15, random(0, 23), random(0, 59));
    for (let run = 0; run < 4; run += 1) {
      const expected = nextCronFireAt(expression, 'UTC', at)!;
      // Steps before testing, so the run just compared is not found again. A reading that runs too
      // early stops short of the expected time and fails the first check.
      do at += MINUTE_MS;
      while (!isRunTime(reading, new Date(at)) && at < expected);
      expect(new Date(at), `${expression} is not ${JSON.stringify(reading)}`).toEqual(new Date(expected));
      // The loop also ends on reaching the expected time, so a run that the reading misses shows
      // up only here.
      expect(isRunTime(reading, new Date(at))).toBe(true);
    }
    described += 1;
  }
  // Readings of "other" are skipped, so the test could otherwise pass without checking much.
  expect(described).toBeGreaterThan(60);
});

/**
 * Each property present in the reading narrows the times, and an absent one leaves them open. The
 * month is not compared, which is enough here because the random expressions all have * for it.
 */
function isRunTime(reading: ScheduleReading, at: Date): boolean {
  const [hour, minute, weekday] = [at.getUTCHours(), at.getUTCMinutes(), at.getUTCDay()];
  if ('weekdays' in reading && !reading.weekdays!.includes(weekday)) return false;
  if ('hour' in reading && hour !== reading.hour) return false;
  if ('minute' in reading && minute !== reading.minute) return false;
  if ('day' in reading) return at.getUTCDate() === reading.day;
  if ('days' in reading) return reading.days.includes(at.getUTCDate());
  if ('hours' in reading && !reading.hours!.includes(hour)) return false;
  if (!('everyMs' in reading)) return true;
  // Parsing stops at the colon, so "09:00" gives 9. Without a window, the whole day from 0 to 23
  // counts.
  const { windowStart = '0', windowEnd = '23' } = reading as IntervalSchedule;
  const hoursSinceStart = hour - Number.parseInt(windowStart, 10);
  if (hoursSinceStart < 0 || hour > Number.parseInt(windowEnd, 10)) return false;
  // Short intervals restart each hour, and the last hour of the window counts in full: 15 minutes
  // until 18:00 still runs at 18:45.
  if (reading.everyMs < HOUR_MS) return (minute * MINUTE_MS) % reading.everyMs === 0;
  // Whole hours count from the start of the window: every 3 hours from 9 means 9, 12, 15 and 18.
  return minute === 0 && (hoursSinceStart * HOUR_MS) % reading.everyMs === 0;
}
