import type { Log } from '#core/base';
import { type CronSessionBindingStore, openCronSessionBindings } from '#core/cron';
import type { RemoteAnswer } from '#core/reports';
import type { Runtime } from '#core/runtime';
import type { Turn, TurnRegister } from '#core/turns';
import type { FrameworkHealth } from '#shared/agent/runtime';
import type { PermissionProfile } from '#shared/chat/permission';
import type { ApprovalRequest } from '#shared/chat/questions';
import { delay, singleFlight } from '#shared/lib/async';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type {
  ApprovalsFacet,
  AskUserFacet,
  ExpertsFacet,
  FrameworkEventSink,
  LocalChatFacet,
  CronFacet,
  LocalFramework,
  MemoryFacet,
  SkillsFacet,
} from '../contract.ts';
import { createLocalChat } from './chat.ts';
import { type Scheduling, type SchedulingEnvironment, createScheduling } from './cron/scheduling.ts';
import { BusyMembers } from './experts/busy-members.ts';
import { AgentExperts } from './experts/experts.ts';
import { RezuveVovizClient, type AgentRequest } from './link/client.ts';
import { StdioTransport, type AgentAttachment, type FrameObserver } from './link/transport.ts';
import { AgentSocketTransport } from './link/websocket-transport.ts';
import { AgentMemory } from './memory.ts';
import { lastingApproval } from './questions/question-data.ts';
import { LocalReports, type ReportEnvironment } from './reports/local-reports.ts';
import { type DiscardedConversations, LocalSessions, openDiscardedConversations } from './sessions/sessions.ts';
import { WorkspaceDiffs } from './sessions/workspace-diffs.ts';
import { AgentSkills } from './skills.ts';
import { type FileChecks, FileModerator } from './turns/file-moderator.ts';
import type { AvailableModels } from './turns/model-params.ts';
import { AgentPermissions, type AgentPermissionsDeps } from './turns/permissions.ts';
import { ChatTurns } from './turns/turns.ts';

const PROBE_TIMEOUT_MS = 8_000;
const PROBE_PAUSE_MS = 2_000;

export interface RezuveVovizFrameworkDeps extends ReportEnvironment {
  /** The slugs of the skills that ship with the installation. */
  builtinSkillSlugs?(): Promise<ReadonlySet<string>>;
  sink: FrameworkEventSink;
  log: Log;
  getAgent(): AgentAttachment | undefined;
  /** Resolves once the agent is running or has failed to start. */
  startAgent(): Promise<unknown>;
  turns: TurnRegister;
  applyPermissionProfile: AgentPermissionsDeps['applyPermissionProfile'];
  approvals: Runtime['approvals'];
  /** Lowers the profile to the user's last choice for the conversation. */
  chosenPermission(conversationId: string): PermissionProfile | undefined;
  getModelCatalog(): AvailableModels;
  /** The folder where this user's agent stores its sessions. */
  sessionsDir: string;
  scheduling: SchedulingEnvironment;
  /** Deletes conversations here and in the cloud. */
  deleteConversations(conversationIds: string[]): Promise<unknown>;
  fileChecks: FileChecks;
  /** Defaults to the agent's standard streams. */
  transport?: 'stdio' | 'ws';
  onFrame?: FrameObserver;
}

/** The local agent's framework for one user. */
export class RezuveVovizFramework implements LocalFramework {
  readonly id = 'rezuvevoviz';
  readonly label = '本地';
  readonly chat: LocalChatFacet;
  readonly approvals: ApprovalsFacet;
  readonly askUser: AskUserFacet;
  readonly cron: CronFacet;
  readonly skills: SkillsFacet;
  readonly experts: ExpertsFacet;
  readonly memory: MemoryFacet;
  readonly permissions: AgentPermissions;
  readonly ready: () => Promise<void>;
  readonly #deps: RezuveVovizFrameworkDeps;
  readonly #client: RezuveVovizClient;
  readonly #turns: ChatTurns;
  readonly #sessions: LocalSessions;
  readonly #scheduling: Scheduling;
  readonly #bindings: CronSessionBindingStore;
  readonly #discarded: DiscardedConversations;

  constructor(deps: RezuveVovizFrameworkDeps) {
    const { sink, log } = deps;
    let hasConnected = false;
    const busyMembers = new BusyMembers();
    const client = new RezuveVovizClient({
      createTransport: (events) =>
        deps.transport === 'ws' ? new AgentSocketTransport(deps, events) : new StdioTransport(deps, events),
      onStreamEvent: (frame) => turns.handleStreamEvent(frame),
      onHandshakeStart: () => sink.onHealthChange(this.#health('connecting')),
      onConnect: () => {
        hasConnected = true;
        sink.onHealthChange(this.#health('running'));
        sink.onEvent({ type: 'conversation-changed', markUnread: false });
        scheduling.start();
        void sessions.finishDeletions();
      },
      onDisconnect: () => {
        turns.handleDisconnect();
        for (const event of busyMembers.stopAll()) sink.onEvent(event);
        sink.onHealthChange(this.#health('stopped'));
      },
      onTimeout: () => void this.#watchHealth().catch(() => undefined),
    });
    /** Restarts the agent if it has exited, so callers don't have to retry. */
    const awaitAgent = async () => {
      if (!deps.getAgent()) await deps.startAgent();
    };
    /** Nothing else restarts the agent while the cloud is active. The window waits for the first start by itself. */
    const reviveAgent = async () => {
      if (hasConnected && !deps.scheduling.signal.aborted) await awaitAgent();
    };
    this.ready = async () => {
      await awaitAgent();
      await client.connect();
    };
    const request: AgentRequest = async (...call) => {
      await awaitAgent();
      return client.request(...call);
    };
    const permissions = new AgentPermissions({ ...deps, client, signal: deps.scheduling.signal });
    const files = new FileModerator({ ...deps.fileChecks, log, signal: deps.scheduling.signal });
    const reports: LocalReports = new LocalReports({
      ...deps,
      files,
      signal: deps.scheduling.signal,
      titleOf: (id) => sessions.titleOf(id),
    });
    const turns: ChatTurns = new ChatTurns({
      ...deps,
      register: deps.turns,
      sink: {
        ...sink,
        onEvent(event) {
          scheduling.observe(event);
          busyMembers.observe(event);
          sink.onEvent(event);
        },
      },
      followupContext: (id) => scheduling.followupContext(id),
      client,
      permissions,
      files,
      reports,
      awaitConnection: this.ready,
      onApprovalAnswer: (...answer) => this.noteApprovalAnswer(...answer),
      isAllowed: (...card) => this.isAllowed(...card),
      modesOf: (id) => sessions.modesOf(id),
      resolveProjectDir: (id) => sessions.resolveProjectDir(id),
      isDeleted: (id) => sessions.isDeleted(id),
    });
    const rereadList = () => sink.onEvent({ type: 'conversation-changed', markUnread: false });
    const bindings = openCronSessionBindings(deps.scheduling.recordsDir, log, rereadList);
    const discarded = openDiscardedConversations(deps.scheduling.recordsDir, log, rereadList);
    const sessions = new LocalSessions({
      ...deps,
      client,
      bindings,
      discarded,
      workspaces: deps.scheduling.workspaces,
      endTurns(conversationId) {
        files.forget(conversationId);
        return turns.endAll(conversationId).finally(() => {
          // The end of a phone turn or a scheduled run finds no conversation any more.
          for (const turn of deps.turns.of(conversationId)) turn.end('aborted');
        });
      },
      onRenamed: (id, title) => reports.updateTitle(id, title),
    });
    const diffs = new WorkspaceDiffs({
      client,
      gateway: () => scheduling.cronApi(),
      onEvent: (event) => sink.onEvent({ type: 'workspace-diff', ...event }),
    });
    const scheduling: Scheduling = createScheduling({
      ...deps,
      ...deps.scheduling,
      sendTurn: (...turn) => turns.send(...turn),
      dropQuestion: (conversationId) => turns.dropQuestion(conversationId),
      endTurns: (conversationId) => turns.endAll(conversationId),
      history: client,
      bindings,
      sessions,
      permissions,
      files,
      reports,
      diffs,
      awaitConnection: this.ready,
    });
    this.#deps = deps;
    this.#client = client;
    this.#turns = turns;
    this.#sessions = sessions;
    this.permissions = permissions;
    this.#scheduling = scheduling;
    this.#bindings = bindings;
    this.#discarded = discarded;
    this.cron = scheduling.facet;
    this.skills = new AgentSkills(request, deps.builtinSkillSlugs);
    this.experts = new AgentExperts(
      request,
      (id) => deps.turns.of(id).length > 0 || busyMembers.isTeamBusy(id),
      (id, type) => sessions.noteExpert(id, type),
    );
    this.memory = new AgentMemory(request, log);
    this.approvals = turns.questions.approvals;
    this.askUser = turns.questions.askUser;
    this.chat = createLocalChat({
      client,
      request,
      turns,
      sessions,
      scheduling,
      files,
      diffs,
      register: deps.turns,
      signal: deps.scheduling.signal,
      awaitAgent,
      reviveAgent,
    });
  }

  async connect(): Promise<void> {
    const wasConnected = this.#client.isConnected();
    await this.#client.connect();
    // Report the health again, in case the caller missed the first report.
    if (wasConnected) this.#deps.sink.onHealthChange(this.#health('running'));
  }

  /** Fails the running turns. */
  async disconnect(): Promise<void> {
    const schedulingStopped = this.#scheduling.stop();
    await this.#turns.endAll();
    this.#client.disconnect();
    await schedulingStopped;
    await Promise.all([this.#bindings.close(), this.#discarded.close()]);
  }

  async health(): Promise<FrameworkHealth> {
    try {
      await this.#client.request('session.list', {}, PROBE_TIMEOUT_MS);
      return this.#health('running');
    } catch (error) {
      const hangs = errorCode(error) === 'FRAMEWORK_RPC_TIMEOUT';
      return { ...this.#health('error'), error: hangs ? '助手没有响应' : errorMessage(error) };
    }
  }

  /** Tells whether the agent hangs, until it responds again. */
  readonly #watchHealth = singleFlight(async () => {
    while (this.#client.isConnected()) {
      const health = await this.health();
      if (!this.#client.isConnected()) return;
      this.#deps.sink.onHealthChange(health);
      if (health.phase === 'running') return;
      await delay(PROBE_PAUSE_MS, this.#deps.scheduling.signal);
    }
  });

  hasActiveRun(): boolean {
    return this.#turns.hasActiveRun();
  }

  endTurns(conversationId: string): Promise<void> {
    return this.#turns.endAll(conversationId);
  }

  tombstonedConversationIds(): ReadonlySet<string> {
    return this.#sessions.deletedIds();
  }

  finishDeletions(): Promise<void> {
    return this.#sessions.finishDeletions();
  }

  applyRemoteInvokeRsp(conversationId: string, answer: RemoteAnswer, localDeviceId: string): Promise<boolean> {
    return this.#turns.questions.applyRemoteInvokeRsp(conversationId, answer, localDeviceId);
  }

  isAllowed(turn: Turn | undefined, source: string, { presentation: { callHash } }: ApprovalRequest): boolean {
    const isApproved = callHash !== undefined && this.#deps.approvals.isApproved(callHash);
    return turn?.isAskedForAnother(source) === true || (source === 'permission_interrupt' && isApproved);
  }

  noteApprovalAnswer(approval: ApprovalRequest, label: string, sent?: Promise<unknown>): void {
    const { approvals, log } = this.#deps;
    const lasting = lastingApproval(approval, label);
    if (lasting) {
      const report = (error: unknown) => log.warn(`[permission] 永久授权保存失败: ${errorMessage(error)}`);
      approvals.approve(lasting).catch(report);
      // The card stays open, and the user may decide otherwise.
      sent?.catch(() => approvals.withdraw(lasting)).catch(report);
    }
    this.#scheduling.noteAnswer(approval, label);
  }

  bindConversationWorkspace(conversationId: string, workspaceId: string): Promise<void> {
    return this.#sessions.bindWorkspace(conversationId, workspaceId);
  }

  expectMissedRuns(): Promise<void> {
    return this.#scheduling.expectMissedRuns();
  }

  forgetWorkspace(workspaceId: string): Promise<void> {
    return this.#scheduling.forgetWorkspace(workspaceId);
  }

  #health(phase: FrameworkHealth['phase']): FrameworkHealth {
    const endpoint = phase === 'running' || phase === 'connecting' ? this.#client.endpoint : undefined;
    return { framework: this.id, phase, checkedAt: Date.now(), ...(endpoint && { endpoint }) };
  }
}
