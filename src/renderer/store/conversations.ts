import type { Conversation, DeleteConversationsResult } from '#shared/chat/chat';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';
import { isUserSelectableWorkspace } from './workspace-choice.ts';
import { isFolderMissing } from './workspace-folders.ts';

export const TITLE_LENGTH = 40;

export interface ConversationsSlice {
  /** The conversation on screen. Undefined while a new task is being written. */
  activeConversationId?: string;
  /** Opened conversations whose latest turns are still loading. */
  historySyncing: Record<string, true>;
  /** Resolves to false if the conversation or its folder is gone, or if the user navigated away in the meantime. */
  openConversation(conversationId: string): Promise<boolean>;
  /** Clears the active conversation. With an id, only if that one is active. */
  clearActiveConversation(conversationId?: string): void;
  beginNewConversation(): void;
  renameConversation(conversationId: string, title: string): Promise<void>;
  deleteConversation(conversationId: string): Promise<void>;
  deleteConversations(conversationIds: string[]): Promise<DeleteConversationsResult>;
  /** Removes all local state of a conversation that was deleted in the core. */
  applyDeletedConversationLocal(conversationId: string): void;
}

export function createConversationsSlice(context: StoreContext): ConversationsSlice {
  const {
    zarn,
    get,
    set,
    user,
    bindings,
    bindConversation,
    stagedConversations,
    deletedIds,
    turnOutcomes,
    saveUnsentTexts,
  } = context;
  /** Aborted on navigation, so that a slow folder check cannot reopen a conversation the user has left. */
  let navigation = new AbortController();

  function beginNavigation(): AbortSignal {
    navigation.abort();
    navigation = new AbortController();
    return AbortSignal.any([navigation.signal, user.signal]);
  }

  const findRow = (conversationId: string) => get().conversations.find((row) => row.id === conversationId);

  async function openConversation(conversationId: string): Promise<boolean> {
    const signal = beginNavigation();
    if (stagedConversations().has(conversationId)) {
      // It has no history yet.
      set({ activeConversationId: conversationId });
      return true;
    }
    const row = findRow(conversationId);
    if (deletedIds().has(conversationId) || (get().conversationsLoaded && !row)) return false;
    if (row?.workspaceId && (await isFolderMissing(context, row.workspaceId))) {
      if (!signal.aborted) showMissingFolder(conversationId, row.workspaceId);
      return false;
    }
    if (signal.aborted) return false;

    const { unread, failed } = bindings().of(conversationId);
    if (unread || failed) bindConversation(conversationId, { unread: undefined, failed: undefined });
    set(({ historySyncing }) => ({
      activeConversationId: conversationId,
      historySyncing: { ...historySyncing, [conversationId]: true },
    }));
    void get()
      .refreshConversationMessages(conversationId)
      .then(() => set(({ historySyncing }) => ({ historySyncing: without(historySyncing, conversationId) })));
    if (row?.workspaceId) get().setWorkspace(row.workspaceId);
    return true;
  }

  function showMissingFolder(conversationId: string, workspaceId: string): void {
    const name =
      get()
        .workspaces.find(({ id }) => id === workspaceId)
        ?.name.trim() || '该任务';
    set({ workspaceFolderMissing: { name, workspaceId } });
    clearActiveConversation(conversationId);
  }

  function clearActiveConversation(conversationId = get().activeConversationId): void {
    if (conversationId !== get().activeConversationId) return;
    beginNavigation();
    set({ activeConversationId: undefined });
  }

  function beginNewConversation(): void {
    clearActiveConversation();
    // A folder created for one task must not be reused for the next.
    const { workspaces, selectedWorkspaceId } = get();
    const selected = workspaces.find(({ id }) => id === selectedWorkspaceId);
    if (selected && !isUserSelectableWorkspace(selected)) {
      get().setWorkspace(workspaces.find(isUserSelectableWorkspace)?.id);
    }
  }

  async function renameConversation(conversationId: string, title: string): Promise<void> {
    const name = title.trim().replace(/\s+/g, ' ');
    if (!name) throw new Error('任务名称不能为空');
    if (name.length > TITLE_LENGTH) throw new Error(`任务名最多${TITLE_LENGTH}个字符`);
    const row = findRow(conversationId);
    if (!row) throw new Error('任务不存在或已被删除');
    await zarn.chat.renameConversation(conversationId, name, row.workspaceId);
    const renamed = (each: Conversation) =>
      each.id === conversationId ? { ...each, title: name, updatedAt: Date.now() } : each;
    set(({ conversations }) => ({ conversations: conversations.map(renamed) }));
  }

  async function deleteConversation(conversationId: string): Promise<void> {
    await zarn.chat.deleteConversation(conversationId, findRow(conversationId)?.workspaceId);
    applyDeletedConversationLocal(conversationId);
  }

  async function deleteConversations(conversationIds: string[]): Promise<DeleteConversationsResult> {
    const items = [...new Set(conversationIds)].map((id) => ({ id, workspaceId: findRow(id)?.workspaceId }));
    if (items.length === 0) return { deletedIds: [], failed: [] };
    const result = await zarn.chat.deleteConversations(items);
    for (const id of result.deletedIds) applyDeletedConversationLocal(id);
    return result;
  }

  function applyDeletedConversationLocal(conversationId: string): void {
    deletedIds().add(conversationId);
    stagedConversations().delete(conversationId);
    bindings().unbind(conversationId);
    turnOutcomes.clearConversationRunOutcomes(conversationId);
    clearActiveConversation(conversationId);
    set(({ conversations, messages, runs, historyPaging, queuedSends, composerDrafts }) => ({
      conversations: conversations.filter((row) => row.id !== conversationId),
      messages: without(messages, conversationId),
      runs: without(runs, conversationId),
      historyPaging: without(historyPaging, conversationId),
      queuedSends: without(queuedSends, conversationId),
      composerDrafts: without(composerDrafts, conversationId),
    }));
    saveUnsentTexts();
  }

  return {
    historySyncing: {},
    openConversation,
    clearActiveConversation,
    beginNewConversation,
    renameConversation,
    deleteConversation,
    deleteConversations,
    applyDeletedConversationLocal,
  };
}
