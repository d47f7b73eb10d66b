/*
 * Puts a task's schedule into short Chinese text. `readSchedule` first sorts the schedule into a
 * kind of reading, and `describeReading` picks the wording for that kind. `scheduleText` builds
 * the full line on top: it falls back to the raw expression when there is no wording, and appends
 * the notes in brackets. The notes come from a second look at the same schedule and cover uneven
 * gaps and foreign time zones.
 */
import type { TaskSchedule } from '#shared/cron/cron';
import {
  DAY_MS,
  HOUR_MS,
  MINUTE_MS,
  hasLocalClock,
  isKnownTimeZone,
  nextCronFireAt,
} from '#shared/cron/cron-expression';
import { ALL_WEEKDAYS, type ScheduleReading, isAllWeekdays, readSchedule, restartsEarly } from '#shared/cron/read-cron';
import { clockText } from '#shared/cron/run-texts';
import { hourRangeFromWindow } from '#shared/cron/write-cron';

export const UNATTENDED_NOTE = '定时执行时，助手有完全访问权限，不会询问你。';

/**
 * Every 25 minutes gives three runs, 0, 25 and 50, which are listed. Every 7 minutes would give
 * nine, so a general phrase replaces them.
 */
const LISTED_MINUTES_MAX = 3;
/**
 * Indexed by weekday number with Sunday as 0, as in `Date.getDay()`, so the order must not change.
 */
export const WEEKDAY_LABELS = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'];

/** Returns an empty string for an expression that has no short description. */
export function describeSchedule(schedule: TaskSchedule, { nextRunAt = 0 }: { nextRunAt?: number } = {}): string {
  // A blank expression stands for a single run whose time is known only from `nextRunAt`. With the
  // default of 0, the text names no date.
  if (schedule.kind === 'cron' && !schedule.expr.trim()) return nextRunAt > 0 ? describeOnce(nextRunAt) : '一次性';
  return describeReading(readSchedule(schedule));
}

export function describeReading(reading: ScheduleReading): string {
  switch (reading.kind) {
    case 'once':
      return describeOnce(reading.runAt);
    case 'interval': {
      // A range such as "9-18" becomes "9点-18" here, and `describeInterval` appends the last "点",
      // giving "9点-18点".
      const range = hourRangeFromWindow(reading.windowStart, reading.windowEnd);
      return describeInterval(reading.everyMs, reading.weekdays, range?.replace('-', '点-'));
    }
    case 'odd-interval':
      return describeInterval(reading.everyMs, reading.weekdays, reading.hours?.join('、'));
    case 'weekly':
      return describeClocks(reading.weekdays, [reading.hour], reading.minute);
    case 'several-hours':
      return describeClocks(reading.weekdays, reading.hours, reading.minute);
    case 'monthly':
      return `每月${reading.days.join('、')}日 ${clockText(reading.hour, reading.minute)}`;
    case 'yearly':
      return `每年${reading.month}月${reading.day}日 ${clockText(reading.hour, reading.minute)}`;
    // The empty string is what makes `scheduleText` fall back to the expression.
    case 'other':
      return '';
  }
}

/** Falls back to the expression itself, and adds what the short description leaves open. */
export function scheduleText(schedule: TaskSchedule, hints?: { nextRunAt?: number }): string {
  const text =
    describeSchedule(schedule, hints) || (schedule.kind === 'cron' ? expressionText(schedule.expr, hints) : '');
  const notes = scheduleNotes(schedule);
  return notes.length > 0 ? `${text}（${notes.join('，')}）` : text;
}

/** An agent may write anything, such as "每天9点", which must not look like a schedule that works. */
function expressionText(expression: string, { nextRunAt }: { nextRunAt?: number } = {}): string {
  // A known next run is proof enough that the expression works. Without one, the expression itself
  // must yield a next time.
  return nextRunAt || nextCronFireAt(expression) ? expression : `无法确定执行时间：${expression}`;
}

/** Says when an uneven interval runs, and names a time zone whose clock differs from the user's. */
export function scheduleNotes(schedule: TaskSchedule): string[] {
  if (schedule.kind !== 'cron') return [];
  const reading = readSchedule(schedule);
  // Both interval kinds carry `everyMs`, so this covers `interval` and `odd-interval` alike.
  const runs = 'everyMs' in reading ? unevenRuns(reading) : undefined;
  // A fixed instant, or an even interval without limits on days or hours, doesn't depend on a
  // clock. Anything else shifts with the time zone, so the zone may need naming.
  const isSameInAllZones =
    reading.kind === 'once' || (reading.kind === 'interval' && !runs && !reading.weekdays && !reading.windowStart);
  return [runs, isSameInAllZones ? undefined : foreignZone(schedule.timezone)].filter((note) => note !== undefined);
}

/**
 * Lists the runs of an interval that starts over before its last gap is complete. Below an hour it
 * counts minutes within the hour, otherwise hours within the day. Every 5 hours gives ceil(24 / 5)
 * = 5 runs at 0, 5, 10, 15 and 20, and the last gap is only 4 hours.
 */
function unevenRuns(interval: Extract<ScheduleReading, { everyMs: number }>): string | undefined {
  if (!restartsEarly(interval)) return undefined;
  const { everyMs, weekdays } = interval;
  const isInHour = everyMs < HOUR_MS;
  const [span, unit] = isInHour ? [HOUR_MS, MINUTE_MS] : [DAY_MS, HOUR_MS];
  const runs = Array.from({ length: Math.ceil(span / everyMs) }, (_, index) => (index * everyMs) / unit);
  if (!isInHour) return `${weekdays ? '' : '每天'}${runs.join('、')}点`;
  return runs.length > LISTED_MINUTES_MAX ? '每小时从0分算起' : `每小时的${runs.join('、')}分`;
}

function foreignZone(timeZone: string): string | undefined {
  // This must come first, because `Intl.DateTimeFormat` throws a `RangeError` for a time zone it
  // doesn't know.
  if (!isKnownTimeZone(timeZone) || hasLocalClock(timeZone)) return undefined;
  const parts = new Intl.DateTimeFormat('zh-CN', { timeZone, timeZoneName: 'longGeneric' }).formatToParts();
  return parts.find(({ type }) => type === 'timeZoneName')?.value ?? timeZone;
}

/**
 * Names the days only if they are limited or hours are given. Every 2 hours reads "每2小时", and with
 * the hours 9 to 18 it reads "每天 9点-18点 每2小时".
 */
function describeInterval(everyMs: number, weekdays: readonly number[] = [], hours?: string): string {
  const isSomeDays = weekdays.length > 0 && !isAllWeekdays(weekdays);
  const days = isSomeDays || hours ? dayPrefix(isSomeDays ? weekdays : ALL_WEEKDAYS) : undefined;
  return [days, hours && `${hours}点`, describeEvery(everyMs)].filter(Boolean).join(' ');
}

function describeEvery(everyMs: number): string {
  const minutes = Math.round(everyMs / MINUTE_MS);
  if (minutes < 1) return `每 ${Math.round(everyMs / 1000)} 秒`;
  // Days are tested before hours, since 2880 minutes divide by both: they read "每2天", not "每48小时".
  // 90 minutes divide by neither and stay "每90分钟".
  if (minutes % 1440 === 0) return `每${minutes / 1440}天`;
  return minutes % 60 === 0 ? `每${minutes / 60}小时` : `每${minutes}分钟`;
}

function describeClocks(weekdays: readonly number[], hours: readonly number[], minute: number): string {
  return `${dayPrefix(weekdays)} ${hours.map((hour) => clockText(hour, minute)).join('、')}`;
}

function describeOnce(runAt: number): string {
  const date = new Date(runAt);
  const day = `${date.getFullYear()}年${date.getMonth() + 1}月${date.getDate()}日`;
  return `一次性 · ${day} ${clockText(date.getHours(), date.getMinutes())}`;
}

function dayPrefix(weekdays: readonly number[]): string {
  if (isAllWeekdays(weekdays)) return '每天';
  // Matches only a list in ascending order. The same days in another order are named one by one.
  if (weekdays.join() === '1,2,3,4,5') return '每个工作日';
  // Sunday counts as 7 and moves to the end, so [0, 1, 3] reads "每周一、周三、周日". `toSorted` leaves the
  // caller's array as it was.
  const mondayFirst = weekdays.toSorted((a, b) => (a || 7) - (b || 7));
  return `每${mondayFirst.map((day) => WEEKDAY_LABELS[day]).join('、')}`;
}
