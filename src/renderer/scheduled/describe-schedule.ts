import type { TaskSchedule } from '#shared/cron/cron';
import { DAY_MS, MINUTE_MS, isKnownTimeZone, localTimeZone, zonedDate } from '#shared/cron/cron-expression';
import { ALL_WEEKDAYS, isAllWeekdays, readSchedule } from '#shared/cron/read-cron';
import { clockText } from '#shared/cron/run-texts';
import { hourRangeFromWindow } from '#shared/cron/write-cron';

export const WEEKDAY_LABELS = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'];

/** Returns an empty string for an expression that has no short description. */
export function describeSchedule(schedule: TaskSchedule, { nextRunAt = 0 }: { nextRunAt?: number } = {}): string {
  if (schedule.kind === 'cron' && !schedule.expr.trim()) return nextRunAt > 0 ? describeOnce(nextRunAt) : '一次性';
  const reading = readSchedule(schedule);
  switch (reading.kind) {
    case 'once':
      return describeOnce(reading.runAt);
    case 'interval': {
      const range = hourRangeFromWindow(reading.windowStart, reading.windowEnd);
      return describeInterval(reading.everyMs, reading.weekdays, range?.replace('-', '点-'));
    }
    case 'odd-interval':
      return describeInterval(reading.everyMs, reading.weekdays, reading.hours?.join('、'));
    case 'weekly': {
      const isWorkdays = reading.weekdays.join() === '1,2,3,4,5';
      return `${isWorkdays ? '每个工作日' : dayPrefix(reading.weekdays)} ${clockText(reading.hour, reading.minute)}`;
    }
    case 'monthly':
      return `每月${reading.day}日 ${clockText(reading.hour, reading.minute)}`;
    case 'other':
      return '';
  }
}

/** Falls back to the expression itself, and names a time zone whose clock differs from the user's. */
export function scheduleText(schedule: TaskSchedule, hints?: { nextRunAt?: number }): string {
  const text = describeSchedule(schedule, hints) || (schedule.kind === 'cron' ? schedule.expr : '');
  const zone = schedule.kind === 'cron' && readSchedule(schedule).kind !== 'once' && foreignZone(schedule.timezone);
  return zone ? `${text}（${zone}）` : text;
}

function foreignZone(timeZone: string | undefined): string | undefined {
  if (!timeZone || !isKnownTimeZone(timeZone)) return undefined;
  // Zones of different names can share their clock. Summer time may begin on other days.
  const [now, local] = [Date.now(), localTimeZone()];
  const differs = [now, now + 182 * DAY_MS].some((at) => zonedDate(at, timeZone).hour !== zonedDate(at, local).hour);
  if (!differs) return undefined;
  const parts = new Intl.DateTimeFormat('zh-CN', { timeZone, timeZoneName: 'longGeneric' }).formatToParts(now);
  return parts.find(({ type }) => type === 'timeZoneName')?.value ?? timeZone;
}

function describeInterval(everyMs: number, weekdays: readonly number[] = [], hours?: string): string {
  const isSomeDays = weekdays.length > 0 && !isAllWeekdays(weekdays);
  const days = isSomeDays || hours ? dayPrefix(isSomeDays ? weekdays : ALL_WEEKDAYS) : undefined;
  return [days, hours && `${hours}点`, describeEvery(everyMs)].filter(Boolean).join(' ');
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
