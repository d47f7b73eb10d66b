import type { TaskSchedule } from '#shared/cron/cron';
import { localTimeZone } from '#shared/cron/cron-expression';
import {
  CLOUD_EVERYDAY_NAME_SUFFIX,
  CLOUD_INTERVAL_NAME_SUFFIX,
  CLOUD_ONETIME_NAME_SUFFIX,
  stripCronScheduleNameSuffix,
} from '#shared/cron/job-names';
import { type ScheduleReading, fiveFields, isAllWeekdays, readCron, readSchedule } from '#shared/cron/read-cron';
import { intervalExpression } from '#shared/cron/write-cron';
import { type Fields, idOf, textOf } from '#shared/lib/fields';
import { type StoredSchedule, cronExprToSchedule } from '../schedules.ts';

/** Always at UTC+08:00, the offset with which the cloud's times are written. */
const DEFAULT_CLOUD_CRON_TIMEZONE = 'Asia/Shanghai';
const CLOUD_OFFSET_MS = 8 * 3_600_000;
const CLOUD_CRON_EVERY_DOW = '0,1,2,3,4,5,6';

export type CloudCronSchedule =
  | { kind: 'cron'; expr: string; tz: string }
  | { kind: 'at'; at: string; expr: ''; tz: string }
  | { kind: 'every'; everyMs: number };

/** Throws a user-facing error if the cloud can't represent the schedule. */
export function scheduleToCloudCron(schedule: TaskSchedule): CloudCronSchedule {
  const tz = DEFAULT_CLOUD_CRON_TIMEZONE;
  switch (schedule.kind) {
    case 'cron':
      return { kind: 'cron', expr: rewriteCloudDailyDow(schedule.expr), tz: schedule.timezone.trim() || tz };
    case 'interval':
      return { kind: 'cron', expr: intervalExpression(schedule), tz: localTimeZone() };
    case 'once':
      return { kind: 'at', at: formatCloudAtIso(schedule.runAt), expr: '', tz };
  }
}

export function cloudScheduleToTaskSchedule(
  schedule: Fields,
  hints: Omit<StoredSchedule, 'expression'> = {},
): TaskSchedule {
  const kind = textOf(schedule.kind)?.toLowerCase();
  const timezone = textOf(schedule.tz) ?? textOf(hints.timezone) ?? DEFAULT_CLOUD_CRON_TIMEZONE;
  if (kind === 'every') {
    const everyMs = Number(idOf(schedule.everyMs));
    return Number.isFinite(everyMs) && everyMs > 0
      ? { kind: 'interval', everyMs }
      : { kind: 'cron', expr: '', timezone };
  }
  const runAt = kind === 'at' ? (parseCloudAtIso(schedule.at) ?? hints.nextRunAtMs) : undefined;
  if (runAt !== undefined) return { kind: 'once', runAt };
  return cronExprToSchedule({ ...hints, expression: textOf(schedule.expr) ?? '', timezone });
}

export function cloudJobNameForSchedule(name: string, schedule: TaskSchedule): string {
  const base = stripCronScheduleNameSuffix(name);
  const reading = readSchedule(schedule);
  if (reading.kind === 'once') return base + CLOUD_ONETIME_NAME_SUFFIX;
  if (reading.kind === 'interval') return base + CLOUD_INTERVAL_NAME_SUFFIX;
  return isEverydayClock(reading) ? base + CLOUD_EVERYDAY_NAME_SUFFIX : base;
}

function formatCloudAtIso(instant: number): string {
  const shifted = new Date(instant + CLOUD_OFFSET_MS);
  if (Number.isNaN(shifted.getTime())) throw new Error('一次性任务时间无效');
  return `${shifted.toISOString().slice(0, 19)}+08:00`;
}

/** A time without an offset is in the cloud's zone. */
function parseCloudAtIso(value: unknown): number | undefined {
  const text = textOf(value) ?? '';
  const instant = Date.parse(/[T ][\d:.]+$/.test(text) ? `${text}+08:00` : text);
  return Number.isNaN(instant) ? undefined : instant;
}

function isEverydayClock(reading: ScheduleReading): boolean {
  return reading.kind === 'weekly' && isAllWeekdays(reading.weekdays);
}

function rewriteCloudDailyDow(expression: string): string {
  const fields = isEverydayClock(readCron(expression)) ? fiveFields(expression) : undefined;
  return fields?.with(4, CLOUD_CRON_EVERY_DOW).join(' ') ?? expression.trim();
}
