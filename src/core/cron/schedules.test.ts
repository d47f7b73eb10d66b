import { describe, expect, test } from 'vitest';
import type { TaskSchedule } from '#shared/cron/cron';
import { localTimeZone } from '#shared/cron/cron-expression';
import { mapGatewayCronJob } from './job-rows.ts';
import { type StoredSchedule, cronExprToSchedule, scheduleToCronExpr, toGatewayFiveFieldCron } from './schedules.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const NOW = new Date(2026, 5, 15, 10, 5, 30).getTime();
const timezone = localTimeZone();
const ELSEWHERE = timezone === 'Asia/Tokyo' ? 'Asia/Shanghai' : 'Asia/Tokyo';

describe('a schedule survives the round trip through the gateway format', () => {
  test.each<[string, TaskSchedule]>([
    ['*/5 * * * *', { kind: 'interval', everyMs: 5 * MINUTE }],
    ['0 */2 * * 1,2,3', { kind: 'interval', everyMs: 2 * HOUR, weekdays: [1, 2, 3] }],
    [
      '0 9-18/2 * * 1,2,3,4,5',
      { kind: 'interval', everyMs: 2 * HOUR, weekdays: [1, 2, 3, 4, 5], windowStart: '09:00', windowEnd: '18:00' },
    ],
    ['30 8 1 1 *', { kind: 'once', runAt: new Date(2027, 0, 1, 8, 30).getTime() }],
    // The current minute is still allowed.
    ['5 10 15 6 *', { kind: 'once', runAt: new Date(2026, 5, 15, 10, 5).getTime() }],
    ['15 9 * * 1', { kind: 'cron', expr: '15 9 * * 1', timezone: 'Asia/Shanghai' }],
  ])('%s', (expression, schedule) => {
    const stored = scheduleToCronExpr(schedule, NOW);
    expect(stored.cron_expr).toBe(expression);
    const { cron_expr, delete_after_run: deleteAfterRun, ...rest } = stored;
    expect(cronExprToSchedule({ expression: cron_expr, deleteAfterRun, ...rest, changedAt: NOW })).toEqual(schedule);
  });
});

test.each<[string, TaskSchedule]>([
  ['间隔时间最大59分钟', { kind: 'interval', everyMs: 90 * MINUTE }],
  ['间隔时间最大23小时', { kind: 'interval', everyMs: 48 * HOUR }],
  ['执行时间已过', { kind: 'once', runAt: NOW - HOUR }],
  ['请选择在一年以内', { kind: 'once', runAt: new Date(2027, 7, 1).getTime() }],
  ['一次性任务时间无效', { kind: 'once', runAt: NaN }],
])('rejects a schedule that the gateway cannot represent: %s', (message, schedule) => {
  expect(() => scheduleToCronExpr(schedule, NOW)).toThrow(message);
});

test.each<[Partial<StoredSchedule> & { expression: string }, TaskSchedule]>([
  [{ expression: '' }, { kind: 'cron', expr: '', timezone }],
  [{ expression: '0 30 8 5 6 ? 2026' }, { kind: 'once', runAt: new Date(2026, 5, 5, 8, 30).getTime() }],
  [{ expression: '0 */15 * * * ? *' }, { kind: 'interval', everyMs: 15 * MINUTE }],
  [{ expression: '0 */3 * * 2-4' }, { kind: 'interval', everyMs: 3 * HOUR, weekdays: [2, 3, 4] }],
  [{ expression: '0 * * * MON-FRI' }, { kind: 'interval', everyMs: HOUR, weekdays: [1, 2, 3, 4, 5] }],
  [{ expression: '*/10 * * * 0,7' }, { kind: 'interval', everyMs: 10 * MINUTE, weekdays: [0] }],
  [{ expression: '0 0 */3 * *' }, { kind: 'cron', expr: '0 0 */3 * *', timezone }],
  [{ expression: '0 * * * SAT-SUN' }, { kind: 'interval', everyMs: HOUR, weekdays: [0, 6] }],
  [{ expression: '*/30 * * * 5L' }, { kind: 'cron', expr: '*/30 * * * 5L', timezone }],
  [
    { expression: '0 9 5 7 *', timezone: 'Asia/Tokyo', deleteAfterRun: true },
    { kind: 'once', runAt: Date.parse('2026-07-05T09:00+09:00') },
  ],
  // The gateway runs it every year.
  [{ expression: '0 9 5 7 *' }, { kind: 'cron', expr: '0 9 5 7 *', timezone }],
  // An interval has no place for the shorter one at the end of each hour, or for another zone.
  [{ expression: '*/45 * * * *' }, { kind: 'cron', expr: '*/45 * * * *', timezone }],
  [
    { expression: '0 9-18/2 * * *', timezone: ELSEWHERE },
    { kind: 'cron', expr: '0 9-18/2 * * *', timezone: ELSEWHERE },
  ],
  [{ expression: '0 9 5 7 3' }, { kind: 'cron', expr: '0 9 5 7 3', timezone }],
  [
    { expression: '0 9 5 7 3', deleteAfterRun: true },
    { kind: 'once', runAt: new Date(2026, 6, 5, 9).getTime() },
  ],
])('parses %o as %o', (stored, schedule) => {
  expect(cronExprToSchedule({ changedAt: NOW, ...stored })).toEqual(schedule);
});

test('every 24 hours is every day at midnight', () => {
  expect(scheduleToCronExpr({ kind: 'interval', everyMs: 24 * HOUR }).cron_expr).toBe('0 0 * * *');
});

test('a job without an expression shows a daily schedule', () => {
  expect(mapGatewayCronJob({ id: 'j' }).schedule).toEqual({ kind: 'cron', expr: '0 9 * * *', timezone });
});

test.each([
  ['0 15 9 ? * 1', '15 9 * * 1'],
  ['0 15 9 1 * ? 2027', '15 9 1 * *'],
  [' 15 9 * *  1 ', '15 9 * * 1'],
  ['never', 'never'],
])('converts %s to %s for the gateway', (expression, fiveFields) => {
  expect(toGatewayFiveFieldCron(expression)).toBe(fiveFields);
});
