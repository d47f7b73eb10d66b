import type { IntervalSchedule, TaskSchedule } from '#shared/cron/cron';
import { MINUTE_MS, cronFields } from '#shared/cron/cron-expression';
import {
  cloudDowToWeekdays,
  hourRangeFromWindow,
  isAllWeekdays,
  parseFixedDateFiveFieldCronRunAt,
} from '#shared/cron/cron-schedule';
import { clockText } from '#shared/cron/run-texts';

export const WEEKDAY_LABELS = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'];

export const isClockNumber = (field: string) => /^\d{1,2}$/.test(field);

/** Returns an empty string for an expression that has no short description. */
export function describeSchedule(schedule: TaskSchedule, { nextRunAt = 0 }: { nextRunAt?: number } = {}): string {
  if (schedule.kind === 'once') return describeOnce(schedule.runAt);
  if (schedule.kind === 'interval') return describeInterval(schedule);
  if (schedule.expr.trim()) return describeCron(schedule.expr) ?? '';
  return nextRunAt > 0 ? describeOnce(nextRunAt) : '一次性';
}

/** Falls back to the expression itself. */
export function scheduleText(schedule: TaskSchedule, hints?: { nextRunAt?: number }): string {
  return describeSchedule(schedule, hints) || (schedule.kind === 'cron' ? schedule.expr : '');
}

/** Drops the seconds and the year, and turns names into numbers. */
export function toFiveFieldCron(expression: string): [string, string, string, string, string] | undefined {
  const fields = cronFields(expression);
  if (fields.length < 5 || fields.length > 7) return undefined;
  const five = (fields.length === 5 ? fields : fields.slice(1, 6)).map((field) => (field === '?' ? '*' : field));
  return five as [string, string, string, string, string];
}

export function describeCron(expression: string): string | undefined {
  const once = describeQuartzOnceExpr(expression);
  const fields = toFiveFieldCron(expression);
  if (once || !fields) return once;
  const runAt = parseFixedDateFiveFieldCronRunAt(fields.join(' '));
  if (runAt !== undefined) return describeOnce(runAt);

  const [minute, hour, day, month, dow] = fields;
  const weekdays = cloudDowToWeekdays(dow);
  if (month !== '*' || !weekdays) return undefined;
  const isEveryDay = isAllWeekdays(weekdays);
  const prefix = weekdays.join() === '1,2,3,4,5' ? '每个工作日' : dayPrefix(weekdays);

  const minuteStep = minute === '*' ? '1' : stepOf(minute);
  const span = describeHourField(hour);
  if (minuteStep && day === '*' && (hour === '*' || span)) {
    const label = Number(minuteStep) <= 1 ? '每分钟' : `每${minuteStep}分钟`;
    return [(span || !isEveryDay) && prefix, span, label].filter(Boolean).join(' ');
  }
  if (!isClockNumber(minute)) return undefined;
  const hourStep = Number(stepOf(hour));
  if (hourStep >= 1 && Number(minute) <= 59 && day === '*' && isEveryDay) return `每${hourStep}小时`;
  if (!isClockNumber(hour)) return undefined;
  if (day === '*') return `${prefix} ${clockText(hour, minute)}`;
  return isClockNumber(day) && isEveryDay ? `每月${Number(day)}日 ${clockText(hour, minute)}` : undefined;
}

function describeQuartzOnceExpr(expression: string): string | undefined {
  const match = /^\S+ (\d+) (\d+) (\d+) (\d+) \? (\d{4})$/.exec(cronFields(expression).join(' '));
  const [minute = 0, hour = 0, day = 0, month = 0, year = 0] = match?.slice(1).map(Number) ?? [];
  if (month < 1 || month > 12 || day < 1 || day > 31) return undefined;
  return describeOnce(new Date(year, month - 1, day, hour, minute).getTime());
}

function describeHourField(field: string): string | undefined {
  if (isClockNumber(field)) return `${Number(field)}点`;
  const isRange = /^\d{1,2}-\d{1,2}$/.test(field);
  const hours = field.split(isRange ? '-' : ',').map((part) => (isClockNumber(part) ? Number(part) : NaN));
  if (!hours.every((hour) => hour <= 23)) return undefined;
  if (!isRange) return `${hours.join('、')}点`;
  return hours[0]! <= hours[1]! ? `${hours.join('点-')}点` : undefined;
}

function describeInterval({ everyMs, weekdays, windowStart, windowEnd }: IntervalSchedule): string {
  const span = describeHourField(hourRangeFromWindow(windowStart, windowEnd) ?? '');
  const subset = weekdays?.length && !isAllWeekdays(weekdays) ? weekdays : undefined;
  const prefix = subset ? dayPrefix(subset) : span && '每天';
  return [prefix, span, describeEvery(everyMs)].filter(Boolean).join(' ');
}

function describeEvery(everyMs: number): string {
  const minutes = Math.round(everyMs / MINUTE_MS);
  if (minutes < 1) return `每 ${Math.round(everyMs / 1000)} 秒`;
  if (minutes % 1440 === 0) return `每${minutes / 1440}天`;
  return minutes % 60 === 0 ? `每${minutes / 60}小时` : `每${minutes}分钟`;
}

function describeOnce(runAt: number): string {
  const date = new Date(runAt);
  const day = `${date.getFullYear()}年${date.getMonth() + 1}月${date.getDate()}日`;
  return `一次性 · ${day} ${clockText(date.getHours(), date.getMinutes())}`;
}

function dayPrefix(weekdays: readonly number[]): string {
  if (isAllWeekdays(weekdays)) return '每天';
  const mondayFirst = weekdays.toSorted((a, b) => (a || 7) - (b || 7));
  return `每${mondayFirst.map((day) => WEEKDAY_LABELS[day]).join('、')}`;
}

function stepOf(field: string): string | undefined {
  return /^\*\/(\d+)$/.exec(field)?.[1];
}
