import type { UserArea } from '#core/base';
import { requireWorkspaceRoot } from '#core/files';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { FolderOwner } from '#shared/bridge/files';
import type { EventSinkDeps } from './event-sink.ts';
import type { SearchOperation } from './search/create-search.ts';
import { type SendDeps, createSend } from './send.ts';

type ChatHandlersDeps = SendDeps & Pick<EventSinkDeps, 'missed'>;

/** Cancels the user's pending sends on sign-out, even those whose checks are still running. */
export function createTurnsArea({ sends }: Pick<ChatHandlersDeps, 'sends'>): UserArea {
  return { leave: async () => sends.cancelAll() };
}

/**
 * Stops a conversation's turn. A send that is still pending fails with the reason. Without one, the user has stopped the
 * turn.
 */
export async function stopTurn(
  { frameworks, sends, turns }: Pick<ChatHandlersDeps, 'frameworks' | 'sends' | 'turns'>,
  conversationId: string,
  reason?: Error,
): Promise<void> {
  if (reason) for (const turn of turns.of(conversationId)) turn.stopReason = reason.message;
  const hasPendingSend = sends.has(conversationId);
  const toAbort = sends.cancel(conversationId, reason);
  if (!hasPendingSend) toAbort.push(frameworks.conversationFramework(conversationId).framework);
  for (const framework of toAbort) await framework.chat.abort(conversationId);
}

export function createChatHandlers(deps: ChatHandlersDeps): Omit<AreaHandlers<'chat'>, SearchOperation> {
  const { frameworks, turns, missed, workspaces } = deps;
  const chatOf = (conversationId: string) => frameworks.chatForConversation(conversationId);
  const localChat = () => frameworks.getDovrinFramework().chat;

  const diffRequest = async (owner: FolderOwner) => {
    const resolveConversationProjectDir = (id: string) => frameworks.resolveConversationProjectDir(id);
    const projectDir = await requireWorkspaceRoot({ workspaces, resolveConversationProjectDir }, owner);
    return { projectDir, conversationId: owner.conversationId };
  };

  return {
    send: createSend(deps),
    listOpenTurns: () => turns.list(),
    abort: (conversationId) => stopTurn(deps, conversationId),
    async listConversations(localIds) {
      const reading = frameworks.readConversationListing({ localIds });
      // What the window has missed may concern any task, so it comes with all of them.
      return localIds ? reading : missed.addTo(reading);
    },
    // Strict, because the window would take a partial history for the whole one.
    getMessages: (conversationId, limit, _workspaceId, view) =>
      chatOf(conversationId).getMessages(conversationId, limit, { teamTimeline: view?.teamTimeline, strict: true }),
    getHistoryPage: (conversationId, { cursor, limit, teamTimeline }) =>
      chatOf(conversationId).getHistoryPage(conversationId, { cursor, limit, teamTimeline, strict: true }),
    async createConversation(title, workspaceId, devuMode, expertId, expertType) {
      const projectDir = await workspaces.resolveProjectDir(workspaceId);
      const expert = { expertId, expertType };
      // Only local tasks have a workspace. The user may have opened a cloud task while its folder was being created.
      const framework = workspaceId ? frameworks.getDovrinFramework() : frameworks.active();
      return framework.chat.createConversation({ title, workspaceId, projectDir, devuMode, ...expert });
    },
    renameConversation: (conversationId, title) => chatOf(conversationId).renameConversation(conversationId, title),
    deleteConversation: (conversationId) => chatOf(conversationId).deleteConversation(conversationId),
    deleteConversations: (items) => frameworks.topics.deleteConversations(items.map((item) => item.id)),
    markTopicRead: (conversationId) => frameworks.topics.markTopicRead(conversationId),
    updateTopicProperty: (conversationId, profile) => frameworks.topics.updateTopicProperty(conversationId, profile),
    getWorkspaceDiff: async (owner) => localChat().getWorkspaceDiff(await diffRequest(owner)),
    watchWorkspaceDiff: async (owner) => localChat().watchWorkspaceDiff(await diffRequest(owner)),
    unwatchWorkspaceDiff: (watchId) => localChat().unwatchWorkspaceDiff(watchId),
  };
}
