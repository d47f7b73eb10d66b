import { shallow } from 'zustand/shallow';
import type { Conversation } from '#shared/chat/chat';
import { preferConversationTitle } from '#shared/chat/message-order';
import { errorMessage } from '#shared/lib/errors';
import { isRunActive } from '../chat-model/run.ts';
import type { AppState } from './app-store.ts';
import type { StoreContext } from './context.ts';
import { withBinding } from './conversation-bindings.ts';

/** A recently active conversation is dropped once this many consecutive list responses omit it. */
const MISSING_ROUNDS_BEFORE_DROP = 3;
const RECENTLY_ACTIVE_MS = 10 * 60_000;

export interface ConversationListSlice {
  conversations: Conversation[];
  /** While false, a conversation that is missing from the list may still exist. */
  conversationsLoaded: boolean;
  /** Never rejects. On failure the current rows are kept. */
  refreshConversations(): Promise<void>;
}

export function createConversationListSlice(context: StoreContext): ConversationListSlice {
  const { zarn, get, set, user, bindings, stagedConversations, deletedIds, warn } = context;
  const refresh = user.own((): { running?: Promise<void>; isOutdated: boolean } => ({ isOutdated: false }));
  const missingRounds = user.own(() => new Map<string, number>());

  zarn.chat.onChanged(({ conversationId, cron }) => {
    void get().refreshConversations();
    // The prompt of a scheduled task is not streamed, so read it from history.
    if (cron && get().activeConversationId === conversationId) void get().refreshConversationMessages(conversationId);
  });

  async function readList(): Promise<void> {
    const { signal } = user;
    void get().restorePermissionProfiles();
    try {
      const [{ conversations: listed }] = await Promise.all([zarn.chat.listConversations(), get().refreshWorkspaces()]);
      if (signal.aborted) return;
      const isShown = ({ id }: Conversation) => !deletedIds().has(id) && !stagedConversations().has(id);
      const conversations = mergeConversations(listed.filter(isShown));
      set({ conversations, conversationsLoaded: true });
    } catch (error) {
      if (signal.aborted) return;
      if (get().conversations.length === 0) set({ conversationsLoaded: false });
      warn(`会话列表加载失败，将在框架就绪后重试：${errorMessage(error) || '未知错误'}`);
    }
  }

  /** Preserves the identity of unchanged rows, and of the list if nothing changed. */
  function mergeConversations(listed: Conversation[]): Conversation[] {
    const { conversations, workspaces, workspacesLoaded } = get();
    // An agent that has just started may return an empty list.
    if (listed.length === 0) return conversations;
    const shown = new Map(conversations.map((row) => [row.id, row]));
    const workspaceIds = workspacesLoaded ? new Set(workspaces.map(({ id }) => id)) : undefined;
    const merged = listed.map((row) => {
      const known = shown.get(row.id);
      shown.delete(row.id);
      missingRounds().delete(row.id);
      const title = preferConversationTitle(row.title, known?.title, row.id);
      const updatedAt = Math.max(row.updatedAt, known?.updatedAt ?? 0);
      const next = withBinding({ ...row, title, updatedAt }, bindings().of(row.id));
      if (next.workspaceId && workspaceIds?.has(next.workspaceId) === false) next.workspaceId = undefined;
      return known && shallow(known, next) ? known : next;
    });
    const all = [...[...shown.values()].filter(shouldKeepUnlisted), ...merged];
    return shallow(conversations, all) ? conversations : all;
  }

  /** A new conversation takes a moment to appear in the agent's list. */
  function shouldKeepUnlisted({ id, updatedAt }: Conversation): boolean {
    const rounds = (missingRounds().get(id) ?? 0) + 1;
    const isKept = rounds < MISSING_ROUNDS_BEFORE_DROP && Date.now() - updatedAt < RECENTLY_ACTIVE_MS;
    if (isKept) missingRounds().set(id, rounds);
    else missingRounds().delete(id);
    return isKept;
  }

  return {
    conversations: [],
    conversationsLoaded: false,
    refreshConversations() {
      const state = refresh();
      // A request that is already running may miss this change, so read again afterwards.
      state.isOutdated = true;
      state.running ??= (async () => {
        while (state.isOutdated) {
          state.isOutdated = false;
          await readList();
        }
        state.running = undefined;
      })();
      return state.running;
    },
  };
}

/** Whether the chat page should close because its conversation is no longer listed. */
export function shouldLeaveChatAfterMissingConversation(state: AppState, conversationId: string): boolean {
  if (!state.conversationsLoaded || isRunActive(state.runs[conversationId])) return false;
  return !state.conversations.some((row) => row.id === conversationId);
}
