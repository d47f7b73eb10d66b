import {
  DAY_MS,
  HOUR_MS,
  MINUTE_MS,
  cronFields,
  hasLocalClock,
  isKnownTimeZone,
  localTimeZone,
  parseField,
  zonedDate,
  zonedInstant,
} from './cron-expression.ts';
import type { IntervalSchedule, TaskSchedule } from './cron.ts';
import { clockText } from './run-texts.ts';

/** What the gateway does with a schedule. Clock times are in the schedule's zone, weekdays go from 0 (Sunday) to 6. */
export type ScheduleReading =
  | { kind: 'once'; runAt: number }
  | IntervalSchedule
  /** An interval that `IntervalSchedule` can't hold: only in the listed hours, or not at the full hour. */
  | { kind: 'odd-interval'; everyMs: number; weekdays: number[]; hours?: number[] }
  | { kind: 'weekly'; weekdays: number[]; hour: number; minute: number }
  /** Several times a day. */
  | { kind: 'several-hours'; weekdays: number[]; hours: number[]; minute: number }
  | { kind: 'monthly'; days: number[]; hour: number; minute: number }
  | { kind: 'yearly'; month: number; day: number; hour: number; minute: number }
  | { kind: 'other' };

/** What is known about the job that has the expression. */
export interface CronJobFacts {
  timezone?: string;
  /** Without it, the gateway runs a job with a fixed date every year. */
  deleteAfterRun?: boolean;
  changedAt?: number;
  /** The gateway missed the job's only run. */
  expired?: boolean;
}

interface Field {
  isAny: boolean;
  /** Ascending. */
  values: number[];
  // The only value. A step beyond the range, as in "*/90", leaves one too.
  value?: number;
  /** Set for several values that are written as a range, such as "9-18/2". */
  range?: { from: number; to: number; step: number };
}

interface FixedDate {
  /** Few expressions have one. */
  year?: number;
  month: number;
  day: number;
  hour: number;
  minute: number;
}

export const ALL_WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];
const YEARS_TO_LEAP_DAY = 4;

export function readSchedule(schedule: TaskSchedule): ScheduleReading {
  return schedule.kind === 'cron' ? readCron(schedule.expr, schedule) : schedule;
}

export function readCron(expression: string, job: CronJobFacts = {}): ScheduleReading {
  const [minute, hour, day, month, dow] = readFields(expression);
  if (!minute || !hour || !day || !month || !dow) return { kind: 'other' };

  const time =
    minute.value !== undefined && hour.value !== undefined ? { hour: hour.value, minute: minute.value } : undefined;
  // A one-time job may also name the weekday of its date.
  const isAnyWeekday = dow.isAny || (job.deleteAfterRun === true && dow.value !== undefined);
  if (time && day.value && month.value && isAnyWeekday) {
    const year = Number(cronFields(expression)[6]) || undefined;
    const date = { month: month.value, day: day.value, ...time };
    const runAt = dateRunAt({ year, ...date }, job);
    if (runAt === undefined) return { kind: 'other' };
    return job.deleteAfterRun || year ? { kind: 'once', runAt } : { kind: 'yearly', ...date };
  }
  if (!month.isAny) return { kind: 'other' };
  if (time && !day.isAny && dow.isAny) return { kind: 'monthly', days: day.values, ...time };
  if (!day.isAny) return { kind: 'other' };
  const weekdays = weekdaysOf(dow);
  return time ? { kind: 'weekly', weekdays, ...time } : readInterval(minute, hour, weekdays);
}

/** Whether both fire at the same times, however they are written: "MON-FRI" is also "1,2,3,4,5". */
export function isSameCron(one: string, other: string): boolean {
  return timesOf(one) === timesOf(other);
}

function timesOf(expression: string): string {
  const [minute, hour, day, month, dow] = readFields(expression);
  if (!minute || !hour || !day || !month || !dow) return fiveFields(expression)?.join(' ') ?? expression.trim();
  // Restricting both the day of month and the weekday means either.
  const isEitherDay = !day.isAny && !dow.isAny;
  return JSON.stringify([minute.values, hour.values, day.values, month.values, weekdaysOf(dow), isEitherDay]);
}

/** Returns the fields that the gateway reads. It has no seconds, no years and no "?". */
export function fiveFields(expression: string): string[] | undefined {
  const fields = cronFields(expression);
  if (fields.length < 5 || fields.length > 7) return undefined;
  const five = fields.length === 5 ? fields : fields.slice(1, 6);
  return five.map((field) => (field === '?' ? '*' : field));
}

/**
 * Returns an interval that a cron expression runs at as a schedule. `IntervalSchedule` has no time zone, and can't tell
 * that a cron step starts again at every full hour or at midnight.
 */
export function intervalOrCron(interval: IntervalSchedule, expr: string, timezone: string): TaskSchedule {
  return hasLocalClock(timezone) && !restartsEarly(interval) ? interval : { kind: 'cron', expr, timezone };
}

/** Whether the last interval of each hour or day is shorter, because cron starts again. */
export function restartsEarly({ everyMs, windowStart }: { everyMs: number; windowStart?: string }): boolean {
  return everyMs < HOUR_MS ? HOUR_MS % everyMs !== 0 : !windowStart && DAY_MS % everyMs !== 0;
}

export function isAllWeekdays(weekdays: readonly number[]): boolean {
  return new Set(weekdays).size === ALL_WEEKDAYS.length;
}

function readFields(expression: string) {
  const [minute, hour, day, month, dow] = fiveFields(expression) ?? [];
  const days = [readField(day, 1, 31), readField(month, 1, 12), readField(dow, 0, 7)] as const;
  return [readField(minute, 0, 59), readField(hour, 0, 23), ...days] as const;
}

/** Returns undefined if any part of the field names no value. */
function readField(text = '', min: number, max: number): Field | undefined {
  const parts = text.split(',').map((part) => parseField(part, min, max));
  if (parts.some((part) => part.size === 0)) return undefined;
  const values = [...new Set(parts.flatMap((part) => [...part]))].sort((a, b) => a - b);
  const [from = NaN, second] = values;
  if (second === undefined) return { isAny: false, values, value: from };
  const [isRange, end = max] = /^(?:\*|\d+-(\d+))(?:\/\d+)?$/.exec(text) ?? [];
  const range = isRange ? { from, to: Math.min(Number(end), max), step: second - from } : undefined;
  return { isAny: text === '*', values, range };
}

function weekdaysOf({ values }: Field): number[] {
  return ALL_WEEKDAYS.filter((each) => values.some((value) => value % 7 === each));
}

function readInterval(minute: Field, hour: Field, weekdays: number[]): ScheduleReading {
  const isWholeDay = hour.range?.from === 0 && hour.range.to === 23;
  const window = isWholeDay ? undefined : hour.range;
  const interval = (everyMs: number): IntervalSchedule => ({
    kind: 'interval',
    everyMs,
    ...(!isAllWeekdays(weekdays) && { weekdays }),
    ...(window && { windowStart: clockText(window.from, 0), windowEnd: clockText(window.to, 0) }),
  });
  if (minute.range?.from === 0 && minute.range.to === 59) {
    const everyMs = minute.range.step * MINUTE_MS;
    const isOneSpan = hour.range?.step === 1;
    return isOneSpan ? interval(everyMs) : { kind: 'odd-interval', everyMs, weekdays, hours: hour.values };
  }
  if (minute.value === undefined) return { kind: 'other' };
  const everyMs = hour.range && hour.range.step * HOUR_MS;
  if (everyMs && minute.value === 0) return interval(everyMs);
  if (everyMs && isWholeDay && DAY_MS % everyMs === 0) return { kind: 'odd-interval', everyMs, weekdays };
  return { kind: 'several-hours', weekdays, hours: hour.values, minute: minute.value };
}

/** Returns when a one-time job runs or ran, or undefined if its date doesn't exist. */
function dateRunAt({ year: knownYear, ...date }: FixedDate, job: CronJobFacts): number | undefined {
  const zone = job.timezone && isKnownTimeZone(job.timezone) ? job.timezone : localTimeZone();
  const runIn = (year: number) => {
    const exists = new Date(Date.UTC(year, date.month - 1, date.day)).getUTCDate() === date.day;
    return exists ? zonedInstant({ year, ...date }, zone) : undefined;
  };
  if (knownYear) return runIn(knownYear);

  // The gateway stores no year. An expired job has missed the last such date; any other is due on the next one.
  const [start, direction] = job.expired ? [Date.now(), -1] : [earliestRun(job), 1];
  const { year } = zonedDate(start, zone);
  for (let distance = 0; distance <= YEARS_TO_LEAP_DAY; distance += 1) {
    const runAt = runIn(year + distance * direction);
    if (runAt !== undefined && (runAt - start) * direction > 0) return runAt;
  }
  return undefined;
}

/** Goes back one day, because the gateway also changes a job's timestamp while the job runs. */
function earliestRun({ changedAt = Date.now() }: CronJobFacts): number {
  // A peer's time can be too large for a date.
  return (Math.abs(changedAt) < 1e15 ? changedAt : Date.now()) - DAY_MS;
}
