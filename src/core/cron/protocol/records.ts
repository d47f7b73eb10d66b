import type { CronRun, CronRunStatus, CronTask, TaskSchedule } from '#shared/cron/cron';
import { runSummaryOf } from '#shared/cron/run-texts';
import type { Fields } from '#shared/lib/fields';
import { computeNextRunAtMs, scheduleToCronExpr } from '../schedules.ts';
import { type CloudCronSchedule, scheduleToCloudCron } from './cloud-schedules.ts';

// The records in which the phone receives this computer's tasks.

const PROTOCOL_RUN_STATUS: Record<CronRunStatus, string> = {
  success: 'ok',
  failed: 'error',
  running: 'running',
  pending: 'skipped',
};

export function toProtocolJob(task: CronTask, lastRun?: CronRun) {
  const lastStatus = lastRun ? PROTOCOL_RUN_STATUS[lastRun.status] : null;
  const lastSummary = lastRun && runSummaryOf(lastRun);
  return {
    id: task.id,
    name: task.name,
    enabled: task.enabled,
    createdAtMs: task.createdAt,
    updatedAtMs: task.updatedAt ?? task.createdAt,
    schedule: toProtocolSchedule(task.schedule),
    sessionTarget: 'isolated',
    wakeMode: 'now',
    payload: { kind: 'agentTurn', message: task.prompt },
    delivery: { mode: 'announce', channel: 'last' },
    state: {
      nextRunAtMs: computeNextRunAtMs(task) ?? null,
      lastRunAtMs: lastRun?.startedAt ?? null,
      lastRunStatus: lastStatus,
      lastStatus,
      lastDurationMs: lastRun?.startedAt && lastRun.finishedAt ? lastRun.finishedAt - lastRun.startedAt : null,
      lastDeliveryStatus: 'unknown',
      consecutiveErrors: 0,
      consecutiveSkipped: 0,
      ...(lastSummary && { lastDiagnosticSummary: lastSummary }),
    },
  };
}

export function toProtocolRunEntry(run: CronRun) {
  const { id, taskId, taskName, startedAt, finishedAt, status } = run;
  const summary = runSummaryOf(run);
  return {
    ts: finishedAt ?? startedAt,
    jobId: taskId,
    runId: id,
    action: 'finished',
    status: PROTOCOL_RUN_STATUS[status],
    ...(summary && (status === 'failed' ? { error: summary } : { summary })),
    runAtMs: startedAt,
    durationMs: finishedAt ? Math.max(0, finishedAt - startedAt) : null,
    sessionId: id,
    sessionKey: id,
    name: taskName || taskId,
    deliveryStatus: 'unknown',
  };
}

export function paginate<T>(items: readonly T[], params: Fields = {}) {
  const offset = numParam(params.offset, 0);
  const limit = numParam(params.limit, items.length);
  const end = offset + limit;
  const hasMore = items.length > end;
  return {
    page: items.slice(offset, end),
    total: items.length,
    offset,
    limit,
    hasMore,
    nextOffset: hasMore ? end : null,
  };
}

function numParam(value: unknown, fallback: number): number {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) && number >= 0 ? Math.floor(number) : fallback;
}

function toProtocolSchedule(schedule: TaskSchedule): CloudCronSchedule {
  if (schedule.kind === 'once') return scheduleToCloudCron(schedule);
  // The form "every" has no place for weekdays or hours.
  const isPlainInterval = schedule.kind === 'interval' && !schedule.weekdays && !schedule.windowStart;
  if (isPlainInterval) return { kind: 'every', everyMs: schedule.everyMs };
  const { cron_expr: expr, timezone: tz } = scheduleToCronExpr(schedule);
  return { kind: 'cron', expr, tz };
}
