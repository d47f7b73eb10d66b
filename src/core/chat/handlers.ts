import type { UserArea } from '#core/base';
import { requireWorkspaceRoot } from '#core/files';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { FolderOwner } from '#shared/bridge/files';
import { type SendDeps, createSend } from './send.ts';

/** Cancels the user's pending sends on sign-out, even those whose checks are still running. */
export function createTurnsArea({ sends, openTurns }: Pick<SendDeps, 'sends' | 'openTurns'>): UserArea {
  return {
    async enter() {},
    async leave() {
      sends.cancelAll();
      openTurns.clear();
    },
  };
}

export function createChatHandlers(deps: SendDeps): AreaHandlers<'chat'> {
  const { frameworks, sends, openTurns, workspaces } = deps;
  const chatOf = (conversationId: string) => frameworks.chatForConversation(conversationId);

  const diffRequest = async (owner: FolderOwner) => {
    const resolveConversationProjectDir = (id: string) => frameworks.resolveConversationProjectDir(id);
    const projectDir = await requireWorkspaceRoot({ workspaces, resolveConversationProjectDir }, owner);
    return { projectDir, conversationId: owner.conversationId };
  };

  return {
    send: createSend(deps),
    listOpenTurns: () => [...openTurns.values(), ...frameworks.scheduledTurns()],
    async abort(conversationId) {
      const hasPendingSend = sends.has(conversationId);
      const toAbort = sends.cancel(conversationId);
      if (!hasPendingSend) toAbort.push(frameworks.conversationFramework(conversationId));
      for (const framework of toAbort) await framework.chat.abort(conversationId);
    },
    listConversations: () => frameworks.listSidebarConversations(),
    getMessages: (conversationId, limit) => chatOf(conversationId).getMessages(conversationId, limit),
    getHistoryPage: (conversationId, page) => chatOf(conversationId).getHistoryPage(conversationId, page),
    async createConversation(title, workspaceId, devuMode) {
      const projectDir = await workspaces.resolveProjectDir(workspaceId);
      return frameworks.active().chat.createConversation({ title, workspaceId, projectDir, devuMode });
    },
    renameConversation: (conversationId, title) => chatOf(conversationId).renameConversation(conversationId, title),
    deleteConversation: (conversationId) => chatOf(conversationId).deleteConversation(conversationId),
    deleteConversations: (items) => frameworks.deleteConversations(items.map((item) => item.id)),
    getWorkspaceDiff: async (owner) => frameworks.active().chat.getWorkspaceDiff(await diffRequest(owner)),
    watchWorkspaceDiff: async (owner) => frameworks.active().chat.watchWorkspaceDiff(await diffRequest(owner)),
    unwatchWorkspaceDiff: (watchId) => frameworks.active().chat.unwatchWorkspaceDiff(watchId),
  };
}
