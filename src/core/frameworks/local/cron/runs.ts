import { randomUUID } from 'node:crypto';
import { formatError } from '#core/base';
import {
  type CronJobMeta,
  type CronJobMetaStore,
  type CronRunEnrichmentStore,
  type CronSessionBindingStore,
  type CronSessionTranscriptStore,
  NEW_JOB_META,
  amendJobMeta,
  mapRunStatus,
} from '#core/cron';
import type { FileBlock } from '#shared/chat/chat';
import type { CronRun } from '#shared/cron/cron';
import type { RunSelection } from '#shared/cron/select-runs';
import { SerialQueue } from '#shared/lib/async';
import { BoundedMap } from '#shared/lib/bounded-map';
import type { FrameworkEventSink } from '../../contract.ts';
import { CUT_OFF_TEXT } from '../../errors.ts';
import { type GatewayCronPush, parseGatewayCronPush } from '../gateway/cron-rpc.ts';
import type { GatewayEvent } from '../gateway/web-client.ts';
import type { LocalReports, ScheduledRun } from '../reports/local-reports.ts';
import { type AgentSessionRow, mapSessionRow } from '../sessions/sessions-rows.ts';
import type { LocalSessions } from '../sessions/sessions.ts';
import type { CheckedFile, FileModerator } from '../turns/file-moderator.ts';
import { BlockedRuns, type BlockedRunsDeps, type Failure } from './blocked-runs.ts';
import { CLOCK_TOLERANCE_MS, type OpenRun, type OpenRuns, conversationOf } from './open-runs.ts';

const SHOWN_RUNS = 20;
/** Any run that has just begun or ended is among its task's newest. */
const NEWEST_RUNS = 100;
/** The longest time that a run's final push may take to arrive. */
const JUST_ENDED_MS = 5000;
/** What the list of runs says about one that the user has stopped. */
export const STOPPED_RUN_TEXT = '已中断';

export interface ScheduledRunsDeps extends Omit<BlockedRunsDeps, 'sessions'> {
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
  openRuns: OpenRuns;
  /** Returns the gateway's runs, newest first. */
  listRuns(wanted: RunSelection): Promise<CronRun[]>;
  meta: CronJobMetaStore;
  bindings: CronSessionBindingStore;
  transcripts: CronSessionTranscriptStore;
  enrichment: CronRunEnrichmentStore;
  sessions: Pick<
    LocalSessions,
    'rows' | 'isDeleted' | 'discard' | 'finishDeletions' | 'isPhoneTopic' | 'correctCronSessionTitle' | 'titleOf'
  >;
  files: Pick<FileModerator, 'check'>;
  reports: Pick<LocalReports, 'expectRun' | 'forgetRun' | 'reportGatewayCronToCloud'>;
  sink: Pick<FrameworkEventSink, 'onEvent'>;
  /** Ends a turn that waits for the user, because the agent drops its question when a run begins there. */
  dropQuestion(conversationId: string): void;
  endTurns(conversationId: string): Promise<void>;
  onChange(): void;
  /** Called when a job is linked to a different conversation. */
  onRelinked(): void;
}

/** A run that is shown in a conversation. */
interface ShownRun {
  runId: string;
  conversationId: string;
  startedAt: number;
}

/** Shows the gateway's runs of scheduled tasks, as its pushes and its list tell about them. */
export class ScheduledRuns {
  readonly #deps: ScheduledRunsDeps;
  readonly #blocked: BlockedRuns;
  readonly #stop = new AbortController();
  /** The files that each unfinished run has delivered, for its report. */
  readonly #files = new BoundedMap<Promise<CheckedFile[]>[]>();
  /** The last end that was pushed for each run, and its text before that was explained. */
  readonly #ended = new BoundedMap<{ push: GatewayCronPush; content: string }>();
  /** Processes pushes in arrival order. */
  readonly #pushQueue = new SerialQueue();

  constructor(deps: ScheduledRunsDeps) {
    this.#deps = deps;
    this.#blocked = new BlockedRuns({ ...deps, signal: AbortSignal.any([deps.signal, this.#stop.signal]) });
  }

  /** Call it before other turns are ended, or that would start the runs that wait for them. */
  stop(): Promise<void> {
    this.#stop.abort();
    return this.#failOpenRuns(() => true);
  }

  /** Call it before the user's task is deleted. */
  noteDeletion(jobId: string): void {
    this.#blocked.noteDeletion(jobId);
  }

  /** Newest first. Omit `taskId` to list the runs of all tasks. */
  async list(taskId = '', limit = SHOWN_RUNS, desktopRuns: readonly CronRun[] = []): Promise<CronRun[]> {
    const id = taskId.trim();
    const ownRuns = desktopRuns.filter((run) => !id || run.taskId === id);
    const runs = [...(await this.#deps.listRuns({ taskId: id, limit })), ...ownRuns]
      .sort((a, b) => b.startedAt - a.startedAt)
      .slice(0, limit);
    const enriched = await this.#deps.enrichment.enrich(runs);
    const metas = await this.#deps.meta.open();
    const recorded = await this.#deps.transcripts.runSessionIdMap();
    const describe = async (run: CronRun): Promise<CronRun> => {
      const sessionId = run.sessionId ?? recorded.get(run.id);
      const transcripts = sessionId ? await this.#deps.transcripts.list(sessionId) : [];
      // The gateway doesn't know which task stopped the run.
      const failure = transcripts.find(({ runId, failed }) => failed && runId === run.id)?.assistantText;
      // The meta outlives its job, so the runs of a removed task keep its name.
      const meta = metas.get(run.taskId) ?? NEW_JOB_META;
      const taskName = run.taskName?.trim() || meta.taskName;
      return {
        scope: meta.scope,
        ...run,
        ...(taskName && { taskName }),
        ...(sessionId && { sessionId }),
        ...(failure && { status: 'failed' as const, summary: failure }),
        ...(this.#deps.openRuns.get(run.id) && { active: true }),
      };
    };
    return Promise.all(enriched.map(describe));
  }

  receive(event: GatewayEvent): void {
    const push = parseGatewayCronPush(event);
    if (push) this.#enqueue(push, event.event === 'chat.final' && !push.isPlaceholder);
  }

  /** Takes a run from the gateway's list in place of a push that is missing. */
  receiveListed(run: CronRun, isOver: boolean): void {
    this.#enqueue(pushOf(run, isOver), isOver);
  }

  /** Fails all open runs after the gateway disconnects. */
  handleDisconnect(): Promise<void> {
    // A run that is only due needs its permissions as soon as the gateway is back.
    return this.#failOpenRuns(({ turn }) => turn.state !== 'sending');
  }

  #failOpenRuns(isLost: (run: OpenRun) => boolean): Promise<void> {
    return this.#pushQueue.run(async () => {
      const lost = this.#deps.openRuns.all().filter(isLost);
      for (const run of lost) {
        const { id: runId, conversationId, startedAt } = run.turn;
        if (conversationId) {
          const failed = {
            id: runId,
            taskId: run.job.id,
            taskName: run.job.name,
            startedAt,
            status: 'failed' as const,
          };
          this.#deps.sink.onEvent({ type: 'error', conversationId, runId, error: CUT_OFF_TEXT });
          void this.#report(pushOf({ ...failed, summary: CUT_OFF_TEXT }, true), { conversationId, runId, startedAt });
        }
        this.#deps.openRuns.end(run, 'error');
      }
      if (lost.length > 0) this.#deps.onChange();
    });
  }

  #enqueue(push: GatewayCronPush, isEnd: boolean): void {
    const { log } = this.#deps;
    const failure = isEnd && hasFailed(push) ? this.#blocked.noteFailure() : undefined;
    if (failure) push.content ||= '执行未正常结束';
    const receivedAt = Date.now();
    this.#pushQueue
      .run(() => this.#handlePush(push, isEnd, receivedAt, failure))
      .catch((error) => log.warn(`[cron] 定时任务的执行未能处理 ${push.runId}: ${formatError(error)}`));
  }

  async #handlePush(push: GatewayCronPush, isEnd: boolean, receivedAt: number, failure?: Failure): Promise<void> {
    const { openRuns, sessions, sink, signal, onChange } = this.#deps;
    if (signal.aborted) return;
    const { runId, startedAt } = await this.#identify(push, isEnd, receivedAt);
    if (signal.aborted) return;
    // A run may be pushed again for each conversation that receives its result.
    const ended = this.#ended.get(runId);
    if (ended && (push.isPlaceholder || (isEnd && ended.content === push.content))) return;
    if (isEnd) this.#ended.set(runId, { push, content: push.content });

    const start = { id: runId, startedAt, conversationId: conversationOf(push) };
    // A gateway that wakes with the computer may run what it has missed unnoticed, without the job's permissions.
    const isUnnoticed = isEnd && !ended && hasFailed(push);
    const run = openRuns.find(push.jobId, runId) ?? (isUnnoticed ? await openRuns.see(push.jobId, start) : undefined);
    const stopReason = run?.turn.stopReason;
    if (isEnd && stopReason) Object.assign(push, { status: 'failed', content: stopReason });
    const known = start.conversationId ?? run?.turn.conversationId;
    const conversationId = known ?? (isEnd ? await this.#findConversation(push.jobId, startedAt) : undefined);
    const isNews = !ended && run?.turn.conversationId === undefined;
    if (run && isEnd) openRuns.end(run, hasFailed(push) ? 'error' : 'done', runId);
    if (!ended && !isEnd) await openRuns.see(push.jobId, { ...start, conversationId });

    const shown = conversationId && !sessions.isDeleted(conversationId) && { conversationId, runId, startedAt };
    if (shown && isNews) {
      if (!isEnd) this.#deps.dropQuestion(conversationId);
      // The window marks a conversation by the end of its run, and must know the run for that.
      sink.onEvent({ type: 'lifecycle', phase: 'started', ...shown });
    }
    if (shown) this.#deliverFiles(push.files, shown);
    if (shown && isEnd) await this.#showEnd(push, shown, run, failure);
    else if (shown && ended) void this.#report(ended.push, shown);
    else if (shown) await this.#showProgress(push, shown, isNews);
    // The agent saves the session when the run ends, which would bring the conversation back.
    else if (conversationId && isEnd) {
      sessions.discard([conversationId]);
      void sessions.finishDeletions();
    }
    onChange();
  }

  /**
   * A gateway runs at once what it has missed. A short run can end before the desktop is connected, and then only the
   * agent's sessions tell where it was.
   */
  async #findConversation(jobId: string, startedAt: number): Promise<string | undefined> {
    const rows = await this.#deps.sessions.rows().catch(() => []);
    const isOfRun = (row: AgentSessionRow) =>
      row.cron_id?.trim() === jobId && mapSessionRow(row).updatedAt >= startedAt - CLOCK_TOLERANCE_MS;
    return rows.find(isOfRun)?.session_id;
  }

  async #showProgress(push: GatewayCronPush, run: ShownRun, isNews: boolean): Promise<void> {
    const { sink } = this.#deps;
    const { conversationId, runId } = run;
    const prompt = await this.#record(push, run, false);
    const turn = this.#deps.openRuns.get(runId)?.turn;
    if (turn) turn.text = prompt;
    if (isNews) void this.#describe(push, run).then((begun) => this.#deps.reports.expectRun(begun));
    // It was to be stopped before anybody knew where it runs.
    if (isNews && turn?.stopReason) void this.#deps.endTurns(conversationId);
    sink.onEvent({ type: 'conversation-changed', conversationId, cron: true, markUnread: false });
  }

  async #showEnd(
    push: GatewayCronPush,
    run: ShownRun,
    open: OpenRun | undefined,
    failure: Failure | undefined,
  ): Promise<void> {
    const { sink, enrichment } = this.#deps;
    const { conversationId, runId } = run;
    const turn = { conversationId, runId };
    const isExplicable = open && failure && !open.turn.stopReason;
    const blockage = isExplicable ? await this.#blocked.explain(open, { ...turn, ...failure }) : undefined;
    if (blockage) push.content = blockage.isSkipped ? blockage.text : `${blockage.text}（${push.content}）`;
    if (open?.isStopped && hasFailed(push)) {
      // The agent's own history says so.
      Object.assign(push, { isStopped: true, content: '' });
      enrichment.patch(runId, { isStopped: true, summary: STOPPED_RUN_TEXT });
    }
    const isAborted = push.isStopped || blockage?.isSkipped;
    const ending = hasFailed(push) ? (isAborted ? 'aborted' : 'error') : 'done';
    // Only the list of runs tells about a skipped one. The conversation goes on with the run before.
    if (blockage?.isSkipped) {
      enrichment.patch(runId, { sessionId: conversationId, summary: push.content });
      this.#deps.reports.forgetRun(turn);
    } else {
      await this.#record(push, run, true);
      void this.#report(push, run);
    }
    sink.onEvent(ending === 'error' ? { type: ending, ...turn, error: push.content } : { type: ending, ...turn });
    sink.onEvent({ type: 'conversation-changed', conversationId, cron: true, markUnread: ending !== 'aborted' });
    const repeatAfter = blockage?.repeatAfter;
    if (open && repeatAfter) this.#blocked.repeat(open, conversationId, repeatAfter);
  }

  /** Emits the files after moderation, which may finish after the run has ended. */
  #deliverFiles(files: FileBlock[], { conversationId, runId }: ShownRun): void {
    if (files.length === 0) return;
    const turn = { conversationId, runId };
    const checked = this.#deps.files.check(files, turn);
    this.#files.set(runId, [...(this.#files.get(runId) ?? []), checked]);
    void checked.then((all) => {
      for (const { block } of all) this.#deps.sink.onEvent({ type: 'file', ...turn, block });
    });
  }

  async #report(push: GatewayCronPush, run: ShownRun): Promise<void> {
    const files = this.#files.get(run.runId) ?? [];
    this.#files.delete(run.runId);
    const result = { content: push.content, files, ok: !hasFailed(push), aborted: push.isStopped === true };
    await this.#deps.reports.reportGatewayCronToCloud({ ...(await this.#describe(push, run)), ...result });
  }

  async #describe({ jobId, jobName }: GatewayCronPush, run: ShownRun): Promise<ScheduledRun> {
    const meta = (await this.#deps.meta.open()).get(jobId);
    const { taskName: title = jobName, taskPrompt: prompt, workspaceId } = meta ?? {};
    return { ...run, title, prompt, workspaceId };
  }

  /** Stores what is known of the run, and returns its prompt. */
  async #record(
    push: GatewayCronPush,
    { conversationId, runId, startedAt }: ShownRun,
    isEnd: boolean,
  ): Promise<string> {
    const { sessions, enrichment, transcripts } = this.#deps;
    const { taskName: title = push.jobName, taskPrompt } = await this.#link(push.jobId, conversationId);
    const userPrompt = taskPrompt ?? (title ? `执行定时任务：${title}` : '执行定时任务');
    enrichment.patch(runId, { sessionId: conversationId, consumedPoints: push.consumedPoints });
    if (isEnd) {
      const question = { runId, taskId: push.jobId, userPrompt, startedAt };
      const answer = { assistantText: push.content, finishedAt: Date.now() };
      transcripts.upsert(conversationId, { ...question, ...answer, ...(hasFailed(push) && { failed: true }) });
    }
    if (title) await sessions.correctCronSessionTitle(conversationId, title).catch(() => undefined);
    return userPrompt;
  }

  /** Sends later runs to this conversation, and binds the conversation to the task's workspace. */
  async #link(jobId: string, sessionId: string): Promise<CronJobMeta> {
    const { meta, bindings, onRelinked } = this.#deps;
    const known = (await meta.open()).get(jobId) ?? NEW_JOB_META;
    if (await this.#deps.sessions.isPhoneTopic(sessionId, jobId)) return known;
    const { workspaceId } = known;
    if (workspaceId) bindings.note((workspaces) => new Map(workspaces).set(sessionId, workspaceId));
    if (known.sidebarSessionId !== sessionId) {
      amendJobMeta(meta, jobId, { sidebarSessionId: sessionId });
      onRelinked();
    }
    return known;
  }

  /** A push may lack the run's id, and a run's start may never have been pushed. Then the gateway's list knows both. */
  async #identify(
    push: GatewayCronPush,
    isEnd: boolean,
    receivedAt: number,
  ): Promise<{ runId: string; startedAt: number }> {
    const { jobId, runId, isPlaceholder, content } = push;
    const hasId = runId !== jobId;
    const seen = this.#deps.openRuns.all().filter(({ turn }) => turn.state !== 'sending');
    const open = seen.find(({ job, turn }) => (hasId ? turn.id === runId : job.id === jobId))?.turn;
    if (open && (hasId || !isEnd)) return { runId: open.id, startedAt: open.startedAt };
    if (hasId && isPlaceholder) return { runId, startedAt: receivedAt };
    const runs = await this.#deps.listRuns({ taskId: jobId, limit: NEWEST_RUNS }).catch(() => []);
    if (hasId) return { runId, startedAt: runs.find(({ id }) => id === runId)?.startedAt ?? receivedAt };
    // The job's previous run may still be at work, so the one that has just ended comes first. The push may have waited
    // for others since then.
    const justEnded = runs.filter(({ finishedAt = 0 }) => receivedAt - finishedAt < JUST_ENDED_MS);
    const listed =
      justEnded.find(({ id }) => !this.#ended.get(id)) ??
      justEnded.find(({ id }) => this.#ended.get(id)?.content === content) ??
      open ??
      runs.find(({ finishedAt }) => finishedAt === undefined) ??
      justEnded[0];
    return { runId: listed?.id ?? randomUUID(), startedAt: listed?.startedAt ?? receivedAt };
  }
}

function hasFailed({ status }: GatewayCronPush): boolean {
  return mapRunStatus(status) === 'failed';
}

/** Tells about a run as the gateway's push would have. */
function pushOf(run: CronRun, isEnd: boolean): GatewayCronPush {
  return {
    jobId: run.taskId,
    jobName: run.taskName,
    runId: run.id,
    sessionId: run.sessionId,
    content: isEnd ? (run.summary ?? '') : '',
    isPlaceholder: !isEnd,
    status: run.status,
    files: [],
  };
}
