import type {
  ChatMessage,
  ChatSendOptions,
  Conversation,
  ConversationChangedPush,
  ConversationListing,
  DeleteConversationsResult,
  DevuMode,
  ChatHistoryPage,
  HistoryPageRequest,
  HistoryView,
  OpenTurn,
} from '../chat/chat.ts';
import type { ChatStreamEvent, WorkspaceDiffEvent, WorkspaceDiffWatch } from '../chat/events.ts';
import type { PermissionProfile } from '../chat/permission.ts';
import type {
  ChatSearchProgress,
  ChatSearchRequest,
  ChatSearchResult,
  ChatSearchWarmRequest,
  ChatSearchWarmResult,
} from '../chat/search.ts';
import type { TopicSyncPush } from '../chat/topic-sync.ts';
import type { ExpertType } from '../skills/experts.ts';
import { operation, push } from './define.ts';
import type { FolderOwner } from './files.ts';

export const chat = {
  send: operation<(conversationId: string, text: string, options: ChatSendOptions) => Promise<ChatMessage>>(),
  listOpenTurns: operation<() => Promise<OpenTurn[]>>(),
  abort: operation<(conversationId: string, workspaceId?: string) => Promise<void>>(),
  /** With ids, reads only those of the local conversations, and doesn't count 本地 as read. That takes only a moment. */
  listConversations: operation<(localIds?: string[]) => Promise<ConversationListing>>(),
  /** A limit of 0 returns the whole history. */
  getMessages:
    operation<
      (conversationId: string, limit?: number, workspaceId?: string, view?: HistoryView) => Promise<ChatMessage[]>
    >(),
  getHistoryPage:
    operation<(conversationId: string, page: HistoryPageRequest, workspaceId?: string) => Promise<ChatHistoryPage>>(),
  createConversation:
    operation<
      (
        title: string | undefined,
        workspaceId: string | undefined,
        devuMode: DevuMode,
        expertId?: string,
        expertType?: ExpertType,
      ) => Promise<Conversation>
    >(),
  renameConversation: operation<(conversationId: string, title: string, workspaceId?: string) => Promise<void>>(),
  deleteConversation: operation<(conversationId: string, workspaceId?: string) => Promise<void>>(),
  deleteConversations:
    operation<(items: { id: string; workspaceId?: string }[]) => Promise<DeleteConversationsResult>>(),
  /** Tells the user's other devices that the conversation was read. Resolves to undefined if that failed. */
  markTopicRead: operation<(conversationId: string) => Promise<{ convId: string; seq?: number } | undefined>>(),
  /** Tells the user's other devices the conversation's permission profile. */
  updateTopicProperty: operation<(conversationId: string, profile: PermissionProfile) => Promise<void>>(),
  /** A new search or warm-up cancels the running one. */
  searchMessages: operation<(request: ChatSearchRequest) => Promise<ChatSearchResult>>(),
  cancelMessageSearch: operation<(requestId: string) => Promise<void>>(),
  /** Reads the newest conversations ahead of a search. */
  warmMessageSearch: operation<(request: ChatSearchWarmRequest) => Promise<ChatSearchWarmResult>>(),
  /** Returns the changes in a conversation's folder, in the agent's format. */
  getWorkspaceDiff: operation<(owner: FolderOwner) => Promise<Record<string, unknown>>>(),
  watchWorkspaceDiff: operation<(owner: FolderOwner) => Promise<WorkspaceDiffWatch>>(),
  unwatchWorkspaceDiff: operation<(watchId: string) => Promise<void>>(),

  stream: push<ChatStreamEvent>(),
  changed: push<ConversationChangedPush>(),
  searchProgress: push<ChatSearchProgress>(),
  topicSync: push<TopicSyncPush>(),
  workspaceDiff: push<WorkspaceDiffEvent>(),
  /** The user clicked a desktop notification. The payload is the id of the conversation to open. */
  openRequested: push<string>(),
};
