import { editRecords, formatError } from '#core/base';
import {
  type CronJobMeta,
  type CronJobPatch,
  type CronJobRpc,
  type GatewayCronJobRow,
  NEW_JOB_META,
  amendJobMeta,
  cronJobListFingerprint,
  gatewayRowCorrections,
  isUserCronJob,
  mapGatewayCronJob,
  reconcileCronMetaFromGateway,
  secondsToMs,
  toCronJobCreateParams,
  toCronJobPatch,
} from '#core/cron';
import type { CronScope, CronSource, CronTask, CronTaskInput, CronTaskPatch, TaskSchedule } from '#shared/cron/cron';
import { MINUTE_MS } from '#shared/cron/cron-expression';
import { isOver, oncePastError } from '#shared/cron/write-cron';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { textOf } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';
import type { BlockedRunsDeps, UnfinishedRun } from './blocked-runs.ts';
import { type JobFolder, JobFolders, type JobFoldersDeps } from './job-folders.ts';
import { type OpenRuns, RUN_LEAD_MS } from './open-runs.ts';
import { APPROVED_PROFILE, type TaskApprovals } from './task-approvals.ts';

export interface ScheduledTasksDeps extends JobFoldersDeps {
  rpc(): Promise<CronJobRpc>;
  sessions: { isDeleted(conversationId: string): boolean };
  onChange(): void;
  /** While it is on, jobs stay parked. */
  desktopCronScheduler?: boolean;
  fireCronJob: BlockedRunsDeps['fireCronJob'];
  openRuns: Pick<OpenRuns, 'start' | 'withdraw'>;
  approvals: Pick<TaskApprovals, 'save' | 'forget' | 'profileOf' | 'require' | 'review' | 'conversationOf'>;
}

/** How long the gateway may take to receive a new job. */
const DELIVERY_MS = 2000;

/** A one-time task whose minute passed while the gateway started runs at once. The gateway would run it next year. */
function withTimeAhead(input: CronTaskInput): CronTaskInput {
  const { schedule } = input;
  if (schedule.kind !== 'once') return input;
  return { ...input, schedule: { kind: 'once', runAt: Math.max(schedule.runAt, Date.now() + DELIVERY_MS) } };
}

/** Whether the job's only run was missed, because it was switched off or the gateway wasn't running. */
function isMissed(job: GatewayCronJobRow): boolean {
  return job.delete_after_run === true && (job.expired === true || isOver(mapGatewayCronJob(job).schedule));
}

/**
 * Marks a paused job whose time has passed. The gateway stores no year, so any other change of the job would seem to
 * move it to the next one.
 */
function expiryOf(job: GatewayCronJobRow): CronJobPatch {
  return job.enabled === false && !job.expired && isMissed(job) ? { expired: true } : {};
}

/** The gateway stores only the minute, so it may run a task at its beginning. */
function isDueSoon(schedule: TaskSchedule | undefined): boolean {
  return schedule?.kind === 'once' && schedule.runAt - (schedule.runAt % MINUTE_MS) < Date.now() + RUN_LEAD_MS;
}

/** The user's scheduled tasks: gateway jobs combined with their desktop-side meta. */
export class ScheduledTasks {
  readonly #deps: ScheduledTasksDeps;
  readonly #folders: JobFolders;
  readonly #reconcileQueue = new SerialQueue();
  /** The reconciliation that has yet to begin, and will see all that has changed until then. */
  #nextReconciliation: Promise<void> | undefined;
  /** The jobs that were run after their time, each of them once. */
  readonly #caughtUp = new Set<string>();
  #fingerprint: string | undefined;

  constructor(deps: ScheduledTasksDeps) {
    this.#deps = deps;
    this.#folders = new JobFolders(deps);
  }

  /** Newest first. */
  async list(): Promise<CronTask[]> {
    const rows = await this.#readRows(await this.#deps.rpc());
    const metas = this.#deps.meta.state;
    const approved = await this.#deps.approvals.review(rows).catch(() => undefined);
    const isWithheld = ({ id, enabled }: GatewayCronJobRow) => enabled === false && approved?.has(id) === false;
    return rows
      .map((row) => ({
        ...mapGatewayCronJob(row, metas.get(row.id)),
        ...(isWithheld(row) && { isWithheld: true as const }),
      }))
      .sort((a, b) => b.createdAt - a.createdAt || (a.id < b.id ? -1 : 1));
  }

  async create(input: CronTaskInput): Promise<CronTask> {
    // Refuses an unusable schedule before anything is created.
    toCronJobCreateParams(input);
    const rpc = await this.#deps.rpc();
    // Create the folder first, because the job may be due immediately.
    const folder = await this.#folders.create(Date.now());
    const mayRun = isDueSoon(input.schedule);
    // A reconciliation in between would give the job another folder.
    const request = () =>
      this.#reconcileQueue.run(async () => {
        const params = toCronJobCreateParams(withTimeAhead(input));
        const create = () => this.#createJob(rpc, params, mayRun ? folder : undefined);
        const job = await this.#deps.approvals.save({}, params, create);
        // Without a folder, the task is still usable.
        return folder && !mayRun ? this.#change(rpc, job, { ...folder }).catch(() => job) : job;
      });
    let row: GatewayCronJobRow;
    try {
      row = await (mayRun ? this.#deps.openRuns.start(request) : request());
    } catch (error) {
      if (folder) await this.#folders.release(folder.workspace_id);
      throw error;
    }
    const { scope = 'my-pc', source = 'manual' } = input;
    return this.#record(row, { scope, source, ...(folder && { workspaceId: folder.workspace_id }) });
  }

  /** Pass the folder if the job may be due at once. Its run must not begin without it. */
  async #createJob(rpc: CronJobRpc, params: CronJobPatch, folder?: JobFolder): Promise<GatewayCronJobRow> {
    const [known, startedAt] = [this.#deps.meta.state, Date.now()];
    try {
      if (!folder) return { ...params, ...(await rpc.create(params)) };
      // The gateway takes the folder only in an update, so the job is off until then.
      const job = await rpc.create({ ...params, enabled: false });
      return await this.#change(rpc, { ...params, ...job }, { ...folder, enabled: params.enabled });
    } catch (error) {
      // A gateway may keep a job that it couldn't store. With it, another attempt would make a second task.
      const isNew = ({ id, created_at }: GatewayCronJobRow) =>
        !known.has(id) && (secondsToMs(created_at) ?? 0) > startedAt - 1000;
      const isAlike = ({ name, description }: GatewayCronJobRow) =>
        name === params.name && description === params.description;
      const left = (await rpc.list().catch(() => [])).find((job) => isNew(job) && isAlike(job));
      if (left) await rpc.delete(left.id).catch(() => undefined);
      throw error;
    }
  }

  /** Changes nothing once the signal has aborted. So do `remove` and `runNow`. */
  async update(id: string, patch: CronTaskPatch, signal?: AbortSignal): Promise<CronTask> {
    const rpc = await this.#deps.rpc();
    const { scope, source, enabled, schedule } = patch;
    const job = await this.#requireJob(rpc, id);
    // The gateway keeps an expired one off, and would run one that was paused at its time at once, or next year.
    if (enabled && !schedule && isMissed(job)) throw oncePastError();
    const changes = { ...expiryOf(job), ...toCronJobPatch(patch) };
    const update = async () => {
      signal?.throwIfAborted();
      return this.#change(rpc, job, changes);
    };
    // Any other change doesn't tell whether the user has seen what the agent has written.
    const isApproval = enabled || patch.prompt !== undefined;
    const profile = isApproval ? APPROVED_PROFILE : await this.#deps.approvals.profileOf(job);
    const save = () => this.#deps.approvals.save(job, changes, update, profile);
    // Running reconciliations know only what the user has approved before.
    const request = () => (profile ? this.#reconcileQueue.run(save) : update());
    const mayRun = profile && isDueSoon(schedule);
    const row = await (mayRun ? this.#deps.openRuns.start(request, job, profile) : request());
    return this.#record(row, { ...(scope && { scope }), ...(source && { source }) });
  }

  /** Keeps the task's meta, conversation and past runs, and the folder if they need it. */
  async remove(id: string, signal?: AbortSignal): Promise<void> {
    const rpc = await this.#deps.rpc();
    const row = await rpc.get(id);
    if (row && !isUserCronJob(row)) throw new FrameworkError('系统任务不可删除', 'TASK_PROTECTED');
    if (row) this.#remember([row]);
    signal?.throwIfAborted();
    await rpc.delete(id);
    this.#deps.approvals.forget(id);
    this.#deps.onChange();
    await this.reconcile();
    await this.releaseFolder(id);
  }

  /** Call it when a job or its conversation has been deleted. The folder goes with the last of them. Never rejects. */
  async releaseFolder(id: string): Promise<void> {
    const workspaceId = this.#deps.meta.state.get(id)?.workspaceId;
    if (!workspaceId) return;
    try {
      const job = await (await this.#deps.rpc()).get(id);
      if (!job) await this.#folders.release(workspaceId, id);
    } catch (error) {
      this.#deps.log.warn(`[cron] 定时任务的空文件夹未能删除: ${formatError(error)}`);
    }
  }

  async annotate(id: string, meta: { scope: CronScope; source: CronSource }): Promise<CronTask> {
    const row = await this.#requireJob(await this.#deps.rpc(), id);
    return this.#record(row, { scope: meta.scope, source: meta.source });
  }

  async runNow(id: string, signal?: AbortSignal): Promise<void> {
    const rpc = await this.#deps.rpc();
    if (rpc.runNow) {
      const job = await this.#requireJob(rpc, id);
      const profile = await this.#deps.approvals.require(job);
      // In place of a missing folder, the run would create an empty one.
      await this.#bindWorkspace(job);
      const request = async () => {
        signal?.throwIfAborted();
        await rpc.runNow?.(id);
        return job;
      };
      await this.#deps.openRuns.start(request, job, profile);
    } else {
      await this.runHere(await this.#requireJob(rpc, id));
    }
    this.#deps.onChange();
  }

  /**
   * Runs a one-time task whose time has passed without a run. A gateway that looks only for jobs of the minute that
   * begins runs neither a task that was created for the current one, nor what it has missed. Never rejects.
   */
  async catchUp(id: string): Promise<void> {
    try {
      const rpc = await this.#deps.rpc();
      const [job, runs = []] = await Promise.all([rpc.get(id), rpc.listRuns?.({ taskId: id })]);
      if (!job || !isMissed(job)) return;
      const { enabled, schedule } = mapGatewayCronJob(job);
      const hasRun = runs.some(({ startedAt }) => schedule.kind === 'once' && startedAt >= schedule.runAt);
      if (!enabled || hasRun || this.#caughtUp.has(id)) return;
      this.#caughtUp.add(id);
      await this.runNow(id);
    } catch (error) {
      this.#deps.log.warn(`[cron] 错过的任务未能补做 id=${id}: ${formatError(error)}`);
    }
  }

  /** Runs the job without the gateway, or goes on with a run of it. */
  async runHere(job: GatewayCronJobRow, unfinished?: UnfinishedRun): Promise<void> {
    await this.#deps.fireCronJob(await this.#bindWorkspace(job), unfinished);
  }

  /** Returns the job with a usable folder, if it can have one. */
  async #bindWorkspace(row: GatewayCronJobRow): Promise<GatewayCronJobRow> {
    const folder = await this.#folders.change(row);
    if (folder) await this.patchJobs(new Set([row.id]), { ...folder });
    return { ...row, ...folder };
  }

  /** Reconciles the gateway's jobs with the local meta after either has changed. Never rejects. */
  reconcile(): Promise<void> {
    this.#nextReconciliation ??= this.#reconcileQueue.run(async () => {
      this.#nextReconciliation = undefined;
      try {
        const rpc = await this.#deps.rpc();
        // Without it, the jobs would be corrected to those of new tasks.
        await this.#deps.meta.read();
        const rows = await this.#readRows(rpc);
        const approved = await this.#deps.approvals.review(rows);
        for (const row of rows) await this.#correct(rpc, row, approved.has(row.id));
      } catch (error) {
        this.#deps.log.warn(`[cron] 定时任务未能同步: ${formatError(error)}`);
      }
    });
    return this.#nextReconciliation;
  }

  /** Waits for running reconciliations, which could undo the patch. Never rejects: a job may be gone already. */
  patchJobs(jobIds: ReadonlySet<string>, patch: CronJobPatch): Promise<void> {
    return this.#reconcileQueue.run(async () => {
      const change = async (id: string) => {
        const rpc = await this.#deps.rpc();
        const job = await rpc.get(id);
        if (job) await this.#change(rpc, job, { ...expiryOf(job), ...patch });
      };
      await Promise.allSettled([...jobIds].map(change));
    });
  }

  /** Resolves once all queued reconciliations have finished. */
  whenIdle(): Promise<void> {
    return this.#reconcileQueue.run(async () => undefined);
  }

  /** Returns the changed job, also if the gateway's response leaves out fields. */
  async #change(rpc: CronJobRpc, job: GatewayCronJobRow, changes: CronJobPatch): Promise<GatewayCronJobRow> {
    const row = { ...job, ...changes, ...(await rpc.update(job.id, changes)) };
    if ('project_dir' in changes) {
      const stored = await rpc.get(job.id).catch(() => undefined);
      const folder = { sentDir: textOf(changes.project_dir), storedDir: textOf(stored?.project_dir) };
      amendJobMeta(this.#deps.meta, job.id, folder);
    }
    return row;
  }

  async #readRows(rpc: CronJobRpc): Promise<GatewayCronJobRow[]> {
    const rows = (await rpc.list()).filter(isUserCronJob);
    await this.#deps.meta.open();
    this.#remember(rows);
    const fingerprint = cronJobListFingerprint(rows);
    const hasChanged = this.#fingerprint !== undefined && this.#fingerprint !== fingerprint;
    this.#fingerprint = fingerprint;
    if (hasChanged) this.#deps.onChange();
    return rows;
  }

  async #correct(rpc: CronJobRpc, row: GatewayCronJobRow, isApproved: boolean): Promise<void> {
    const meta = this.#deps.meta.state.get(row.id) ?? NEW_JOB_META;
    const corrections = this.#deps.desktopCronScheduler ? {} : gatewayRowCorrections(row, meta);
    const patch: CronJobPatch = { ...expiryOf(row), ...corrections, ...(await this.#folders.change(row)) };
    // It waits until the user has switched it on.
    if (!isApproved && row.enabled !== false) {
      patch.enabled = false;
      await this.#deps.openRuns.withdraw(row);
    }
    // The gateway may have been down when the conversation was deleted. A run would bring it back.
    for (const field of ['delivery_session_id', 'last_session_id'] as const) {
      const sessionId = patch[field] ?? row[field];
      if (typeof sessionId !== 'string' || !this.#deps.sessions.isDeleted(sessionId)) continue;
      if (row[field]) patch[field] = '';
      else delete patch[field];
    }
    if (Object.keys(patch).length === 0) return;
    try {
      await this.#change(rpc, row, patch);
      if (patch.enabled === false) this.#deps.onNotice({ kind: 'withheld', taskName: row.name ?? '' });
    } catch (error) {
      this.#deps.log.warn(`[cron] 还原/规范化任务失败 id=${row.id}: ${errorMessage(error)}`);
    }
  }

  async #requireJob(rpc: CronJobRpc, id: string): Promise<GatewayCronJobRow> {
    const row = await rpc.get(id);
    if (!row || !isUserCronJob(row)) throw new FrameworkError(`任务不存在: ${id}`, 'TASK_NOT_FOUND');
    return row;
  }

  async #record(row: GatewayCronJobRow, changes: Partial<CronJobMeta>): Promise<CronTask> {
    await this.#deps.meta.open();
    amendJobMeta(this.#deps.meta, row.id, changes);
    this.#remember([row]);
    // The task exists already. What can't be stored now is stored later.
    await this.#deps.meta.flush().catch(() => undefined);
    this.#deps.onChange();
    return mapGatewayCronJob(row, this.#deps.meta.state.get(row.id));
  }

  #remember(rows: GatewayCronJobRow[]): void {
    this.#deps.meta.note(
      editRecords((metas) => {
        for (const row of rows) metas.set(row.id, reconcileCronMetaFromGateway(row, metas.get(row.id)));
      }),
    );
  }
}
