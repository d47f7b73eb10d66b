import type { FrameworkHealth, FrameworkId } from '#shared/agent/runtime';
import type { Operations } from '#shared/bridge/contract';
import type {
  ChatMessage,
  ChatSendOptions,
  Conversation,
  DevuMode,
  ChatHistoryPage,
  OpenTurn,
} from '#shared/chat/chat';
import type { FrameworkEvent, WorkspaceDiffWatch } from '#shared/chat/events';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import type { CronRun, CronScope, CronSource, CronTask, CronTaskInput, CronTaskPatch } from '#shared/cron/cron';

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
}

export interface WorkspaceDiffRequest {
  projectDir: string;
  conversationId?: string;
}

export interface ChatFacet {
  /** Resolves once the turn is accepted. Its content arrives as events. */
  send(conversationId: string, text: string, options: ChatSendOptions, control: ChatSendControl): Promise<ChatMessage>;
  abort(conversationId: string): Promise<void>;
  listConversations(signal?: AbortSignal): Promise<Conversation[]>;
  /** A limit of 0 reads the whole history. */
  getMessages(conversationId: string, limit?: number): Promise<ChatMessage[]>;
  getHistoryPage(conversationId: string, page: { cursor: string | null; limit: number }): Promise<ChatHistoryPage>;
  createConversation(conversation: NewConversation): Promise<Conversation>;
  deleteConversation(conversationId: string): Promise<void>;
  renameConversation(conversationId: string, title: string): Promise<void>;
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
export interface CronFacet {
  /** Newest first. */
  list(): Promise<CronTask[]>;
  create(task: CronTaskInput): Promise<CronTask>;
  update(taskId: string, patch: CronTaskPatch): Promise<CronTask>;
  remove(taskId: string): Promise<void>;
  annotate(taskId: string, meta: { scope: CronScope; source: CronSource }): Promise<CronTask>;
  runNow(taskId: string): Promise<void>;
  /** Newest first. Omit `taskId` to list the runs of all tasks. */
  listRuns(taskId?: string, limit?: number): Promise<CronRun[]>;
  /** Returns the runs in progress as turns of their conversations. */
  openTurns(): OpenTurn[];
}

/** These facets are identical to the bridge operations. */
export type SkillsFacet = Operations['skills'];
export type ExpertsFacet = Operations['experts'];
export type MemoryFacet = Operations['memory'];

/** Runs chat turns, on either the local agent or the cloud agent. */
export interface AgentFramework {
  readonly id: FrameworkId;
  readonly label: string;
  readonly chat: ChatFacet;
  readonly approvals: ApprovalsFacet;
  readonly askUser: AskUserFacet;
  readonly cron: CronFacet;
  readonly skills: SkillsFacet;
  readonly experts: ExpertsFacet;
  readonly memory: MemoryFacet;
  /** Safe to call while already connected. */
  connect(): Promise<void>;
  disconnect(): Promise<void>;
  health(): Promise<FrameworkHealth>;
  hasActiveRun(): boolean;
  /** Deletes a removed workspace's conversations and detaches its scheduled tasks. */
  forgetWorkspace(workspaceId: string): Promise<void>;
}
