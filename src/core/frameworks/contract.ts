import type { ChatMessage, ChatSendOptions, Conversation, DevuMode, HistoryPage } from '#shared/chat';
import type { FrameworkEvent } from '#shared/events';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/questions';
import type { FrameworkHealth, FrameworkId } from '#shared/runtime';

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

export interface ChatFacet {
  /** Answers once the turn was accepted; its content arrives as events. */
  send(
    conversationId: string,
    text: string,
    options: ChatSendOptions,
    control: ChatSendControl,
  ): Promise<ChatMessage>;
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
}

export interface ApprovalsFacet {
  list(): ApprovalRequest[];
  resolve(approvalId: string, optionLabel: string): Promise<void>;
}

export interface AskUserFacet {
  list(): AskUserPrompt[];
  resolve(promptId: string, answers: AskUserAnswer[]): Promise<void>;
}

/** What runs a chat turn: the agent on this computer or the one in the cloud. */
export interface AgentFramework {
  readonly id: FrameworkId;
  readonly label: string;
  readonly chat: ChatFacet;
  readonly approvals: ApprovalsFacet;
  readonly askUser: AskUserFacet;
  /** May be called again while connected. */
  connect(): Promise<void>;
  disconnect(): Promise<void>;
  health(): Promise<FrameworkHealth>;
  hasActiveRun(): boolean;
}
