/*
 * Converts between a task's stored schedule and the form that edits it. `scheduleToForm` goes one
 * way and `buildSchedule` the other, while `isShownByForm` tells whether the trip loses anything.
 * The form may be incomplete while the user types, so building gives undefined instead of
 * throwing. The flavour decides whether hours of the day are kept and which default time is
 * offered. A separate check at the end validates the task's prompt.
 */
import { CRON_TASK_PROMPT_MAX_CHARS, type IntervalSchedule, type TaskSchedule } from '#shared/cron/cron';
import { HOUR_MS, MINUTE_MS, localTimeZone } from '#shared/cron/cron-expression';
import { ALL_WEEKDAYS, intervalOrCron, isAllWeekdays, readSchedule } from '#shared/cron/read-cron';
import { clockText } from '#shared/cron/run-texts';
import {
  INTERVAL_HOURS_MAX,
  INTERVAL_MINUTES_MAX,
  hourRangeFromWindow,
  intervalExpression,
  weekdayField,
} from '#shared/cron/write-cron';
import { twoDigits } from '#shared/lib/format-time';

/** Only a cloud task can limit an interval to some hours of the day. */
export type Flavour = 'local' | 'cloud';

export interface IntervalForm {
  kind: 'interval';
  /**
   * May be NaN or a fraction while the user types. `buildSchedule` accepts only whole numbers from
   * 1 up to the limit of the unit.
   */
  value: number;
  unit: 'minutes' | 'hours';
  weekdays?: number[];
  windowStart?: string;
  windowEnd?: string;
}

/** Times are "HH:MM". Without `weekdays`, every day counts. */
export type ScheduleForm =
  | { kind: 'daily'; time: string; weekdays?: number[] }
  | { kind: 'weekly'; time: string; weekday: number }
  | { kind: 'monthly'; time: string; day: number }
  | IntervalForm
  | { kind: 'once'; at: string }
  | { kind: 'cron'; expr: string };

/**
 * The kinds that `switchKind` can produce. The others can still be built, but not chosen.
 */
export type EditableKind = 'daily' | 'interval' | 'once';

/** Returns undefined if the form is incomplete or invalid. Its clock times are in the time zone of the task's `previous` one. */
export function buildSchedule(
  form: ScheduleForm,
  flavour: Flavour = 'local',
  previous?: TaskSchedule,
): TaskSchedule | undefined {
  // Keeps an edited task in its own zone. Using the local one would move its runs if the user is
  // elsewhere.
  const timezone = (previous?.kind === 'cron' && previous.timezone) || localTimeZone();
  const cron = (expr: string): TaskSchedule => ({ kind: 'cron', expr, timezone });
  if (form.kind === 'interval') {
    const interval = intervalFromForm(form, flavour);
    return interval && intervalOrCron(interval, intervalExpression(interval), timezone);
  }
  if (form.kind === 'cron') return form.expr.trim() ? cron(form.expr.trim()) : undefined;
  if (form.kind === 'once') {
    // Without an offset, the text is read as local time. An incomplete one, such as "T09:00",
    // gives NaN.
    const runAt = new Date(form.at).getTime();
    return Number.isNaN(runAt) ? undefined : { kind: 'once', runAt };
  }
  const time = parseHm(form.time);
  if (!time) return undefined;
  // Cron puts the minute first, so "09:05" becomes "5 9". Parsing to numbers has already removed
  // the leading zeros.
  const clock = `${time.minute} ${time.hour}`;
  if (form.kind === 'weekly') return cron(`${clock} * * ${form.weekday}`);
  // Clamped to the days a month can have: 0 becomes 1, and 40 becomes 31.
  if (form.kind === 'monthly') return cron(`${clock} ${Math.min(31, Math.max(1, form.day))} * *`);
  return form.weekdays?.length === 0 ? undefined : cron(`${clock} * * ${weekdayField(form.weekdays)}`);
}

function intervalFromForm(form: IntervalForm, flavour: Flavour): IntervalSchedule | undefined {
  const { value, unit, weekdays = ALL_WEEKDAYS } = form;
  if (!Number.isInteger(value) || value < 1 || validateIntervalValue(value, unit) || weekdays.length === 0)
    return undefined;
  const everyMs = value * (unit === 'hours' ? HOUR_MS : MINUTE_MS);
  // `weekdays` is left out when all seven are chosen, so an unlimited interval has one form only.
  // Spreading `false` adds nothing.
  const schedule: IntervalSchedule = { kind: 'interval', everyMs, ...(!isAllWeekdays(weekdays) && { weekdays }) };
  const [windowStart, windowEnd] = [form.windowStart?.trim(), form.windowEnd?.trim()];
  if (flavour === 'local' || (!windowStart && !windowEnd)) return schedule;
  // Hours that can't be turned into a range make the whole form invalid. Dropping them would let
  // the task run all day.
  return hourRangeFromWindow(windowStart, windowEnd) ? { ...schedule, windowStart, windowEnd } : undefined;
}

/**
 * Checks the upper limit only. NaN gives no message here, and `intervalFromForm` rejects it along
 * with fractions and values below 1.
 */
export function validateIntervalValue(value: number, unit: IntervalForm['unit']): string | undefined {
  const [max, name] = unit === 'hours' ? [INTERVAL_HOURS_MAX, '小时'] : [INTERVAL_MINUTES_MAX, '分钟'];
  return Number.isFinite(value) && value > max ? `间隔时间最大${max}${name}` : undefined;
}

/** A schedule that the form can't show gives the default daily form. */
export function scheduleToForm(schedule: TaskSchedule, flavour: Flavour = 'local'): ScheduleForm {
  return readForm(schedule, flavour) ?? { kind: 'daily', time: defaultTime(flavour) };
}

/** Whether the form holds all that the schedule says. */
export function isShownByForm(schedule: TaskSchedule, flavour: Flavour): boolean {
  // Read as `cloud` whatever the flavour is. A local reading would leave out the hours, and the
  // test below could not tell that they were lost.
  const form = readForm(schedule, 'cloud');
  if (form?.kind !== 'interval') return form !== undefined;
  // The form counts in minutes, so an interval of 90 seconds would come back as 2 minutes and is
  // not fully shown.
  const isWholeMinutes = schedule.kind !== 'interval' || schedule.everyMs % MINUTE_MS === 0;
  return isWholeMinutes && !validateIntervalValue(form.value, form.unit) && (flavour === 'cloud' || !form.windowStart);
}

function readForm(schedule: TaskSchedule, flavour: Flavour): ScheduleForm | undefined {
  const reading = readSchedule(schedule);
  switch (reading.kind) {
    case 'once':
      return { kind: 'once', at: toLocalInputValue(reading.runAt) };
    case 'interval':
      return intervalToForm(reading, flavour);
    // Becomes a daily form limited to some weekdays, which is why reading a schedule doesn't give
    // the form kind `weekly`.
    case 'weekly':
      return { kind: 'daily', time: clockText(reading.hour, reading.minute), weekdays: reading.weekdays };
    default:
      return undefined;
  }
}

function intervalToForm(
  { everyMs, weekdays, windowStart, windowEnd }: IntervalSchedule,
  flavour: Flavour,
): IntervalForm {
  // Anything that rounds to zero, such as 20 seconds, becomes 1 minute, the least the form
  // accepts.
  const minutes = Math.max(1, Math.round(everyMs / MINUTE_MS));
  // 120 minutes show as 2 hours, while 90 stay 90 minutes. The weekdays are copied, so the form
  // doesn't share an array with the schedule.
  return {
    kind: 'interval',
    ...(minutes % 60 === 0 ? { value: minutes / 60, unit: 'hours' } : { value: minutes, unit: 'minutes' }),
    weekdays: [...(weekdays?.length ? weekdays : ALL_WEEKDAYS)],
    ...(flavour === 'cloud' && windowStart && windowEnd && { windowStart, windowEnd }),
  };
}

/**
 * Keeps what the new kind can use: the weekdays, and the time of any form that has one. An
 * interval starts at 1 hour without limits on the hours of the day. A single run is suggested for
 * an hour from now, unless the form already holds one.
 */
export function switchKind(form: ScheduleForm, kind: EditableKind, flavour: Flavour): ScheduleForm {
  const weekdays = weekdaysFrom(form);
  if (kind === 'daily') return { kind, time: 'time' in form ? form.time : defaultTime(flavour), weekdays };
  if (kind === 'interval') return { kind, value: 1, unit: 'hours', weekdays };
  return form.kind === 'once' ? form : { kind, at: toLocalInputValue(Date.now() + HOUR_MS) };
}

/**
 * An empty list is returned as it is, not replaced by all days, so a user who clears the last day
 * sees none chosen. Forms without weekdays count as every day.
 */
export function weekdaysFrom(form: ScheduleForm): number[] {
  if (form.kind === 'weekly') return [form.weekday];
  return ('weekdays' in form && form.weekdays) || ALL_WEEKDAYS;
}

function defaultTime(flavour: Flavour): string {
  return flavour === 'cloud' ? '20:00' : '09:00';
}

/**
 * Always moves forward: 10:10 gives 10:30, and 10:30 gives 11:00. 23:45 reaches minute 1440, which
 * the remainder turns into 00:00.
 */
export function nextHalfHourClock(now = new Date()): string {
  const minutes = (Math.floor((now.getHours() * 60 + now.getMinutes()) / 30) * 30 + 30) % 1440;
  return clockText(Math.floor(minutes / 60), minutes % 60);
}

/**
 * Text that doesn't match leaves NaN, and comparing NaN is false, so it gives undefined like
 * "24:00" does. A single-digit hour as in "9:05" is accepted.
 */
export function parseHm(text: string): { hour: number; minute: number } | undefined {
  const [hour = NaN, minute = NaN] = /^(\d{1,2}):(\d{2})$/.exec(text.trim())?.slice(1).map(Number) ?? [];
  return hour <= 23 && minute <= 59 ? { hour, minute } : undefined;
}

/**
 * The reverse of how `buildSchedule` reads `at`: local time, with the seconds dropped.
 */
function toLocalInputValue(instant: number): string {
  const date = new Date(instant);
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(twoDigits).join('-');
  return `${day}T${clockText(date.getHours(), date.getMinutes())}`;
}

/** Returns the message for a prompt that can't be saved. */
export function validateCronTaskPrompt(
  name: string,
  prompt: string,
  { maxChars = CRON_TASK_PROMPT_MAX_CHARS, skipGatewayKeywordGuard = false } = {},
): string | undefined {
  const text = prompt.trim();
  if (!text) return '请填写任务内容';
  if (text.length > maxChars) return `任务内容不能超过 ${maxChars} 字`;
  // The gateway takes such a text for a request to create the task, and keeps only the name.
  const isCutToName = name && text !== name && text.includes(name) && /每天|每周|每月/.test(text);
  // With the name "晨报", the prompt "每天发晨报" is refused, while "晨报" alone passes because nothing
  // would be lost. The option skips this check only, not those for empty or overlong text.
  if (skipGatewayKeywordGuard || !isCutToName) return undefined;
  return '任务内容不要同时写「每天/每周/每月」等调度用语和任务名称；调度请在「执行频率」设置，内容只写具体指令';
}
