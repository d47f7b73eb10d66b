import type { CronRun } from '#shared/cron/cron';
import type { RunSelection } from '#shared/cron/select-runs';
import type { CronJobPatch, GatewayCronJobRow } from './job-rows.ts';

/** The operations on the job table. Only the gateway runs jobs and keeps their runs. */
export interface CronJobRpc {
  list(): Promise<GatewayCronJobRow[]>;
  get(id: string): Promise<GatewayCronJobRow | undefined>;
  create(job: CronJobPatch): Promise<GatewayCronJobRow>;
  update(id: string, patch: CronJobPatch): Promise<GatewayCronJobRow>;
  delete(id: string): Promise<void>;
  runNow?(id: string): Promise<void>;
  /** Newest first. */
  listRuns?(wanted?: RunSelection): Promise<CronRun[]>;
}
