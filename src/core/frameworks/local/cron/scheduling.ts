import { type Log, formatError } from '#core/base';
import {
  CronRunEnrichmentStore,
  type CronRunTranscript,
  type CronSessionBindingStore,
  CronSessionTranscriptStore,
  openCronJobMeta,
} from '#core/cron';
import type { CronFacet, FrameworkEventSink } from '../../contract.ts';
import type { GatewayCronJobRpc } from '../gateway/cron-rpc.ts';
import type { LocalSessions } from '../sessions/sessions.ts';
import type { WorkspaceDiffs } from '../sessions/workspace-diffs.ts';
import type { HandedFiles } from '../turns/handed-files.ts';
import type { AgentPermissions } from '../turns/permissions.ts';
import { type ConnectGateway, GatewayLink } from './gateway-link.ts';
import { watchCronJobs } from './jobs-watch.ts';
import {
  type CronRemovalDeps,
  cronJobIdsForConversation,
  detachWorkspaceForRemoval,
  forgetDeletedCronConversation,
} from './removal.ts';
import { ScheduledRuns } from './runs.ts';
import { type CronWorkspaces, ScheduledTasks } from './tasks.ts';

/** What scheduled tasks need of the rest of the core. */
export interface SchedulingSurroundings {
  /** The folder of the user in which the desktop keeps its records of tasks. */
  recordsDir: string;
  /** The gateway's table of jobs. */
  cronJobsPath: string;
  connectGateway: ConnectGateway;
  workspaces: CronWorkspaces;
  /** Aborted when the user leaves. */
  signal: AbortSignal;
}

export interface SchedulingDeps extends SchedulingSurroundings {
  bindings: CronSessionBindingStore;
  sessions: LocalSessions;
  permissions: AgentPermissions;
  files: Pick<HandedFiles, 'judge'>;
  /** Hears of the gateway over the same connection. */
  diffs: Pick<WorkspaceDiffs, 'receive' | 'loseAll'>;
  sink: FrameworkEventSink;
  log: Log;
}

/** The scheduled tasks of this computer. */
export class Scheduling {
  readonly facet: CronFacet;
  readonly #deps: SchedulingDeps;
  readonly #link: GatewayLink;
  readonly #tasks: ScheduledTasks;
  readonly #runs: ScheduledRuns;
  readonly #records: CronRemovalDeps;
  #stopWatching: (() => void) | undefined;

  constructor(deps: SchedulingDeps) {
    const { recordsDir, connectGateway, diffs, sink } = deps;
    const link = new GatewayLink(connectGateway, {
      onEvent: (event) => void (diffs.receive(event) || runs.receive(event)),
      onDisconnect() {
        diffs.loseAll();
        void runs.loseAll();
      },
    });
    const records = {
      ...deps,
      meta: openCronJobMeta(recordsDir),
      transcripts: new CronSessionTranscriptStore(recordsDir),
      enrichment: new CronRunEnrichmentStore(recordsDir),
      rpc: link.rpc,
      onChange: () => sink.onEvent({ type: 'task-changed' }),
    };
    const tasks = new ScheduledTasks(records);
    const runs = new ScheduledRuns({ ...records, onRelinked: () => void tasks.settle() });
    this.#deps = deps;
    this.#link = link;
    this.#tasks = tasks;
    this.#runs = runs;
    this.#records = records;
    this.facet = {
      list: () => tasks.list(),
      create: (task) => tasks.create(task),
      update: (id, patch) => tasks.update(id, patch),
      remove: (id) => tasks.remove(id),
      annotate: (id, meta) => tasks.annotate(id, meta),
      runNow: (id) => tasks.runNow(id),
      listRuns: (id, limit) => runs.list(id, limit),
      openTurns: () => runs.openTurns(),
    };
  }

  /** The connection to the gateway. */
  gateway(): Promise<GatewayCronJobRpc> {
    return this.#link.rpc();
  }

  /** Follows the gateway from now on. May be called again. */
  start(): void {
    if (this.#stopWatching || this.#deps.signal.aborted) return;
    try {
      this.#stopWatching = watchCronJobs(this.#deps.cronJobsPath, () => void this.#tasks.settle());
    } catch (error) {
      this.#deps.log.warn(`[cron] 任务表无法监听: ${formatError(error)}`);
    }
    void this.#tasks.settle();
  }

  /** Completes when nothing is written any more. */
  async stop(): Promise<void> {
    this.#stopWatching?.();
    this.#stopWatching = undefined;
    this.#link.close();
    await Promise.all([this.#runs.loseAll(), this.#tasks.settled()]);
  }

  /** What was noted here of the runs in a conversation. */
  transcripts(conversationId: string): Promise<CronRunTranscript[]> {
    return this.#records.transcripts.list(conversationId);
  }

  async deleteConversation(conversationId: string): Promise<void> {
    const jobIds = await cronJobIdsForConversation(this.#records, conversationId);
    await this.#deps.sessions.delete(conversationId);
    await forgetDeletedCronConversation(this.#records, conversationId, jobIds);
    // The gateway may be down, and the conversation is gone all the same.
    if (jobIds.size > 0) void this.#tasks.settle();
  }

  /** A workspace was removed. Its conversations are deleted in the background. */
  async forgetWorkspace(workspaceId: string): Promise<void> {
    const sessionIds = await detachWorkspaceForRemoval(this.#records, workspaceId);
    this.#deps.log.info(`[workspace-remove] detached workspace=${workspaceId} sessions=${sessionIds.length}`);
    void this.#deps.sessions.discard(sessionIds).then(() => this.#tasks.settle());
  }
}
