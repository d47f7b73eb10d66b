import { join } from 'node:path';
import { type Log, StateFile, recordsFormat } from '#core/base';
import {
  CRON_TASK_NAME_MAX_CHARS,
  CRON_TASK_PROMPT_MAX_CHARS,
  type CronScope,
  type CronSource,
} from '#shared/cron/cron';
import { cutText } from '#shared/lib/cut-text';
import { isFields, textOf } from '#shared/lib/fields';

/** Desktop-side data for a gateway job. It outlives the job, so past runs keep the task's name. */
export interface CronJobMeta {
  scope: CronScope;
  source: CronSource;
  cronExpr?: string;
  taskName?: string;
  taskPrompt?: string;
  /** The workspace the job runs in. */
  workspaceId?: string;
  /** The conversation that shows the job's runs. */
  sidebarSessionId?: string;
}

export const NEW_JOB_META: CronJobMeta = { scope: 'my-pc', source: 'manual' };

/** Keyed by job id. */
export type CronJobMetaStore = StateFile<ReadonlyMap<string, CronJobMeta>>;

export function openCronJobMeta(folder: string, log: Pick<Log, 'warn'>, onRecovered?: () => void): CronJobMetaStore {
  const format = recordsFormat({ parse: normalizeCronJobMeta });
  return new StateFile(join(folder, 'cron-job-meta.json'), format, { log, onRecovered });
}

export function clipCronTaskName(name: string): string {
  return cutText(name.trim(), CRON_TASK_NAME_MAX_CHARS);
}

export function clipCronTaskPrompt(prompt: string): string {
  return cutText(prompt.trim(), CRON_TASK_PROMPT_MAX_CHARS);
}

/** Removes empty fields. */
export function compactMeta(meta: CronJobMeta): CronJobMeta {
  return Object.fromEntries(Object.entries(meta).filter(([, value]) => value)) as unknown as CronJobMeta;
}

function normalizeCronJobMeta(stored: unknown): CronJobMeta | undefined {
  if (!isFields(stored)) return undefined;
  return compactMeta({
    scope: stored.scope === 'cloud-pc' ? 'cloud-pc' : 'my-pc',
    source: stored.source === 'chat' ? 'chat' : 'manual',
    cronExpr: textOf(stored.cronExpr),
    taskName: textOf(stored.taskName),
    taskPrompt: clipCronTaskPrompt(textOf(stored.taskPrompt) ?? ''),
    workspaceId: textOf(stored.workspaceId),
    sidebarSessionId: textOf(stored.sidebarSessionId),
  });
}
