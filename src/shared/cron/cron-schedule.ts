import { cronFields, parseField } from './cron-expression.ts';
import type { IntervalSchedule } from './cron.ts';

/** Converts between five-field cron expressions and the schedules shown to users. */

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const ALL_WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];
/** A cron step restarts every hour or day, so a larger step would fire more often than intended. */
const INTERVAL_MINUTES_MAX = 59;
const INTERVAL_HOURS_MAX = 23;

function normalizeFiveField(expression: string): [string, string, string, string, string] | undefined {
  const fields = cronFields(expression);
  return fields.length === 5 ? (fields as [string, string, string, string, string]) : undefined;
}

/** Returns weekdays from 0 (Sunday) to 6. A field that matches no day is treated as every day. */
export function cloudDowToWeekdays(field: string): number[] {
  const named = new Set([...parseField(field, 0, 7)].map((day) => day % 7));
  return named.size > 0 ? [...named].sort((a, b) => a - b) : ALL_WEEKDAYS;
}

export function isAllWeekdays(weekdays: readonly number[]): boolean {
  return new Set(weekdays).size === ALL_WEEKDAYS.length;
}

function weekdayListToCloudDow(weekdays: readonly number[] = ALL_WEEKDAYS): string {
  return weekdays.length === 0 || isAllWeekdays(weekdays) ? '*' : weekdays.join(',');
}

function windowFromHourField(field: string): { start: string; end: string; step?: number } | undefined {
  const [, start, end, step] = /^(\d{1,2})-(\d{1,2})(?:\/(\d+))?$/.exec(field) ?? [];
  if (!start || !end) return undefined;
  return { start: clockText(start), end: clockText(end), ...(step && { step: Number(step) }) };
}

/** Returns undefined unless both are whole hours and `start` is not after `end`. */
function hourRangeFromWindow(start: string | undefined, end: string | undefined): string | undefined {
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
  if (!everyMs) return undefined;
  const weekdays = cloudDowToWeekdays(dow);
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

/** For an expression with a fixed date, returns its first run after `refMs` in the local time zone. */
export function parseFixedDateFiveFieldCronRunAt(
  expression: string,
  refMs = Date.now(),
  options: { allowSpecificDow?: boolean } = {},
): number | undefined {
  const [minute, hour, day, month, dow = ''] = normalizeFiveField(expression) ?? [];
  const isAnyDay = dow === '*' || dow === '?' || (options.allowSpecificDow === true && /^\d+$/.test(dow));
  const [m, h, d, mon] = [minute, hour, day, month].map((text) => (/^\d+$/.test(text ?? '') ? Number(text) : NaN));
  if (!isAnyDay || ![m, h].every(Number.isFinite) || !(mon! >= 1 && mon! <= 12) || !(d! >= 1 && d! <= 31))
    return undefined;
  const year = new Date(refMs).getFullYear();
  const [thisYear, nextYear] = [year, year + 1].map((each) => new Date(each, mon! - 1, d, h, m).getTime());
  return thisYear! <= refMs && nextYear! > refMs ? nextYear : thisYear;
}

function stepOf(field: string, max: number): number | undefined {
  const step = field === '*' ? 1 : Number(/^\*\/(\d+)$/.exec(field)?.[1]);
  return step >= 1 && step <= max ? step : undefined;
}

function clockText(hour: string): string {
  return `${hour.padStart(2, '0')}:00`;
}
