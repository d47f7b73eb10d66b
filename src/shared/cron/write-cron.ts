import { ZarnError } from '../lib/errors.ts';
import { MINUTE_MS } from './cron-expression.ts';
import type { IntervalSchedule, TaskSchedule } from './cron.ts';
import { ALL_WEEKDAYS, isAllWeekdays, readCron } from './read-cron.ts';

/** Writes schedules as five-field cron expressions. `read-cron.ts` reads them. */

/** A cron step restarts every hour or day, so a larger step would fire more often than intended. */
export const INTERVAL_MINUTES_MAX = 59;
export const INTERVAL_HOURS_MAX = 23;

export const ONCE_SCHEDULE_PAST_CODE = 'ONCE_SCHEDULE_PAST';
export const ONCE_SCHEDULE_PAST_MESSAGE = '执行时间已过，请选择将来的时间';

/** Whether the schedule has only one run, whose minute has passed. */
export function isOver(schedule: TaskSchedule): boolean {
  return schedule.kind === 'once' && schedule.runAt + MINUTE_MS <= Date.now();
}

export function oncePastError(): ZarnError {
  return new ZarnError(ONCE_SCHEDULE_PAST_MESSAGE, ONCE_SCHEDULE_PAST_CODE);
}

/** Writes a list of weekdays as a cron field. */
export function weekdayField(weekdays: readonly number[] = ALL_WEEKDAYS): string {
  return weekdays.length === 0 || isAllWeekdays(weekdays) ? '*' : weekdays.join(',');
}

/** Returns undefined unless both are whole hours and `start` is not after `end`. */
export function hourRangeFromWindow(start: string | undefined, end: string | undefined): string | undefined {
  const [from, to] = [start, end].map((text) => Number(/^(\d{1,2}):00$/.exec(text ?? '')?.[1] ?? NaN));
  return from! <= to! && to! <= 23 ? `${from}-${to}` : undefined;
}

/** Throws a user-facing error if cron can't express the interval. */
export function intervalExpression(schedule: IntervalSchedule): string {
  const minutes = Math.max(1, Math.round(schedule.everyMs / MINUTE_MS));
  const range = hourRangeFromWindow(schedule.windowStart, schedule.windowEnd);
  const days = weekdayField(schedule.weekdays);
  if (minutes % 60 !== 0) {
    // Negated so that NaN is rejected too.
    if (!(minutes <= INTERVAL_MINUTES_MAX)) {
      throw new Error(`间隔时间最大${INTERVAL_MINUTES_MAX}分钟，更长的间隔请选择整小时`);
    }
    return `*/${minutes} ${range ?? '*'} * * ${days}`;
  }
  const hours = minutes / 60;
  if (hours === 24 && !range) return `0 0 * * ${days}`;
  if (hours > INTERVAL_HOURS_MAX) throw new Error(`间隔时间最大${INTERVAL_HOURS_MAX}小时`);
  return `0 ${range ?? '*'}/${hours} * * ${days}`;
}

/** Returns the expression of a one-time run in local time. Throws a user-facing error if it would not fire then. */
export function fixedDateExpression(runAt: number, now: number): string {
  const minute = (time: number) => Math.floor(time / MINUTE_MS);
  if (!Number.isFinite(runAt)) throw new Error('一次性任务时间无效');
  if (minute(runAt) < minute(now)) throw oncePastError();
  const date = new Date(runAt);
  const expression = `${date.getMinutes()} ${date.getHours()} ${date.getDate()} ${date.getMonth() + 1} *`;
  // The expression has no year, so a date more than a year away would fire too early.
  const readBack = readCron(expression, { changedAt: now, deleteAfterRun: true });
  if (readBack.kind !== 'once' || minute(readBack.runAt) !== minute(runAt)) throw new Error('执行时间请选择在一年以内');
  return expression;
}
