import { randomUUID } from 'node:crypto';
import { type Log, formatError } from '#core/base';
import {
  type CronJobMeta,
  type CronJobMetaStore,
  type CronJobRpc,
  type CronRunEnrichmentStore,
  type CronSessionBindingStore,
  type CronSessionTranscriptStore,
  NEW_JOB_META,
  compactMeta,
  mapRunStatus,
} from '#core/cron';
import type { Turn, TurnRegister } from '#core/turns';
import type { FileBlock } from '#shared/chat/chat';
import type { CronRun } from '#shared/cron/cron';
import { SerialQueue } from '#shared/lib/async';
import type { FrameworkEventSink } from '../../contract.ts';
import { type GatewayCronPush, parseGatewayCronPush } from '../gateway/cron-rpc.ts';
import type { GatewayEvent } from '../gateway/web-client.ts';
import { Recent } from '../link/recent.ts';
import type { LocalReports } from '../reports/local-reports.ts';
import { isInternalDovrinSessionId } from '../sessions/sessions-rows.ts';
import type { LocalSessions } from '../sessions/sessions.ts';
import type { CheckedFile, FileModerator } from '../turns/file-moderator.ts';
import type { AgentPermissions } from '../turns/permissions.ts';

const SHOWN_RUNS = 20;
/** The longest time that a run's final push may take to arrive. */
const JUST_ENDED_MS = 5000;

export interface ScheduledRunsDeps {
  rpc(): Promise<CronJobRpc>;
  meta: CronJobMetaStore;
  bindings: CronSessionBindingStore;
  transcripts: CronSessionTranscriptStore;
  enrichment: CronRunEnrichmentStore;
  sessions: Pick<LocalSessions, 'isDeleted' | 'discard' | 'isPhoneTopic' | 'correctCronSessionTitle'>;
  turns: Pick<TurnRegister, 'begin'>;
  permissions: Pick<AgentPermissions, 'begin'>;
  files: Pick<FileModerator, 'check'>;
  reports: Pick<LocalReports, 'reportGatewayCronToCloud'>;
  sink: Pick<FrameworkEventSink, 'onEvent'>;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
  log: Log;
  onChange(): void;
  /** Called when a job is linked to a different conversation. */
  onRelinked(): void;
}

interface LiveRun {
  turn: Turn;
  conversationId: string;
  jobId: string;
}

/** Tracks the runs of scheduled tasks. The gateway starts them and pushes their start and end. */
export class ScheduledRuns {
  readonly #deps: ScheduledRunsDeps;
  readonly #live = new Map<string, LiveRun>();
  /** The files that each unfinished run has delivered, for its report. */
  readonly #files = new Recent<Promise<CheckedFile[]>[]>();
  /** The contents of the ends that were handled, by run id. */
  readonly #ended = new Recent<string>();
  /** Processes pushes in arrival order. */
  readonly #pushQueue = new SerialQueue();

  constructor(deps: ScheduledRunsDeps) {
    this.#deps = deps;
  }

  /** Newest first. Omit `taskId` to list the runs of all tasks. */
  async list(taskId = '', limit = SHOWN_RUNS, desktopRuns: readonly CronRun[] = []): Promise<CronRun[]> {
    const id = taskId.trim();
    const gatewayRuns = (await (await this.#deps.rpc()).listRuns?.()) ?? [];
    const runs = [...gatewayRuns, ...desktopRuns]
      .filter((run) => !id || run.taskId === id)
      .sort((a, b) => b.startedAt - a.startedAt)
      .slice(0, limit);
    const enriched = await this.#deps.enrichment.enrich(runs);
    const metas = await this.#deps.meta.open();
    const recorded = await this.#deps.transcripts.runSessionIdMap();
    return enriched.map((run) => {
      const sessionId = run.sessionId ?? recorded.get(run.id);
      // The meta outlives its job, so the runs of a removed task keep its name.
      const meta = metas.get(run.taskId) ?? NEW_JOB_META;
      const taskName = run.taskName?.trim() || meta.taskName;
      return {
        scope: meta.scope,
        ...run,
        ...(taskName && { taskName }),
        ...(sessionId && { sessionId }),
        ...(this.#live.has(run.id) && { active: true }),
      };
    });
  }

  receive(event: GatewayEvent): void {
    const push = parseGatewayCronPush(event);
    if (!push) return;
    const isEnd = event.event === 'chat.final' && !push.isPlaceholder;
    if (isEnd && hasFailed(push)) push.content ||= '执行未正常结束';
    void this.#pushQueue.run(() => this.#handlePush(push, isEnd));
  }

  /** Fails all live runs after the gateway disconnects. */
  handleDisconnect(): Promise<void> {
    return this.#pushQueue.run(async () => {
      const lost = [...this.#live.values()];
      this.#live.clear();
      for (const { turn, conversationId } of lost) {
        this.#deps.sink.onEvent({ type: 'error', conversationId, runId: turn.id, error: '执行被中断' });
        turn.end('error');
      }
      if (lost.length > 0) this.#deps.onChange();
    });
  }

  async #handlePush(push: GatewayCronPush, isEnd: boolean): Promise<void> {
    const { content } = push;
    const { permissions, sessions, signal, sink, log, onChange } = this.#deps;
    if (signal.aborted) return;
    const { runId, startedAt } = await this.#identify(push);
    if (signal.aborted) return;
    // A run may be pushed again for each conversation that receives its result.
    const ended = this.#ended.get(runId);
    if (ended !== undefined && (push.isPlaceholder || (isEnd && ended === content))) return;
    if (isEnd) this.#ended.set(runId, content);
    const sessionId = push.sessionId ?? this.#live.get(runId)?.conversationId;
    // The run failed before it had a conversation, so it only appears in the run list.
    if (!sessionId || isInternalDovrinSessionId(sessionId)) return onChange();
    const turn = { conversationId: sessionId, runId };
    const open = this.#deps.turns.begin({ id: runId, starter: 'schedule', conversationId: sessionId, startedAt });
    const run = this.#live.get(runId) ?? { turn: open, conversationId: sessionId, jobId: push.jobId };
    if (isEnd) {
      this.#live.delete(runId);
      open.end(hasFailed(push) ? 'error' : 'done');
    } else if (push.isPlaceholder) {
      // Runs are unattended, so nobody can approve tools. A stricter profile required by another turn still wins.
      await permissions.begin(open, 'full_access').catch(() => undefined);
      this.#live.set(runId, run);
    }
    if (sessions.isDeleted(sessionId)) {
      // The agent saves the session when the run ends, which would bring the conversation back.
      if (isEnd) void sessions.discard([sessionId]);
      return onChange();
    }
    // Emit this before recording, so a conversation that is already listed doesn't appear finished.
    if (push.isPlaceholder) sink.onEvent({ type: 'lifecycle', phase: 'started', ...turn, startedAt: open.startedAt });
    if (push.files.length > 0) void this.#deliverFiles(push.files, turn);

    try {
      open.text = await this.#record(push, run, isEnd);
    } catch (error) {
      log.warn(`[cron] 定时任务的执行未能记录 ${runId}: ${formatError(error)}`);
    }
    if (isEnd) sink.onEvent(hasFailed(push) ? { type: 'error', ...turn, error: content } : { type: 'done', ...turn });
    if (isEnd) void this.#report(push, run);
    sink.onEvent({ type: 'conversation-changed', conversationId: sessionId, cron: true, markUnread: isEnd });
    onChange();
  }

  /** Emits the files after moderation, which may finish after the run has ended. */
  async #deliverFiles(files: FileBlock[], turn: { conversationId: string; runId: string }): Promise<void> {
    const checked = this.#deps.files.check(files, turn);
    this.#files.set(turn.runId, [...(this.#files.get(turn.runId) ?? []), checked]);
    for (const { block } of await checked) this.#deps.sink.onEvent({ type: 'file', ...turn, block });
  }

  async #report(push: GatewayCronPush, { conversationId, turn: { id: runId } }: LiveRun): Promise<void> {
    const files = this.#files.get(runId) ?? [];
    this.#files.delete(runId);
    const meta = (await this.#deps.meta.open()).get(push.jobId);
    const task = { title: meta?.taskName ?? push.jobName, prompt: meta?.taskPrompt, workspaceId: meta?.workspaceId };
    const result = { content: push.content, files, ok: !hasFailed(push) };
    await this.#deps.reports.reportGatewayCronToCloud({ conversationId, runId, ...task, ...result });
  }

  /** Stores the run and returns its prompt. */
  async #record(push: GatewayCronPush, { conversationId, turn }: LiveRun, isEnd: boolean): Promise<string> {
    const { id: runId, startedAt } = turn;
    const { sessions, enrichment, transcripts } = this.#deps;
    const { taskName: title = push.jobName, taskPrompt } = await this.#link(push.jobId, conversationId);
    const userPrompt = taskPrompt ?? (title ? `执行定时任务：${title}` : '执行定时任务');
    enrichment.patch(runId, { sessionId: conversationId, consumedPoints: push.consumedPoints });
    transcripts.upsert(conversationId, {
      runId,
      taskId: push.jobId,
      userPrompt,
      startedAt,
      ...(isEnd && { assistantText: push.content, finishedAt: Date.now() }),
      ...(isEnd && hasFailed(push) && { failed: true }),
    });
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
      meta.note((metas) =>
        new Map(metas).set(jobId, compactMeta({ ...(metas.get(jobId) ?? NEW_JOB_META), sidebarSessionId: sessionId })),
      );
      onRelinked();
    }
    return known;
  }

  /** A push may lack the run's id, and a run's start may never have been pushed. Then the gateway's list knows both. */
  async #identify({ jobId, runId, isPlaceholder }: GatewayCronPush): Promise<{ runId: string; startedAt: number }> {
    const hasId = runId !== jobId;
    const live = hasId ? this.#live.get(runId) : [...this.#live.values()].find((run) => run.jobId === jobId);
    const now = Date.now();
    if (live) return { runId: live.turn.id, startedAt: live.turn.startedAt };
    if (hasId && isPlaceholder) return { runId, startedAt: now };
    const rpc = await this.#deps.rpc().catch(() => undefined);
    const runs = (await rpc?.listRuns?.().catch(() => undefined)) ?? [];
    const isCurrent = ({ taskId, finishedAt = now }: CronRun) => taskId === jobId && now - finishedAt < JUST_ENDED_MS;
    const [listed] = runs
      .filter((run) => (hasId ? run.id === runId : isCurrent(run)))
      .sort((a, b) => b.startedAt - a.startedAt);
    return { runId: hasId ? runId : (listed?.id ?? randomUUID()), startedAt: listed?.startedAt ?? now };
  }
}

function hasFailed({ status }: GatewayCronPush): boolean {
  return mapRunStatus(status) === 'failed';
}
