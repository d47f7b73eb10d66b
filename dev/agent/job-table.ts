/*
 * Keeps jobs and runs in two arrays that are loaded from two JSON files in the workspace when the
 * table is constructed. `create`, `update` and `delete` change the jobs and save at once. Code
 * that changes the arrays directly or calls `schedule` has to call `save` itself. Nothing here
 * runs a job: `next_run_at` just holds the planned time.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { CRON_JOBS_FILE } from '#shared/agent/agent-files';
import type { CronRun } from '#shared/cron/cron';
import { nextCronFireAt } from '#shared/cron/cron-expression';
import { replaceFile } from './rename.ts';

const RUNS_FILE = 'cron_runs.json';
const RUNS_KEPT = 20_000;
const MINUTE_MS = 60_000;

/** Timestamps are in epoch seconds. */
export interface Job extends Record<string, unknown> {
  id: string | number;
  name?: string;
  description?: string;
  cron_expr?: string;
  timezone?: string;
  enabled?: boolean;
  expired?: boolean;
  delete_after_run?: boolean;
  /** Undefined if no run is scheduled. */
  next_run_at?: number;
}

export interface Run extends Omit<CronRun, 'taskId'> {
  taskId: string | number;
}

/** Persists scheduled jobs and their run history. */
export class JobTable {
  readonly #workspace: string;
  readonly #newId: () => string | number;
  /**
   * `delete` replaces this array, so read it from the table each time instead of holding on to it.
   */
  jobs: Job[];
  runs: Run[];

  constructor(workspace: string, newId: () => string | number = randomUUID) {
    this.#workspace = workspace;
    this.#newId = newId;
    this.jobs = (this.#read(CRON_JOBS_FILE) as { jobs?: Job[] }).jobs ?? [];
    this.runs = (this.#read(RUNS_FILE) as { runs?: Run[] }).runs ?? [];
    this.#recover();
  }

  create(params: Record<string, unknown>): Job {
    const now = Date.now() / 1000;
    // `id` follows the spread so that `params` can't override it.
    const job: Job = { ...params, id: this.#newId(), created_at: now, updated_at: now };
    // A one-off job may be scheduled for the current minute.
    this.schedule(job, Date.now() - (job.delete_after_run ? MINUTE_MS : 0));
    this.jobs.push(job);
    this.save();
    return job;
  }

  update(job: Job, patch: Record<string, unknown>): void {
    Object.assign(job, patch, { id: job.id, updated_at: Date.now() / 1000 });
    // A recurring job skips the runs that it missed while it was off, as after a restart.
    const isResumed = patch.enabled === true && !job.delete_after_run;
    // Other patches, such as a new name, keep the planned time. So does switching on a one-off
    // job, unless the patch has a `cron_expr`.
    if ('cron_expr' in patch || isResumed) this.schedule(job, Date.now() - (job.delete_after_run ? MINUTE_MS : 0));
    this.save();
  }

  /** Keeps the job's runs. */
  delete(id: string | number): void {
    this.jobs = this.jobs.filter((job) => job.id !== id);
    this.save();
  }

  schedule(job: Job, after = Date.now()): void {
    const next = nextCronFireAt(job.cron_expr ?? '', job.timezone, after);
    // Without a next time, the empty value replaces the earlier plan.
    job.next_run_at = next && next / 1000;
  }

  save(): void {
    this.#write(CRON_JOBS_FILE, { version: 1, jobs: this.jobs });
    // Only the file is trimmed: with 20,005 runs, the first 5 stay in memory but aren't written.
    this.#write(RUNS_FILE, { version: 1, runs: this.runs.slice(-RUNS_KEPT) });
  }

  /** After a restart, marks interrupted runs as failed and skips missed recurring runs. */
  #recover(): void {
    for (const run of this.runs.filter(({ status }) => status === 'running')) {
      // `finishedAt` is in milliseconds, unlike the times of a job.
      Object.assign(run, { status: 'failed', finishedAt: Date.now(), summary: '执行被中断' });
    }
    for (const job of this.jobs) {
      if (!job.delete_after_run) this.schedule(job);
      else if (!job.next_run_at) job.expired = true;
    }
    // An empty table writes nothing, so opening a new workspace creates no files.
    if (this.jobs.length + this.runs.length > 0) this.save();
  }

  #read(name: string): object {
    const path = join(this.#workspace, name);
    return existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as object) : {};
  }

  #write(name: string, content: object): void {
    replaceFile(join(this.#workspace, name), JSON.stringify(content, null, 2));
  }
}
