import type { QueriedTasks } from '#core/cron';
import type { RemoteAnswer } from '#core/reports';
import type { Turn } from '#core/turns';
import type { FrameworkHealth, FrameworkId } from '#shared/agent/runtime';
import type { Operations } from '#shared/bridge/contract';
import type {
  ChatMessage,
  ChatSendOptions,
  Conversation,
  DevuMode,
  ChatHistoryPage,
  HistoryPageRequest,
  HistoryView,
} from '#shared/chat/chat';
import type { FrameworkEvent, WorkspaceDiffWatch } from '#shared/chat/events';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import type { CronScope, CronSource, CronTask } from '#shared/cron/cron';
import type { ExpertType } from '#shared/skills/experts';
import type { AgentPermissions } from './local/turns/permissions.ts';

/** Receives a framework's events, so the framework doesn't depend on its listeners. */
export interface FrameworkEventSink {
  onEvent(event: FrameworkEvent): void;
  onHealthChange(health: FrameworkHealth): void;
}

/** Identifies and cancels one send. `requestId` is also the turn's run id. */
export interface ChatSendControl {
  requestId: string;
  signal: AbortSignal;
}

export interface NewConversation {
  title?: string;
  workspaceId?: string;
  projectDir?: string;
  devuMode: DevuMode;
  expertId?: string;
  expertType?: ExpertType;
}

export interface WorkspaceDiffRequest {
  projectDir: string;
  conversationId?: string;
}

/** Called before each request of a long read. Returning true stops the read. */
export type CancelTest = () => boolean;

export interface ListOptions {
  isCancelled?: CancelTest;
  /** Reads only these of the local conversations, instead of what may be thousands. */
  localIds?: readonly string[];
}

export interface HistoryReadOptions extends HistoryView {
  /** Rejects on a failure instead of returning the part that was read. */
  strict?: boolean;
  isCancelled?: CancelTest;
  /** Asks for larger pages, for reading many histories in a row. */
  largePages?: boolean;
  trace?(event: string, fields: Record<string, unknown>): void;
}

export type HistoryPageOptions = HistoryPageRequest & HistoryReadOptions;

export interface ChatCapacity {
  allowed: boolean;
  activeSessions: number;
  limit: number;
}

/** The chat operations that every framework has. */
export interface ChatFacet {
  /** Resolves once the turn is accepted. Its content arrives as events. */
  send(conversationId: string, text: string, options: ChatSendOptions, control: ChatSendControl): Promise<ChatMessage>;
  abort(conversationId: string): Promise<void>;
  listConversations(options?: ListOptions): Promise<Conversation[]>;
  /** A limit of 0 reads the whole history. */
  getMessages(conversationId: string, limit?: number, options?: HistoryReadOptions): Promise<ChatMessage[]>;
  getHistoryPage(conversationId: string, page: HistoryPageOptions): Promise<ChatHistoryPage>;
  createConversation(conversation: NewConversation): Promise<Conversation>;
  deleteConversation(conversationId: string): Promise<void>;
  renameConversation(conversationId: string, title: string): Promise<void>;
}

export interface LocalChatFacet extends ChatFacet {
  /** Whether the agent has room for another turn. */
  checkCapacity(conversationId?: string): Promise<ChatCapacity>;
  /** Reads the one row without a listing. May miss a conversation that the agent hasn't saved yet. */
  getConversationById(conversationId: string): Promise<Conversation | undefined>;
  /** The host folder bound to the conversation. */
  resolveConversationProjectDir(conversationId: string): Promise<string | undefined>;
  /** Returns the agent's diff of a folder, unparsed. */
  getWorkspaceDiff(request: WorkspaceDiffRequest): Promise<Record<string, unknown>>;
  watchWorkspaceDiff(request: WorkspaceDiffRequest): Promise<WorkspaceDiffWatch>;
  unwatchWorkspaceDiff(watchId: string): Promise<void>;
}

export interface ApprovalsFacet {
  list(): ApprovalRequest[];
  resolve(approvalId: string, optionLabel: string): Promise<void>;
}

export interface AskUserFacet {
  list(): AskUserPrompt[];
  resolve(promptId: string, answers: AskUserAnswer[]): Promise<void>;
}

/** Scheduled tasks. */
export interface CronFacet extends QueriedTasks {
  annotate(taskId: string, meta: { scope: CronScope; source: CronSource }): Promise<CronTask>;
}

/** These facets are identical to the bridge operations. */
export type SkillsFacet = Pick<Operations['skills'], 'list' | 'getDetail' | 'install'>;
export type ExpertsFacet = Pick<
  Operations['experts'],
  'install' | 'load' | 'unload' | 'getTeamSnapshot' | 'getTeamHistory'
>;
export type MemoryFacet = Operations['memory'];

/** Runs chat turns, on either the local agent or the cloud agent. */
export interface AgentFramework {
  readonly id: FrameworkId;
  readonly label: string;
  readonly chat: ChatFacet;
  readonly cron: CronFacet;
  /** Safe to call while already connected. */
  connect(): Promise<void>;
  disconnect(): Promise<void>;
  health(): Promise<FrameworkHealth>;
  hasActiveRun(): boolean;
}

/** The framework of the agent on this computer. */
export interface LocalFramework extends AgentFramework {
  /** Waits for the agent to start, starting it if necessary. Rejects if it can't be reached. */
  ready(): Promise<void>;
  readonly chat: LocalChatFacet;
  readonly approvals: ApprovalsFacet;
  readonly askUser: AskUserFacet;
  readonly skills: SkillsFacet;
  readonly experts: ExpertsFacet;
  readonly memory: MemoryFacet;
  /** Call it before the gateway starts. Never rejects. */
  expectMissedRuns(): Promise<void>;
  /** Applies the answer that another device gave to a card. Returns whether it was for an open one. */
  applyRemoteInvokeRsp(conversationId: string, answer: RemoteAnswer, localDeviceId: string): Promise<boolean>;
  /** Ends the turns of a conversation. Resolves when the agent confirms, or doesn't respond in time. */
  endTurns(conversationId: string): Promise<void>;
  /** Whether the user has allowed the call of a card already, so that the core answers in their place. */
  isAllowed(turn: Turn | undefined, source: string, approval: ApprovalRequest): boolean;
  /**
   * Call it when the user answers the approval of a turn that the gateway runs. `sent` rejects if the answer doesn't reach
   * the agent.
   */
  noteApprovalAnswer(approval: ApprovalRequest, label: string, sent?: Promise<unknown>): void;
  /** Applies the permission profiles of the turns that the gateway runs. */
  readonly permissions: Pick<AgentPermissions, 'begin' | 'resume' | 'update' | 'reload'>;
  bindConversationWorkspace(conversationId: string, workspaceId: string): Promise<void>;
  /** Deletes a removed workspace's conversations and detaches its scheduled tasks. */
  forgetWorkspace(workspaceId: string): Promise<void>;
  /** The conversations deleted since sign-in, including those whose deletion is still running. */
  tombstonedConversationIds(): ReadonlySet<string>;
  /** Deletes what couldn't be deleted with its workspace or task. Call it when the cloud may be back. */
  finishDeletions(): Promise<void>;
}
