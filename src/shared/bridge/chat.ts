import type {
  ChatMessage,
  ChatSendOptions,
  Conversation,
  ConversationChangedPush,
  DeleteConversationsResult,
  DevuMode,
  HistoryPage,
  OpenTurn,
} from '../chat/chat.ts';
import type { ChatStreamEvent, WorkspaceDiffEvent, WorkspaceDiffWatch } from '../chat/events.ts';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '../chat/questions.ts';
import type { FolderOwner } from './files.ts';

export interface ChatOperations {
  send(conversationId: string, text: string, options: ChatSendOptions): Promise<ChatMessage>;
  listOpenTurns(): Promise<OpenTurn[]>;
  abort(conversationId: string, workspaceId?: string): Promise<void>;
  listConversations(): Promise<Conversation[]>;
  /** A limit of 0 asks for the whole history. */
  getMessages(conversationId: string, limit?: number, workspaceId?: string): Promise<ChatMessage[]>;
  getHistoryPage(
    conversationId: string,
    page: { cursor: string | null; limit: number },
    workspaceId?: string,
  ): Promise<HistoryPage>;
  createConversation(
    title: string | undefined,
    workspaceId: string | undefined,
    devuMode: DevuMode,
    expertId?: string,
  ): Promise<Conversation>;
  renameConversation(conversationId: string, title: string, workspaceId?: string): Promise<void>;
  deleteConversation(conversationId: string, workspaceId?: string): Promise<void>;
  deleteConversations(items: { id: string; workspaceId?: string }[]): Promise<DeleteConversationsResult>;
  /** What changed in the folder of a conversation, in the agent's own words. */
  getWorkspaceDiff(owner: FolderOwner): Promise<Record<string, unknown>>;
  watchWorkspaceDiff(owner: FolderOwner): Promise<WorkspaceDiffWatch>;
  unwatchWorkspaceDiff(watchId: string): Promise<void>;
}

export interface ChatPushes {
  stream: ChatStreamEvent;
  changed: ConversationChangedPush;
  workspaceDiff: WorkspaceDiffEvent;
  /** The user wants to see this conversation: he has clicked on what the desktop told him of it. */
  openRequested: string;
}

export interface ApprovalsOperations {
  list(): Promise<ApprovalRequest[]>;
  resolve(approvalId: string, optionLabel: string): Promise<void>;
}

export interface AskUserOperations {
  list(): Promise<AskUserPrompt[]>;
  resolve(promptId: string, answers: AskUserAnswer[]): Promise<void>;
}
