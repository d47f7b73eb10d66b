import type { CronRun, CronScope, CronSource, CronTask, CronTaskInput, CronTaskPatch } from '../cron/cron.ts';

/** Scheduled tasks. A call without a scope means this computer. */
export interface CronOperations {
  list(scope?: CronScope): Promise<CronTask[]>;
  create(task: CronTaskInput): Promise<CronTask>;
  update(taskId: string, patch: CronTaskPatch, scope?: CronScope): Promise<CronTask>;
  remove(taskId: string, scope?: CronScope): Promise<void>;
  annotate(taskId: string, meta: { scope: CronScope; source: CronSource }): Promise<CronTask>;
  /** Answers once the run has been asked for. */
  runNow(taskId: string, scope?: CronScope): Promise<void>;
  /** The newest first; of all tasks when none is named. */
  listRuns(taskId?: string, limit?: number, scope?: CronScope): Promise<CronRun[]>;
}

export interface CronPushes {
  /** Tasks or their runs have changed. */
  changed: null;
}
