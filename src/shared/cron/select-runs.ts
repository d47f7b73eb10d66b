import { idOf, itemsOf, withoutNulls } from '../lib/fields.ts';
import type { CronRun } from './cron.ts';

export interface RunSelection {
  /** Omit it for the runs of all tasks. */
  taskId?: string;
  limit?: number;
}

/** Returns the newest runs from the gateway's list of all runs, newest first. */
export function selectRuns(listed: unknown, { taskId, limit }: RunSelection = {}): CronRun[] {
  return itemsOf(listed)
    .filter((run) => !taskId || idOf(run.taskId) === taskId)
    .sort((a, b) => Number(b.startedAt) - Number(a.startedAt))
    .slice(0, limit)
    .map((run) => {
      const texts = { id: idOf(run.id) ?? '', taskId: idOf(run.taskId) ?? '', taskName: idOf(run.taskName) };
      return { ...withoutNulls(run), ...texts } as CronRun;
    });
}
