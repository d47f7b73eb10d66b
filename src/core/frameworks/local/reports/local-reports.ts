import { formatError, type Log } from '#core/base';
import {
  type ConversationReportSink,
  type ReportArtifactInput,
  type ReportTurnInput,
  resolveConversationReportTitle,
} from '#core/reports';
import type { ChatSendOptions, FileBlock } from '#shared/chat/chat';
import { friendlyModelError } from '#shared/chat/model-errors';
import { runSummaryOf } from '#shared/cron/run-texts';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { BoundedMap } from '#shared/lib/bounded-map';
import type { CheckedFile, FileModerator } from '../turns/file-moderator.ts';
import type { TurnContent, TurnEnd } from '../turns/turn.ts';
import { ArtifactReports } from './artifacts.ts';
import { extractSendFilePathsFromToolArgs, isSendFileTool } from './send-file-paths.ts';

export interface ReportEnvironment {
  /** Without a sink, files are still moderated but nothing is reported. */
  reportSink?(): ConversationReportSink | undefined;
  resolveWorkspaceMeta?(workspaceId: string): Promise<{ name: string; hostPath: string } | undefined>;
}

interface LocalReportsDeps extends ReportEnvironment {
  log: Log;
  files: Pick<FileModerator, 'check'>;
  titleOf(conversationId: string): Promise<string | undefined>;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
}

interface TurnRef {
  conversationId: string;
  runId: string;
}

export interface ScheduledRun extends TurnRef {
  title?: string;
  prompt?: string;
  workspaceId?: string;
  startedAt: number;
}

export interface FinishedRun extends ScheduledRun {
  content: string;
  files: Promise<CheckedFile[]>[];
  ok: boolean;
  /** The user has stopped the run. */
  aborted: boolean;
}

/** Reports the local agent's turns, files and scheduled runs to the cloud. */
export class LocalReports {
  readonly #deps: LocalReportsDeps;
  readonly #artifacts: ArtifactReports;
  /** For each running turn, the paths of its send-file calls that have no result yet, by tool call id. */
  readonly #running = new Map<string, Map<string, string[]>>();
  /** What each scheduled run has delivered, because a later report replaces the earlier one. */
  readonly #runArtifacts = new BoundedMap<ReportArtifactInput[]>();

  constructor(deps: LocalReportsDeps) {
    this.#deps = deps;
    this.#artifacts = new ArtifactReports(deps.log, deps.signal);
  }

  /** Collects what `begin` needs, so that the report can start the moment the agent accepts the turn. */
  async describe(
    { conversationId, runId }: TurnRef,
    query: string,
    options: ChatSendOptions,
  ): Promise<ReportTurnInput> {
    const [ownTitle, workspace] = await Promise.all([
      this.#deps.titleOf(conversationId).catch(() => undefined),
      this.#resolveReportWorkspaceFields(options.workspaceId, options.projectDir),
    ]);
    const title = resolveConversationReportTitle(ownTitle, query);
    return { conversationId, runId, query, title, sandboxType: 'local', ...workspace };
  }

  /** Returns the turn's sync interaction id. */
  begin(input: ReportTurnInput): string | undefined {
    this.#running.set(input.runId, new Map());
    return this.#deps.reportSink?.()?.beginTurn(input);
  }

  /** Returns the sink only while the turn is running. */
  sinkFor({ runId }: TurnRef): ConversationReportSink | undefined {
    return this.#running.has(runId) ? this.#deps.reportSink?.() : undefined;
  }

  addText(turn: TurnRef, text: string, replace: boolean): void {
    if (text) this.sinkFor(turn)?.onDelta({ conversationId: turn.conversationId, runId: turn.runId, text, replace });
  }

  /** Reports the files that pass moderation. The turn's report stays open until they are checked. */
  addFiles({ conversationId, runId }: TurnRef, checked: Promise<CheckedFile[]>): void {
    const sink = this.#deps.reportSink?.();
    if (!sink) return;
    this.#artifacts.enqueueArtifactReport({ conversationId, runId }, async () => {
      for (const artifact of this.#artifacts.claim(conversationId, await checked))
        sink.onArtifact({ conversationId, runId, ...artifact });
    });
  }

  /** Reports the files of a send-file call, in case the agent does not announce them itself. */
  noteTool(turn: TurnRef, tool: Extract<TurnContent, { type: 'tool' }>): void {
    const sendFilePaths = this.#running.get(turn.runId);
    if (!sendFilePaths) return;
    const named = isSendFileTool(tool.toolName) ? extractSendFilePathsFromToolArgs(tool.input) : [];
    if (tool.phase !== 'result') return void (named.length > 0 && sendFilePaths.set(tool.toolCallId, named));
    const paths = sendFilePaths.get(tool.toolCallId) ?? named;
    sendFilePaths.delete(tool.toolCallId);
    // A call that failed or that the user refused must not upload anything.
    if (paths.length === 0 || tool.isError) return;
    const message = `[report-conversations] send_file_to_user 兜底上报 conversationId=${turn.conversationId} files=${paths.length}`;
    this.#deps.log.info(message, { conversationId: turn.conversationId });
    const files = paths.map((url): FileBlock => ({ type: 'file', name: fileNameFromPath(url), url }));
    this.addFiles(turn, this.#deps.files.check(files, turn));
  }

  end({ conversationId, runId }: TurnRef, end: TurnEnd): void {
    const sink = this.sinkFor({ conversationId, runId });
    // The other devices show only the text of a failed turn, so it has to say why.
    if (end.type === 'error') this.addText({ conversationId, runId }, `\n\n${friendlyModelError(end.error)}`, false);
    this.#running.delete(runId);
    const aborted = end.type === 'aborted';
    const files = aborted ? undefined : this.#artifacts.waitArtifactReports({ conversationId, runId });
    sink?.endTurn({ conversationId, runId, ok: end.type === 'done', aborted, files });
  }

  updateTitle(conversationId: string, title: string): void {
    this.#deps.reportSink?.()?.updateTitle({ conversationId, title });
  }

  /** Call it when the gateway has begun a run, so that the next start reports its end if this one can't. */
  async expectRun(run: ScheduledRun): Promise<void> {
    const turn = await this.#describeRun(run);
    if (!this.#deps.signal.aborted) this.#deps.reportSink?.()?.expectFinalTurn(turn);
  }

  /** Call it for a begun run that did nothing and isn't reported. */
  forgetRun(run: TurnRef): void {
    this.#deps.reportSink?.()?.forgetFinalTurn(run);
  }

  /** Reports a run that the gateway has finished. Never rejects. */
  async reportGatewayCronToCloud(run: FinishedRun): Promise<void> {
    const { conversationId, runId, content, ok, aborted } = run;
    const { log, signal } = this.#deps;
    const names = `runId=${runId} conv=${conversationId}`;
    const text = ok ? content : runSummaryOf({ status: 'failed', summary: content });
    try {
      const turn = await this.#describeRun(run);
      const sink = !signal.aborted && this.#deps.reportSink?.();
      if (!sink) return;
      // Checking the files may take long.
      sink.expectFinalTurn({ ...turn, ok, aborted, text });
      const files = (await Promise.all(run.files)).flat();
      if (signal.aborted) return;
      const claimed = this.#artifacts.claim(conversationId, files, runId);
      if (files.length > 0)
        log.info(`[conv-report] cron 产物准备 ${names} files=${files.length} reported=${claimed.length}`);
      const artifacts = [...(this.#runArtifacts.get(runId) ?? []), ...claimed];
      this.#runArtifacts.set(runId, artifacts);
      sink.reportFinalTurn({ ...turn, ok, aborted, text, artifacts });
    } catch (error) {
      log.warn(`[conv-report] 定时任务终帧上报失败 ${names} ${formatError(error)}`);
    }
  }

  async #describeRun({ conversationId, runId, title, prompt, workspaceId, startedAt }: ScheduledRun) {
    const workspace = await this.#resolveReportWorkspaceFields(workspaceId);
    const turn = { conversationId, runId, query: prompt || (title ?? ''), title, localCreatedAt: startedAt };
    return { ...turn, ...workspace, sandboxType: 'local', type: 'scheduled' } as const;
  }

  async #resolveReportWorkspaceFields(workspaceId?: string, projectDir?: string) {
    const meta = workspaceId ? await this.#deps.resolveWorkspaceMeta?.(workspaceId).catch(() => undefined) : undefined;
    return { workspace: projectDir || meta?.hostPath, workspaceName: meta?.name };
  }
}
