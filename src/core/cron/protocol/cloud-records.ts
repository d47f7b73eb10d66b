import type { CronRun, CronRunStatus, CronTask, CronTaskInput, CronTaskPatch } from '#shared/cron/cron';
import { stripCronScheduleNameSuffix } from '#shared/cron/job-names';
import { type Fields, fieldsOf, itemsOf, numberOf, stringOf, textOf } from '#shared/lib/fields';
import { clipCronTaskName } from '../job-meta.ts';
import { cloudJobNameForSchedule, cloudScheduleToTaskSchedule, scheduleToCloudCron } from './cloud-schedules.ts';

// The records in which the cloud computer sends and receives its tasks.

const RUN_STATUSES: [RegExp, CronRunStatus][] = [
  [/^(?:ok|success|completed)$/i, 'success'],
  // Their words aren't fixed, and a failure must not pass for a success.
  [/^(?:error|fail(?:ed|ure)?|cancell?ed|aborted|interrupted|timed?[-_ ]?out)$/i, 'failed'],
  [/^(?:running|in_progress)$/i, 'running'],
  [/^skipped$/i, 'pending'],
];

export function mapCloudCronJob(row: Fields): CronTask | undefined {
  const id = textOf(row.id);
  if (!id) return undefined;
  const [name, state, { message }] = [textOf(row.name), fieldsOf(row.state), fieldsOf(row.payload)];
  const [createdAt = 0, updatedAt] = [numberOf(row.createdAtMs), numberOf(row.updatedAtMs)];
  const [lastRunAt, nextRunAt] = [numberOf(state.lastRunAtMs), numberOf(state.nextRunAtMs)];
  const lastRunStatus = mapRunStatus(state.lastRunStatus ?? state.lastStatus);
  return {
    id,
    name: clipKeepingSuffix(name ?? id),
    prompt: stringOf(message) ?? '',
    schedule: cloudScheduleToTaskSchedule(fieldsOf(row.schedule), {
      deleteAfterRun: row.deleteAfterRun === true,
      nextRunAtMs: nextRunAt,
      changedAt: createdAt > 0 ? createdAt : undefined,
    }),
    enabled: row.enabled !== false,
    createdAt,
    scope: 'cloud-pc',
    ...(updatedAt !== undefined && { updatedAt }),
    ...(lastRunAt !== undefined && { lastRunAt }),
    ...(lastRunStatus && { lastRunStatus }),
    ...(nextRunAt !== undefined && { nextRunAt }),
  };
}

export function mapCloudCronRun(row: Fields): CronRun | undefined {
  const taskId = textOf(row.jobId);
  if (!taskId) return undefined;
  const [ts, duration = 0] = [numberOf(row.ts), numberOf(row.durationMs)];
  const startedAt = numberOf(row.runAtMs) || (ts ?? 0);
  const [summary, name] = [textOf(row.summary) ?? textOf(row.error), textOf(row.name)];
  return {
    id: textOf(row.runId) ?? `${taskId}-${ts ?? startedAt}`,
    taskId,
    startedAt,
    status: mapRunStatus(row.status) ?? 'pending',
    scope: 'cloud-pc',
    ...(duration > 0 && { finishedAt: startedAt + duration }),
    ...(summary && { summary }),
    ...(name && { taskName: clipKeepingSuffix(name) }),
  };
}

/** Returns the run rows of all buckets, newest first. */
export function flattenQueryTimeListAns(ans: unknown): Fields[] {
  const timeOf = ({ ts }: Fields) => numberOf(ts) ?? 0;
  return itemsOf(ans)
    .flatMap((bucket) => Object.values(bucket).flatMap(itemsOf))
    .sort((a, b) => timeOf(b) - timeOf(a));
}

export function toCloudJobDefinition({ name, prompt, schedule, enabled }: CronTaskInput) {
  return {
    name: cloudJobNameForSchedule(clipKeepingSuffix(name), schedule),
    enabled: enabled !== false,
    ...(schedule.kind === 'once' && { deleteAfterRun: true }),
    schedule: scheduleToCloudCron(schedule),
    sessionTarget: 'isolated',
    wakeMode: 'now',
    payload: { kind: 'agentTurn', message: prompt },
    delivery: { mode: 'announce', channel: 'pelvo-channel', to: 'default' },
  };
}

export function toCloudPatch({ name: given, prompt, schedule, enabled }: CronTaskPatch) {
  const name = given && clipKeepingSuffix(given);
  return {
    ...(enabled !== undefined && { enabled }),
    ...(prompt !== undefined && { payload: { kind: 'agentTurn', message: prompt } }),
    ...(schedule && { schedule: scheduleToCloudCron(schedule), deleteAfterRun: schedule.kind === 'once' }),
    ...(name && { name: schedule ? cloudJobNameForSchedule(name, schedule) : name }),
  };
}

/** Maps the words that the cloud and the gateway use for a run's status. */
export function mapRunStatus(value: unknown): CronRunStatus | undefined {
  return RUN_STATUSES.find(([names]) => names.test(textOf(value) ?? ''))?.[1];
}

/** A suffix that is cut in half would show as part of the name. */
function clipKeepingSuffix(name: string): string {
  const base = stripCronScheduleNameSuffix(name);
  return clipCronTaskName(base) + name.slice(base.length);
}
