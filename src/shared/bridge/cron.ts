import type {
  CronRun,
  CronScope,
  CronSource,
  CronTask,
  CronTaskInput,
  CronTaskPatch,
  TaskNotice,
} from '../cron/cron.ts';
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
  /** Returns the notices that no window has shown yet, and forgets them. */
  takeNotices: operation<() => Promise<TaskNotice[]>>(),

  /** Tasks or their runs have changed. */
  changed: push<null>(),
  /** There are notices to take. */
  noticed: push<null>(),
};
