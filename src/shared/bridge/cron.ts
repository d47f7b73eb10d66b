import type { CronRun, CronScope, CronSource, CronTask, CronTaskInput, CronTaskPatch } from '../cron/cron.ts';
import { operation, push } from './define.ts';

/** Scheduled tasks. The scope defaults to this computer. */
export const cron = {
  list: operation<(scope?: CronScope) => Promise<CronTask[]>>(),
  create: operation<(task: CronTaskInput) => Promise<CronTask>>(),
  update: operation<(taskId: string, patch: CronTaskPatch, scope?: CronScope) => Promise<CronTask>>(),
  remove: operation<(taskId: string, scope?: CronScope) => Promise<void>>(),
  annotate: operation<(taskId: string, meta: { scope: CronScope; source: CronSource }) => Promise<CronTask>>(),
  /** Resolves once the run is requested, without waiting for it to finish. */
  runNow: operation<(taskId: string, scope?: CronScope) => Promise<void>>(),
  /** Newest first. Without `taskId`, lists the runs of all tasks. */
  listRuns: operation<(taskId?: string, limit?: number, scope?: CronScope) => Promise<CronRun[]>>(),

  /** Tasks or their runs have changed. */
  changed: push<null>(),
  /** A task waits, switched off, until the user has approved it. Carries its name. */
  withheld: push<string>(),
  /** A task's folder is gone, and the task goes on in `folder`. */
  folderLost: push<{ taskName: string; folder: string }>(),
};
