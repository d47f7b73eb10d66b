import { randomUUID } from 'node:crypto';
import { formatError } from '#core/base';
import {
  type CronJobFileStore,
  type CronJobMeta,
  type CronRunFileStore,
  type GatewayCronJobRow,
  NEW_JOB_META,
  amendJobMeta,
  claimDesktopCronJob,
  resolveCronTaskPrompt,
  resolveDesktopCronExpr,
} from '#core/cron';
import type { TurnRegister } from '#core/turns';
import { type FrameworkEvent, type TerminalEvent, isTerminalEvent } from '#shared/chat/events';
import type { PermissionProfile } from '#shared/chat/permission';
import type { CronRun } from '#shared/cron/cron';
import { errorMessage } from '#shared/lib/errors';
import { isInternalDovrinSessionId } from '../sessions/sessions-rows.ts';
import type { LocalSessions } from '../sessions/sessions.ts';
import type { ChatTurns } from '../turns/turns.ts';
import type { UnfinishedRun } from './blocked-runs.ts';
import { STOPPED_RUN_TEXT, type ScheduledRunsDeps } from './runs.ts';
import type { TaskApprovals } from './task-approvals.ts';

const STALE_CRON_RUNNING_MS = 30 * 60_000;

/** Bills the runs that the desktop fires. The gateway's own runs are not billed here. */
export interface CronBilling {
  startInteraction(
    conversationId: string,
    query: string,
    turn: { interactionId: string; kind: 'cron' },
  ): Promise<unknown>;
  endInteraction(conversationId: string, status: 'FINISH' | 'FAILED', interactionId: string): Promise<void>;
}

type SharedDeps = 'rpc' | 'meta' | 'bindings' | 'transcripts' | 'enrichment' | 'sink' | 'signal' | 'log' | 'onChange';

export interface DesktopRunsDeps extends Pick<ScheduledRunsDeps, SharedDeps> {
  turns: Pick<TurnRegister, 'begin'>;
  approvals: Pick<TaskApprovals, 'require'>;
  jobs: CronJobFileStore;
  runs: CronRunFileStore;
  sessions: Pick<LocalSessions, 'isDeleted' | 'isPhoneTopic' | 'rows' | 'create'>;
  sendTurn: ChatTurns['send'];
  billing?: CronBilling;
  /** Whether a one-time job is deleted after its run. A gateway does that itself. */
  deletesJobs: boolean;
}

interface TrackedRun {
  run: CronRun & { sessionId: string };
  userPrompt: string;
  text: string;
}

/** Runs jobs without the gateway, and records these runs. */
export class DesktopRuns {
  readonly #deps: DesktopRunsDeps;
  /** By the id of the run's turn. */
  readonly #tracked = new Map<string, TrackedRun>();
  /** By job id, so that two runs of a job never create two conversations. */
  readonly #resolving = new Map<string, Promise<string>>();

  constructor(deps: DesktopRunsDeps) {
    this.#deps = deps;
  }

  /** Returns all runs, after closing those that nothing will end. */
  async list(): Promise<CronRun[]> {
    const runs = await this.#deps.runs.all();
    const isSuperseded = ({ taskId, startedAt }: CronRun) =>
      runs.some((other) => other.taskId === taskId && other.status !== 'running' && other.startedAt > startedAt);
    const isLost = (run: CronRun) => !this.#isTracked(run) && Date.now() - run.startedAt > STALE_CRON_RUNNING_MS;
    await this.#closeRunning((run) => isSuperseded(run) || isLost(run), '执行未正常结束');
    return (await this.#deps.runs.all()).map((run) => (this.#isTracked(run) ? { ...run, active: true } : run));
  }

  /** The job must have a usable folder. Resolves once the agent has accepted the run. */
  async fireCronJob(job: GatewayCronJobRow, unfinished?: UnfinishedRun): Promise<void> {
    const { runs, approvals, onChange } = this.#deps;
    const profile = await approvals.require(job);
    const meta = (await this.#deps.meta.open()).get(job.id) ?? NEW_JOB_META;
    const taskName = job.name?.trim() || meta.taskName || '定时任务';
    const run: CronRun = {
      id: randomUUID(),
      taskId: job.id,
      taskName,
      scope: meta.scope,
      startedAt: Date.now(),
      status: 'running',
    };
    await this.#closeRunning(({ taskId }) => taskId === job.id, '被后续执行打断');
    runs.append(run);
    try {
      await this.#start(job, run, meta, profile, unfinished);
    } catch (error) {
      const summary = errorMessage(error);
      const tracked = this.#tracked.get(turnIdOf(run));
      this.#tracked.delete(turnIdOf(run));
      if (tracked) this.#recordEnd(tracked, 'error', summary);
      else runs.patch(run.id, { status: 'failed', finishedAt: Date.now(), summary });
      throw error;
    } finally {
      onChange();
    }
  }

  jobOf(turnId: string): string | undefined {
    return this.#tracked.get(turnId)?.run.taskId;
  }

  close(): Promise<void> {
    return this.#deps.runs.close();
  }

  /** Follows the events of the framework's turns. */
  observe(event: FrameworkEvent): void {
    const tracked = 'runId' in event && event.runId ? this.#tracked.get(event.runId) : undefined;
    if (!tracked) return;
    if (event.type === 'delta') tracked.text = (event.replace ? '' : tracked.text) + event.text;
    if (!isTerminalEvent(event)) return;
    this.#tracked.delete(turnIdOf(tracked.run));
    this.#finishCronRun(tracked, event).catch((error) => {
      this.#deps.log.warn(`[cron] 定时任务的执行未能记录 ${tracked.run.id}: ${formatError(error)}`);
    });
  }

  async #start(
    job: GatewayCronJobRow,
    run: CronRun,
    meta: CronJobMeta,
    permissionProfile: PermissionProfile,
    unfinished?: UnfinishedRun,
  ): Promise<void> {
    const { runs, enrichment, bindings, billing, turns, sink, signal } = this.#deps;
    const { id: runId, taskId, startedAt } = run;
    const { workspace_id: workspaceId, project_dir: projectDir } = job;
    const userPrompt = unfinished?.prompt ?? (resolveCronTaskPrompt(job, meta) || `执行定时任务：${run.taskName}`);
    const sessionId = unfinished?.conversationId ?? (await this.#resolveCronSessionId(job, run));
    runs.patch(runId, { sessionId });
    enrichment.patch(runId, { sessionId });
    if (workspaceId && !unfinished) bindings.note((workspaces) => new Map(workspaces).set(sessionId, workspaceId));
    sink.onEvent({ type: 'conversation-changed', conversationId: sessionId, markUnread: false, cron: true });

    const interactionId = turnIdOf(run);
    this.#tracked.set(interactionId, { run: { ...run, sessionId }, userPrompt, text: '' });
    const start = { id: interactionId, conversationId: sessionId, text: userPrompt, startedAt };
    const turn = turns.begin({ ...start, starter: 'schedule' });
    try {
      await billing?.startInteraction(sessionId, userPrompt, { interactionId, kind: 'cron' });
      turn.own((ending) => billing?.endInteraction(sessionId, ending === 'done' ? 'FINISH' : 'FAILED', interactionId));
      await this.#deps.sendTurn(
        sessionId,
        userPrompt,
        { permissionProfile, interactionId, workspaceId, projectDir },
        { requestId: interactionId, signal },
        { mode: job.mode || 'agent', cron_id: taskId, cron: { job_id: taskId, job_name: job.name, run_id: runId } },
      );
    } catch (error) {
      turn.end('error');
      throw error;
    }
    sink.onEvent({ type: 'lifecycle', phase: 'started', conversationId: sessionId, runId: interactionId, startedAt });
    // Its conversation belongs to the task already, or else to the phone.
    if (unfinished) return;
    const links = { last_session_id: sessionId, delivery_session_id: sessionId };
    await this.#deps
      .rpc()
      .then((rpc) => rpc.update(taskId, links))
      .catch(() => undefined);
  }

  async #finishCronRun(tracked: TrackedRun, end: TerminalEvent): Promise<void> {
    const { deletesJobs, onChange } = this.#deps;
    const { taskId } = tracked.run;
    this.#recordEnd(tracked, end.type, summaryOf(end, tracked.text));
    onChange();
    if (!deletesJobs) return;
    const rpc = await this.#deps.rpc();
    if (!(await rpc.get(taskId))?.delete_after_run) return;
    await rpc.delete(taskId);
    onChange();
  }

  /** Records the end for the conversation too, because the agent knows nothing of a run that it hasn't accepted. */
  #recordEnd({ run, userPrompt }: TrackedRun, ending: TerminalEvent['type'], summary: string): void {
    const isDone = ending === 'done';
    const isStopped = ending === 'aborted' || undefined;
    const { runs, transcripts, sessions, sink } = this.#deps;
    const { id: runId, taskId, sessionId, startedAt } = run;
    const finishedAt = Date.now();
    runs.patch(runId, { status: isDone ? 'success' : 'failed', isStopped, finishedAt, summary });
    if (sessions.isDeleted(sessionId)) return;
    const answer = { assistantText: summary, finishedAt, ...(!isDone && { failed: true as const }) };
    transcripts.upsert(sessionId, { runId, taskId, userPrompt, startedAt, ...answer });
    sink.onEvent({ type: 'conversation-changed', conversationId: sessionId, cron: true });
  }

  #resolveCronSessionId(job: GatewayCronJobRow, run: CronRun): Promise<string> {
    const resolving =
      this.#resolving.get(job.id) ?? this.#linkSession(job, run).finally(() => this.#resolving.delete(job.id));
    this.#resolving.set(job.id, resolving);
    return resolving;
  }

  async #linkSession(job: GatewayCronJobRow, { taskName: title }: CronRun): Promise<string> {
    const { meta, sessions } = this.#deps;
    const isUsable = async (id: string) =>
      !isInternalDovrinSessionId(id) && !sessions.isDeleted(id) && !(await sessions.isPhoneTopic(id, job.id));
    const linked = (await meta.open()).get(job.id)?.sidebarSessionId;
    if (linked && (await isUsable(linked))) return linked;
    const last = job.last_session_id;
    const devuMode = job.devu_mode === 'code' || job.devu_mode === 'design' ? job.devu_mode : 'devu';
    const sidebarSessionId =
      last && (await isUsable(last)) && (await this.#stillExists(last))
        ? last
        : (await sessions.create({ title, devuMode }, job.id)).id;
    amendJobMeta(meta, job.id, { sidebarSessionId });
    return sidebarSessionId;
  }

  /** If the sessions can't be listed, the session counts as existing. */
  async #stillExists(id: string): Promise<boolean> {
    const rows = await this.#deps.sessions.rows().catch(() => undefined);
    return rows?.some((row) => row.session_id === id) ?? true;
  }

  /** Returns the jobs with their real expressions, after taking them over from the gateway. */
  async listSchedulable(): Promise<GatewayCronJobRow[]> {
    const { jobs, meta: metas } = this.#deps;
    const schedulable: GatewayCronJobRow[] = [];
    for (const stored of await jobs.list()) {
      const { row, meta, changed } = claimDesktopCronJob(stored, (await metas.read()).get(stored.id));
      if (changed) {
        // The meta comes first: once the row is parked, only the meta has the real expression.
        await metas.change((all) => new Map(all).set(row.id, meta));
        await jobs.upsert(row);
      }
      schedulable.push({ ...row, cron_expr: resolveDesktopCronExpr(row, meta) });
    }
    return schedulable;
  }

  async #closeRunning(shouldClose: (run: CronRun) => boolean, summary: string): Promise<void> {
    const { runs, onChange } = this.#deps;
    const left = (await runs.all()).filter((run) => run.status === 'running' && shouldClose(run));
    for (const run of left) {
      this.#tracked.delete(turnIdOf(run));
      runs.patch(run.id, { status: 'failed', finishedAt: Date.now(), summary: run.summary || summary });
    }
    if (left.length > 0) onChange();
  }

  #isTracked(run: CronRun): boolean {
    return this.#tracked.has(turnIdOf(run));
  }
}

function turnIdOf(run: CronRun): string {
  return `cron-${run.id}`;
}

function summaryOf(end: TerminalEvent, streamed: string): string {
  if (end.type !== 'done') return end.type === 'error' ? end.error : STOPPED_RUN_TEXT;
  const final = end.message?.blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join('\n');
  return final?.trim() || streamed.trim();
}
