import type { Conversation, DeleteConversationsResult } from '#shared/chat/chat';
import { envOfConversation, isCloudMainTopicConversation } from '#shared/chat/conversation-ids';
import { TITLE_LENGTH } from '#shared/chat/titles';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';
import { isUserSelectableWorkspace } from './workspace-choice.ts';

const MAIN_TOPIC_UNDELETABLE = '主话题不可删除';

export interface ConversationsSlice {
  /** The conversation on screen. Undefined while a new task is being written. */
  activeConversationId?: string;
  /** Opened conversations whose latest turns are still loading. */
  historySyncing: Record<string, true>;
  /**
   * Resolves to false if the conversation is gone, or if the user navigated away in the meantime. Its folder may be
   * missing: only a new question needs that.
   */
  openConversation(conversationId: string): Promise<boolean>;
  /** Clears the active conversation. With an id, only if that one is active. */
  clearActiveConversation(conversationId?: string): void;
  /** The chat page calls this once it shows the conversation. */
  markChatPageMounted(conversationId: string, measurePage?: () => Record<string, number>): void;
  /** A new task is local unless `keepEnvironment` is set. */
  beginNewConversation(options?: { keepEnvironment?: boolean }): void;
  /** Changes only the row; the expert itself is loaded by the core. Without an id, unbinds the expert. */
  setConversationExpert(
    conversationId: string,
    expertId?: string,
    expertType?: Conversation['expertType'],
    teamName?: string,
  ): void;
  renameConversation(conversationId: string, title: string): Promise<void>;
  deleteConversation(conversationId: string): Promise<void>;
  deleteConversations(conversationIds: string[]): Promise<DeleteConversationsResult>;
  /** Removes all local state of a conversation that was deleted in the core. */
  applyDeletedConversationLocal(conversationId: string): void;
  /** Lets a feature's store drop what it holds for a deleted conversation. `wasAsked` is false if the user had no say. */
  onConversationDeleted(listener: (conversationId: string, wasAsked: boolean) => void): void;
}

export function createConversationsSlice(context: StoreContext): ConversationsSlice {
  const {
    zarn,
    get,
    set,
    user,
    bindings,
    bindConversation,
    deletedIds,
    deletingIds,
    newTitles,
    turnOutcomes,
    saveUnsentTexts,
    timing,
  } = context;
  /** Aborted on navigation, so that a slow change of the environment cannot reopen a conversation the user has left. */
  let navigation = new AbortController();
  /** The conversation that was opened last, or is being opened. */
  let openingId: string | undefined;
  const deletionListeners: ((conversationId: string, wasAsked: boolean) => void)[] = [];

  function beginNavigation(): AbortSignal {
    navigation.abort();
    navigation = new AbortController();
    return AbortSignal.any([navigation.signal, user.signal]);
  }

  const findRow = (conversationId: string) => get().conversations.find((row) => row.id === conversationId);

  async function openConversation(conversationId: string): Promise<boolean> {
    const signal = beginNavigation();
    openingId = conversationId;
    const settle = () => timing.markChatUiReady(conversationId, 'content-settled');
    if (conversationId in get().stagedConversations) {
      // It has no history yet.
      set({ activeConversationId: conversationId });
      settle();
      return true;
    }
    timing.startSwitchTiming(conversationId, () => ({ messages: get().messages[conversationId]?.length }));
    const row = findRow(conversationId);
    const isGone = deletedIds().has(conversationId) || (get().conversationsLoaded && !row);
    if (!isGone && row) await enterEnvironmentOf(row);
    if (isGone || signal.aborted) {
      settle();
      return false;
    }

    const { unread, failed } = bindings().of(conversationId);
    if (unread || failed) bindConversation(conversationId, { unread: undefined, failed: undefined });
    set(({ historySyncing }) => ({
      activeConversationId: conversationId,
      historySyncing: { ...historySyncing, [conversationId]: true },
    }));
    zarn.chat.markTopicRead(conversationId).catch(() => undefined);
    timing.markSwitchTiming('activated');
    void get()
      .refreshConversationMessages(conversationId)
      .then(() => {
        set(({ historySyncing }) => ({ historySyncing: without(historySyncing, conversationId) }));
        timing.markSwitchTiming('history-loaded');
        settle();
      });
    if (row?.workspaceId) get().setWorkspace(row.workspaceId);
    return true;
  }

  async function enterEnvironmentOf(row: Conversation): Promise<void> {
    const target = envOfConversation(row);
    const { environment, pendingEnvironment = environment, enterEnvironment } = get();
    // A failed switch doesn't keep the user from reading the conversation.
    if (pendingEnvironment !== target) await enterEnvironment(target, 'session');
  }

  function clearActiveConversation(conversationId = get().activeConversationId): void {
    if (conversationId) timing.resetChatUi(conversationId);
    const isActive = conversationId === get().activeConversationId;
    // The user may leave it, or delete it, before it is open.
    if (isActive || conversationId === openingId) beginNavigation();
    if (!isActive) return;
    set(({ historySyncing }) => ({
      activeConversationId: undefined,
      historySyncing: without(historySyncing, conversationId ?? ''),
    }));
  }

  function beginNewConversation({ keepEnvironment = false } = {}): void {
    clearActiveConversation();
    if (!keepEnvironment) void get().setEnvironment('本地');
    // A folder created for one task must not be reused for the next, which has no project either.
    const { workspaces, selectedWorkspaceId } = get();
    const selected = workspaces.find(({ id }) => id === selectedWorkspaceId);
    if (selected && !isUserSelectableWorkspace(selected)) get().setWorkspace(undefined);
  }

  const setConversationExpert: ConversationsSlice['setConversationExpert'] = (
    conversationId,
    expertId,
    expertType,
    teamName,
  ) => {
    const rebind = (row: Conversation): Conversation => ({
      ...row,
      wasTeam: row.wasTeam || expertType === 'team' || (!expertId && row.expertType === 'team') || undefined,
      lastExpertId: expertId || row.expertId || row.lastExpertId,
      expertId: expertId || undefined,
      expertType: expertId ? expertType : undefined,
      teamName: (expertId && teamName) || undefined,
      expertHandoff: undefined,
    });
    const { conversations, stagedConversations } = get();
    const staged = stagedConversations[conversationId];
    if (staged) set({ stagedConversations: { ...stagedConversations, [conversationId]: rebind(staged) } });
    set({ conversations: conversations.map((row) => (row.id === conversationId ? rebind(row) : row)) });
  };

  async function renameConversation(conversationId: string, title: string): Promise<void> {
    const name = title.trim().replace(/\s+/g, ' ');
    if (!name) throw new Error('任务名称不能为空');
    if (Array.from(name).length > TITLE_LENGTH) throw new Error(`任务名最多${TITLE_LENGTH}个字符`);
    const row = findRow(conversationId);
    if (!row) throw new Error('任务不存在或已被删除');
    if (isCloudMainTopicConversation(row)) throw new Error('主话题不可修改');
    await zarn.chat.renameConversation(conversationId, name, row.workspaceId);
    newTitles().set(conversationId, name);
    const renamed = (each: Conversation) =>
      each.id === conversationId ? { ...each, title: name, updatedAt: Date.now() } : each;
    set(({ conversations }) => ({ conversations: conversations.map(renamed) }));
  }

  async function deleteConversation(conversationId: string): Promise<void> {
    if (isCloudMainTopicConversation(findRow(conversationId))) throw new Error(MAIN_TOPIC_UNDELETABLE);
    get().invalidateConversationSend(conversationId);
    await whileDeleting([conversationId], async () => {
      await zarn.chat.deleteConversation(conversationId, findRow(conversationId)?.workspaceId);
      applyDeletedConversationLocal(conversationId);
    });
  }

  /** The cloud may report the deletion before the core does. */
  async function whileDeleting<T>(ids: string[], work: () => Promise<T>): Promise<T> {
    const deleting = deletingIds();
    for (const id of ids) deleting.add(id);
    try {
      return await work();
    } finally {
      for (const id of ids) deleting.delete(id);
    }
  }

  async function deleteConversations(conversationIds: string[]): Promise<DeleteConversationsResult> {
    const ids = [...new Set(conversationIds)];
    const mainTopics = ids.filter((id) => isCloudMainTopicConversation(findRow(id)));
    const refused = mainTopics.map((id) => ({ id, error: MAIN_TOPIC_UNDELETABLE }));
    const items = ids
      .filter((id) => !mainTopics.includes(id))
      .map((id) => ({ id, workspaceId: findRow(id)?.workspaceId }));
    if (items.length === 0) return { deletedIds: [], failed: refused };
    for (const { id } of items) get().invalidateConversationSend(id);
    return whileDeleting(ids, async () => {
      const result = await zarn.chat.deleteConversations(items);
      removeDeleted(result.deletedIds);
      return { ...result, failed: [...refused, ...result.failed] };
    });
  }

  const applyDeletedConversationLocal = (conversationId: string): void => removeDeleted([conversationId]);

  /** Changes the list once for all of them. Thousands of single changes would block the window for a minute. */
  function removeDeleted(ids: readonly string[]): void {
    for (const id of ids) {
      get().invalidateConversationSend(id);
      deletedIds().add(id);
      turnOutcomes.clearConversationRunOutcomes(id);
    }
    bindings().unbind(ids);
    for (const id of ids) {
      for (const listener of deletionListeners) listener(id, deletingIds().has(id));
      clearActiveConversation(id);
    }
    const deleted = new Set(ids);
    const rest = <T>(record: Record<string, T>) => ids.reduce((left, id) => without(left, id), record);
    set((state) => ({
      conversations: state.conversations.filter((row) => !deleted.has(row.id)),
      stagedConversations: rest(state.stagedConversations),
      messages: rest(state.messages),
      runs: rest(state.runs),
      historyPaging: rest(state.historyPaging),
      queuedSends: rest(state.queuedSends),
      sendingEntries: rest(state.sendingEntries),
      composerDrafts: rest(state.composerDrafts),
    }));
    saveUnsentTexts();
  }

  return {
    historySyncing: {},
    openConversation,
    clearActiveConversation,
    markChatPageMounted(conversationId, measurePage) {
      timing.measurePage = measurePage;
      timing.markChatUiReady(conversationId, 'page-mounted');
    },
    beginNewConversation,
    setConversationExpert,
    renameConversation,
    deleteConversation,
    deleteConversations,
    applyDeletedConversationLocal,
    onConversationDeleted: (listener) => void deletionListeners.push(listener),
  };
}
