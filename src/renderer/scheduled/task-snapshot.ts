/*
 * Keeps a copy of the task lists in the page's storage and reads it back as unknown data. Writing
 * replaces the whole entry, so the caller must pass the tasks of both scopes together. Reading
 * rebuilds each task field by field and leaves out those that lack something essential, so one
 * damaged task doesn't cost the others.
 */
import type { CronRunStatus, CronTask, TaskSchedule } from '#shared/cron/cron';
import { type EveryField, fieldsOf, itemsOf, numberOf, stringOf } from '#shared/lib/fields';
import { type PageStorage, readStored, writeStored } from '../store/page-storage.ts';

/** The last lists of both scopes, which the page shows until the core replies. */
export const SCHEDULED_TASKS_KEY = 'zarn.scheduled-tasks';
const SCHEMA_VERSION = 1;
const RUN_STATUSES: readonly CronRunStatus[] = ['success', 'failed', 'running', 'pending'];

export function readSnapshot(storage: PageStorage): { version: number; tasks: CronTask[] } {
  const { tasks } = fieldsOf(readStored(storage, SCHEDULED_TASKS_KEY));
  return { version: SCHEMA_VERSION, tasks: itemsOf(tasks).flatMap((task) => parseTask(task) ?? []) };
}

export function writeSnapshot(storage: PageStorage, tasks: readonly CronTask[]): void {
  writeStored(storage, SCHEDULED_TASKS_KEY, { version: SCHEMA_VERSION, tasks });
}

/**
 * Each kind needs its own field: a string expr, or a number in runAt or everyMs. An unknown kind
 * fails, and its task is dropped.
 */
function isSchedule(value: unknown): value is TaskSchedule {
  const { kind, expr, runAt, everyMs } = fieldsOf(value);
  if (kind === 'cron') return typeof expr === 'string';
  return (kind === 'once' && typeof runAt === 'number') || (kind === 'interval' && typeof everyMs === 'number');
}

/**
 * Without an id, name, prompt, schedule or createdAt there is no task. Other fields get a default:
 * only an explicit false disables a task, and an unknown scope becomes "my-pc".
 */
function parseTask(value: unknown): CronTask | undefined {
  const stored = fieldsOf(value);
  const { id, name, prompt, schedule, createdAt, updatedAt, conversationId, lastRunAt, nextRunAt } = stored;
  if (typeof id !== 'string' || !id || typeof name !== 'string' || typeof prompt !== 'string') return undefined;
  if (!isSchedule(schedule) || typeof createdAt !== 'number') return undefined;
  return {
    id,
    name,
    prompt,
    schedule,
    enabled: stored.enabled !== false,
    createdAt,
    updatedAt: numberOf(updatedAt) ?? createdAt,
    scope: stored.scope === 'cloud-pc' ? 'cloud-pc' : 'my-pc',
    source: stored.source === 'chat' ? 'chat' : 'manual',
    conversationId: stringOf(conversationId),
    isWithheld: stored.isWithheld === true || undefined,
    lastRunAt: numberOf(lastRunAt),
    lastRunStatus: RUN_STATUSES.find((status) => status === stored.lastRunStatus),
    nextRunAt: numberOf(nextRunAt),
  } satisfies EveryField<CronTask>;
}
