import { measureSync } from '#core/base';
import type { CronTask, TaskSchedule } from '#shared/cron/cron';
import {
  DAY_MS,
  MINUTE_MS,
  cronFields,
  isKnownTimeZone,
  localTimeZone,
  nextCronFireAt,
  zonedDate,
  zonedInstant,
} from '#shared/cron/cron-expression';
import {
  type CronJobFacts,
  type ScheduleReading,
  fiveFields,
  intervalOrCron,
  isAllWeekdays,
  isSameCron,
  readCron,
} from '#shared/cron/read-cron';
import { fixedDateExpression, intervalExpression } from '#shared/cron/write-cron';

/** A schedule in the gateway's format. */
export interface GatewaySchedule {
  cron_expr: string;
  timezone: string;
  /** Set for a one-time job. */
  delete_after_run?: true;
}

export interface StoredSchedule extends CronJobFacts {
  expression: string;
  /** The next run as its owner reports it. It dates a one-time job whose expression has no date. */
  nextRunAtMs?: number;
}

/** Throws a user-facing error if the gateway can't represent the schedule. */
export function scheduleToCronExpr(schedule: TaskSchedule, now = Date.now()): GatewaySchedule {
  const timezone = localTimeZone();
  switch (schedule.kind) {
    case 'cron':
      return { cron_expr: toGatewayFiveFieldCron(schedule.expr), timezone: schedule.timezone || timezone };
    case 'interval':
      return { cron_expr: intervalExpression(schedule), timezone };
    case 'once':
      return { cron_expr: fixedDateExpression(schedule.runAt, now), timezone, delete_after_run: true };
  }
}

export function cronExprToSchedule({ expression, nextRunAtMs = 0, ...job }: StoredSchedule): TaskSchedule {
  const timezone = job.timezone?.trim() || localTimeZone();
  const reading = readCron(expression, { ...job, timezone });
  if (reading.kind === 'once') return reading;
  const expr = cronFields(expression).join(' ');
  if (reading.kind === 'interval') return intervalOrCron(reading, expr, timezone);
  if (job.deleteAfterRun && nextRunAtMs > 0) return { kind: 'once', runAt: nextRunAtMs };
  return { kind: 'cron', expr, timezone };
}

/** Returns undefined if the task won't run again, or if its time zone is unknown. */
export function computeNextRunAtMs({ enabled, schedule }: CronTask, fromMs = Date.now()): number | undefined {
  if (!enabled) return undefined;
  if (schedule.kind === 'once') return schedule.runAt > fromMs ? schedule.runAt : undefined;
  // The gateway runs an interval as an expression too, so it starts at the full hour or at midnight.
  const { cron_expr: expression, timezone } = scheduleToCronExpr(schedule);
  if (!isKnownTimeZone(timezone)) return undefined;
  return measureSync('cron.nextRunAt', expression, () => nextCronFireAt(expression, timezone, fromMs));
}

/**
 * Whether a value from the call that created the job names its schedule: a cron expression, the time of a single run or
 * an interval in milliseconds.
 */
export function namesSchedule(value: string, { expression, ...job }: StoredSchedule): boolean {
  if (isSameCron(value, expression)) return true;
  // The gateway need not report that it deletes a one-time job after its run.
  const reading = readCron(expression, { ...job, deleteAfterRun: true });
  if (reading.kind !== 'once') return everyMsOf(reading) === Number(value);
  const zone = job.timezone && isKnownTimeZone(job.timezone) ? job.timezone : localTimeZone();
  const at = Date.parse(value);
  // The runtime reads a time without an offset as one of this computer's zone.
  const isZoned = /(?:Z|[+-]\d\d:?\d\d)$/i.test(value);
  const runAt = isZoned || Number.isNaN(at) ? at : zonedInstant(zonedDate(at, localTimeZone()), zone);
  return Math.floor(runAt / MINUTE_MS) === Math.floor(reading.runAt / MINUTE_MS);
}

function everyMsOf(reading: ScheduleReading): number | undefined {
  switch (reading.kind) {
    case 'interval':
      return reading.weekdays || reading.windowStart ? undefined : reading.everyMs;
    case 'odd-interval':
      return isAllWeekdays(reading.weekdays) && !reading.hours ? reading.everyMs : undefined;
    case 'weekly':
      return isAllWeekdays(reading.weekdays) ? DAY_MS : undefined;
    default:
      return undefined;
  }
}

/** An expression that the gateway can't read is only trimmed. */
export function toGatewayFiveFieldCron(expression: string): string {
  return fiveFields(expression)?.join(' ') ?? expression.trim();
}
