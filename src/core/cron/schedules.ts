import { measureSync } from '#core/base';
import type { CronTask, TaskSchedule } from '#shared/cron/cron';
import { cronFields, isKnownTimeZone, localTimeZone, nextCronFireAt } from '#shared/cron/cron-expression';
import {
  HOUR_MS,
  fixedDateExpression,
  fixedDateReference,
  intervalScheduleToCloudExpr,
  isEveryDayOfWeek,
  parseCloudIntervalExpr,
  parseFixedDateFiveFieldCronRunAt,
} from '#shared/cron/cron-schedule';

const DEFAULT_EXPRESSION = '0 9 * * *';

/** A schedule in the gateway's format. */
export interface GatewaySchedule {
  cron_expr: string;
  timezone: string;
  /** Set for a one-time job. */
  delete_after_run?: true;
}

export interface StoredSchedule {
  expression: string;
  timezone?: string;
  deleteAfterRun?: boolean;
  /** When the schedule was last written, if known. Used to infer the year, which isn't stored. */
  writtenAt?: number;
  /** Text from the task, used to interpret an ambiguous expression. */
  nameHint?: string;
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
      return { cron_expr: intervalScheduleToCloudExpr(schedule), timezone };
    case 'once':
      return { cron_expr: fixedDateExpression(schedule.runAt, now), timezone, delete_after_run: true };
  }
}

export function cronExprToSchedule(stored: StoredSchedule): TaskSchedule {
  const interval = parseCloudIntervalExpr(stored.expression);
  if (interval) return interval;
  const schedule = parseCronExprToTaskSchedule(stored);
  return schedule.kind === 'cron' && !schedule.expr ? { ...schedule, expr: DEFAULT_EXPRESSION } : schedule;
}

/** Returns undefined if the task won't run again, or if its time zone is unknown. */
export function computeNextRunAtMs({ enabled, schedule }: CronTask, fromMs = Date.now()): number | undefined {
  if (!enabled) return undefined;
  if (schedule.kind === 'once') return schedule.runAt > fromMs ? schedule.runAt : undefined;
  if (schedule.kind === 'interval') return fromMs + schedule.everyMs;
  const zone = schedule.timezone || localTimeZone();
  if (!isKnownTimeZone(zone)) return undefined;
  return measureSync('cron.nextRunAt', schedule.expr, () => nextCronFireAt(schedule.expr, zone, fromMs));
}

/** Drops the seconds and year fields. An expression with any other field count is only trimmed. */
export function toGatewayFiveFieldCron(expression: string): string {
  const fields = cronFields(expression);
  if (fields.length < 5 || fields.length > 7) return expression.trim();
  const [minute, hour, day, month, dow] = fields.length === 5 ? fields : fields.slice(1, 6);
  const any = (field: string | undefined) => (field === '?' ? '*' : field);
  return [minute, hour, any(day), month, any(dow)].join(' ');
}

/** Interprets an expression as a one-time run or an interval, and falls back to a plain cron schedule. */
export function parseCronExprToTaskSchedule(stored: StoredSchedule): TaskSchedule {
  const fields = cronFields(stored.expression);
  const everyMs =
    fields.length === 7 ? sevenFieldInterval(fields) : misplacedHourStepFromFiveField(fields, stored.nameHint);
  if (everyMs) return { kind: 'interval', everyMs };
  const runAt =
    fields.length === 7
      ? sevenFieldRunAt(fields)
      : parseFixedDateFiveFieldCronRunAt(stored.expression, fixedDateReference(stored.writtenAt), {
          allowSpecificDow: stored.deleteAfterRun,
          timeZone: stored.timezone?.trim(),
        });
  if (runAt !== undefined) return { kind: 'once', runAt };
  const { deleteAfterRun, nextRunAtMs = 0 } = stored;
  if (deleteAfterRun && nextRunAtMs > 0) return { kind: 'once', runAt: nextRunAtMs };
  return { kind: 'cron', expr: fields.join(' '), timezone: stored.timezone?.trim() || localTimeZone() };
}

function sevenFieldRunAt([, minute, hour, day, month, dow, year]: string[]): number | undefined {
  if (dow !== '?' || !/^\d{4}$/.test(year!)) return undefined;
  const [m, h, d, mon] = [minute, hour, day, month].map((field) => (/^\d+$/.test(field!) ? Number(field) : NaN));
  const runAt = new Date(Number(year), mon! - 1, d, h, m).getTime();
  return Number.isNaN(runAt) ? undefined : runAt;
}

function sevenFieldInterval([seconds, minute, hour]: string[]): number | undefined {
  const interval = seconds === '0' && parseCloudIntervalExpr(`${minute} ${hour} * * *`);
  return interval && !interval.windowStart ? interval.everyMs : undefined;
}

/** Detects "every 3 hours" mistakenly written as "every 3 days at midnight". */
function misplacedHourStepFromFiveField([minute, hour, day, month, dow]: string[], nameHint = ''): number | undefined {
  const step = Number(/^\*\/(\d+)$/.exec(day ?? '')?.[1]);
  const isMidnight = minute === '0' && hour === '0' && month === '*' && isEveryDayOfWeek(dow ?? '');
  return isMidnight && step >= 1 && step <= 23 && /小时|钟头|hour/i.test(nameHint) ? step * HOUR_MS : undefined;
}
