import { ZarnError } from '../lib/errors.ts';
import {
  DAY_MS,
  MINUTE_MS,
  cronFields,
  isKnownTimeZone,
  localTimeZone,
  parseField,
  zonedDate,
  zonedInstant,
} from './cron-expression.ts';
import type { IntervalSchedule } from './cron.ts';

/** Converts between five-field cron expressions and the schedules shown to users. */

export const HOUR_MS = 60 * MINUTE_MS;
export const ALL_WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];
/** A cron step restarts every hour or day, so a larger step would fire more often than intended. */
export const INTERVAL_MINUTES_MAX = 59;
export const INTERVAL_HOURS_MAX = 23;

export const ONCE_SCHEDULE_PAST_CODE = 'ONCE_SCHEDULE_PAST';
export const ONCE_SCHEDULE_PAST_MESSAGE = '执行时间已过，请选择将来的时间';

function normalizeFiveField(expression: string): [string, string, string, string, string] | undefined {
  const fields = cronFields(expression);
  return fields.length === 5 ? (fields as [string, string, string, string, string]) : undefined;
}

/** Returns weekdays from 0 (Sunday) to 6, or undefined if any part of the field names no day. */
export function cloudDowToWeekdays(field: string): number[] | undefined {
  const parts = field.split(',').map((part) => [...parseField(part, 0, 7)]);
  if (parts.some((days) => days.length === 0)) return undefined;
  return [...new Set(parts.flat().map((day) => day % 7))].sort((a, b) => a - b);
}

export function isEveryDayOfWeek(field: string): boolean {
  return isAllWeekdays(cloudDowToWeekdays(field) ?? []);
}

export function isAllWeekdays(weekdays: readonly number[]): boolean {
  return new Set(weekdays).size === ALL_WEEKDAYS.length;
}

export function weekdayListToCloudDow(weekdays: readonly number[] = ALL_WEEKDAYS): string {
  return weekdays.length === 0 || isAllWeekdays(weekdays) ? '*' : weekdays.join(',');
}

function windowFromHourField(field: string): { start: string; end: string; step?: number } | undefined {
  const [, start, end, step] = /^(\d{1,2})-(\d{1,2})(?:\/(\d+))?$/.exec(field) ?? [];
  if (!start || !end) return undefined;
  return { start: clockText(start), end: clockText(end), ...(step && { step: Number(step) }) };
}

/** Returns undefined unless both are whole hours and `start` is not after `end`. */
export function hourRangeFromWindow(start: string | undefined, end: string | undefined): string | undefined {
  const [from, to] = [start, end].map((text) => Number(/^(\d{1,2}):00$/.exec(text ?? '')?.[1] ?? NaN));
  return from! <= to! && to! <= 23 ? `${from}-${to}` : undefined;
}

/** Returns undefined if the expression is not a plain interval. */
export function parseCloudIntervalExpr(expression: string): IntervalSchedule | undefined {
  const [minute, hour, day, month, dow] = normalizeFiveField(expression) ?? [];
  if (minute === undefined || hour === undefined || dow === undefined || day !== '*' || month !== '*') return undefined;
  const window = windowFromHourField(hour);
  const everyMinutes = stepOf(minute, INTERVAL_MINUTES_MAX);
  const everyHours = window ? Math.max(1, window.step ?? 1) : stepOf(hour, INTERVAL_HOURS_MAX);
  let everyMs: number | undefined;
  if (everyMinutes && (hour === '*' || window)) everyMs = everyMinutes * MINUTE_MS;
  else if (minute === '0' && everyHours) everyMs = everyHours * HOUR_MS;
  const weekdays = cloudDowToWeekdays(dow);
  if (!everyMs || !weekdays) return undefined;
  return {
    kind: 'interval',
    everyMs,
    ...(!isAllWeekdays(weekdays) && { weekdays }),
    ...(window && { windowStart: window.start, windowEnd: window.end }),
  };
}

/** Throws a user-facing error if cron can't express the interval. */
export function intervalScheduleToCloudExpr(schedule: IntervalSchedule): string {
  const minutes = Math.max(1, Math.round(schedule.everyMs / MINUTE_MS));
  const range = hourRangeFromWindow(schedule.windowStart, schedule.windowEnd);
  const days = weekdayListToCloudDow(schedule.weekdays);
  if (minutes % 60 !== 0) {
    // Negated so that NaN is rejected too.
    if (!(minutes <= INTERVAL_MINUTES_MAX)) {
      throw new Error(`间隔时间最大${INTERVAL_MINUTES_MAX}分钟，更长的间隔请选择整小时`);
    }
    return `*/${minutes} ${range ?? '*'} * * ${days}`;
  }
  const hours = minutes / 60;
  if (hours > INTERVAL_HOURS_MAX) throw new Error(`间隔时间最大${INTERVAL_HOURS_MAX}小时`);
  return `0 ${range ?? '*'}/${hours} * * ${days}`;
}

/** For an expression with a fixed date, returns its first run after `refMs` in the given or the local time zone. */
export function parseFixedDateFiveFieldCronRunAt(
  expression: string,
  refMs = Date.now(),
  options: { allowSpecificDow?: boolean; timeZone?: string } = {},
): number | undefined {
  const [minute, hour, day, month, dow = ''] = normalizeFiveField(expression) ?? [];
  const isAnyDay = dow === '*' || dow === '?' || (options.allowSpecificDow === true && /^\d+$/.test(dow));
  const [m, h, d, mon] = [minute, hour, day, month].map((text) => (/^\d+$/.test(text ?? '') ? Number(text) : NaN));
  if (!isAnyDay || ![m, h].every((value) => value! < 100) || !(mon! >= 1 && mon! <= 12) || !(d! >= 1 && d! <= 31))
    return undefined;
  const zone = options.timeZone && isKnownTimeZone(options.timeZone) ? options.timeZone : localTimeZone();
  const { year } = zonedDate(refMs, zone);
  const clock = { month: mon!, day: d!, hour: h!, minute: m! };
  const [thisYear, nextYear] = [year, year + 1].map((each) => zonedInstant({ year: each, ...clock }, zone));
  return thisYear! <= refMs && nextYear! > refMs ? nextYear : thisYear;
}

/** Returns the expression of a one-time run in local time. Throws a user-facing error if it would not fire then. */
export function fixedDateExpression(runAt: number, now: number): string {
  const minute = (time: number) => Math.floor(time / MINUTE_MS);
  if (!Number.isFinite(runAt)) throw new Error('一次性任务时间无效');
  if (minute(runAt) < minute(now)) throw new ZarnError(ONCE_SCHEDULE_PAST_MESSAGE, ONCE_SCHEDULE_PAST_CODE);
  const date = new Date(runAt);
  const expression = `${date.getMinutes()} ${date.getHours()} ${date.getDate()} ${date.getMonth() + 1} *`;
  // The expression has no year, so a date more than a year away would fire too early.
  const readBack = parseFixedDateFiveFieldCronRunAt(expression, fixedDateReference(now));
  if (readBack === undefined || minute(readBack) !== minute(runAt)) throw new Error('执行时间请选择在一年以内');
  return expression;
}

/** Goes back one day, because the gateway also updates a job's timestamp while the job runs. */
export function fixedDateReference(writtenAt = Date.now()): number {
  // A peer's time can be too large for a date.
  return (Math.abs(writtenAt) < 1e15 ? writtenAt : Date.now()) - DAY_MS;
}

function stepOf(field: string, max: number): number | undefined {
  const step = field === '*' ? 1 : Number(/^\*\/(\d+)$/.exec(field)?.[1]);
  return step >= 1 && step <= max ? step : undefined;
}

function clockText(hour: string): string {
  return `${hour.padStart(2, '0')}:00`;
}
