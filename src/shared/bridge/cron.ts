import type { CronRun, CronScope, CronSource, CronTask, CronTaskInput, CronTaskPatch } from '../cron/cron.ts';
import { operation, push } from './define.ts';

/** Scheduled tasks. A call without a scope means this computer. */
export const cron = {
  list: operation<(scope?: CronScope) => Promise<CronTask[]>>(),
  create: operation<(task: CronTaskInput) => Promise<CronTask>>(),
  update: operation<(taskId: string, patch: CronTaskPatch, scope?: CronScope) => Promise<CronTask>>(),
  remove: operation<(taskId: string, scope?: CronScope) => Promise<void>>(),
  annotate: operation<(taskId: string, meta: { scope: CronScope; source: CronSource }) => Promise<CronTask>>(),
  /** Answers once the run has been asked for. */
  runNow: operation<(taskId: string, scope?: CronScope) => Promise<void>>(),
  /** The newest first; of all tasks when none is named. */
  listRuns: operation<(taskId?: string, limit?: number, scope?: CronScope) => Promise<CronRun[]>>(),

  /** Tasks or their runs have changed. */
  changed: push<null>(),
};
