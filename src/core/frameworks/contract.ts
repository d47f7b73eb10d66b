import type { FrameworkHealth, FrameworkId } from '#shared/agent/runtime';
import type { ExpertsOperations, MemoryOperations, SkillsOperations } from '#shared/bridge/agent';
import type { ChatMessage, ChatSendOptions, Conversation, DevuMode, HistoryPage, OpenTurn } from '#shared/chat/chat';
import type { FrameworkEvent, WorkspaceDiffWatch } from '#shared/chat/events';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import type { CronRun, CronScope, CronSource, CronTask, CronTaskInput, CronTaskPatch } from '#shared/cron/cron';

/** Where a framework reports what happens; it never learns who listens. */
export interface FrameworkEventSink {
  onEvent(event: FrameworkEvent): void;
  onHealthChange(health: FrameworkHealth): void;
}

/** The control of one send: its id is the turn's run id everywhere. */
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
  /** Answers once the turn was accepted; its content arrives as events. */
  send(conversationId: string, text: string, options: ChatSendOptions, control: ChatSendControl): Promise<ChatMessage>;
  abort(conversationId: string): Promise<void>;
  listConversations(signal?: AbortSignal): Promise<Conversation[]>;
  /** A limit of 0 reads the whole history. */
  getMessages(conversationId: string, limit?: number): Promise<ChatMessage[]>;
  getHistoryPage(conversationId: string, page: { cursor: string | null; limit: number }): Promise<HistoryPage>;
  createConversation(conversation: NewConversation): Promise<Conversation>;
  deleteConversation(conversationId: string): Promise<void>;
  renameConversation(conversationId: string, title: string): Promise<void>;
  /** The host folder bound to the conversation. */
  resolveConversationProjectDir(conversationId: string): Promise<string | undefined>;
  /** What changed in a folder, in the agent's own words. */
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
  /** The newest first. */
  list(): Promise<CronTask[]>;
  create(task: CronTaskInput): Promise<CronTask>;
  update(taskId: string, patch: CronTaskPatch): Promise<CronTask>;
  remove(taskId: string): Promise<void>;
  annotate(taskId: string, meta: { scope: CronScope; source: CronSource }): Promise<CronTask>;
  runNow(taskId: string): Promise<void>;
  /** The newest first; of all tasks when none is named. */
  listRuns(taskId?: string, limit?: number): Promise<CronRun[]>;
  /** The runs that go on now, as turns of their conversations. */
  openTurns(): OpenTurn[];
}

/** The window asks for the very same. */
export type SkillsFacet = SkillsOperations;
export type ExpertsFacet = ExpertsOperations;
export type MemoryFacet = MemoryOperations;

/** What runs a chat turn: the agent on this computer or the one in the cloud. */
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
  /** May be called again while connected. */
  connect(): Promise<void>;
  disconnect(): Promise<void>;
  health(): Promise<FrameworkHealth>;
  hasActiveRun(): boolean;
  /** The user has removed a workspace: its conversations go, and nothing works there any more. */
  forgetWorkspace(workspaceId: string): Promise<void>;
}
