import type { ChatMessage, ChatHistoryPage } from '#shared/chat/chat';
import type { ChatStreamEvent } from '#shared/chat/events';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { applyHeadPage, type HistoryPagingState } from '../chat-model/history-paging.ts';
import { baseMessageId } from '../chat-model/message-ids.ts';
import {
  conversationMessagesUnchanged,
  mergeConversationMessages,
  resolvePreviousRunSnapshot,
  upsertAssistantInConversation,
} from '../chat-model/message-list.ts';
import { reconcileRunWithHistory, rebuildJoinedRun } from '../chat-model/run-history.ts';
import { isRunActive } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';

const HEAD_PAGE_RECORDS = 100;
const OLDER_PAGE_RECORDS = 200;
const HISTORY_BATCH_MAX_PAGES = 10;

const INITIAL_PAGING: HistoryPagingState = {
  cursor: null,
  hasMore: false,
  loading: false,
  initialized: false,
  epoch: 0,
};

export interface HistorySlice {
  /** The loaded messages of each conversation, oldest first. */
  messages: Record<string, ChatMessage[]>;
  historyPaging: Record<string, HistoryPagingState>;
  /** Loads the latest turns. Never rejects; on failure the current messages are kept. */
  refreshConversationMessages(conversationId: string): Promise<void>;
  /** Loads the turns before the oldest loaded one. Errors are reported in `historyPaging`. */
  loadOlderMessages(conversationId: string): Promise<void>;
}

export function createHistorySlice(context: StoreContext): HistorySlice {
  const { zarn, get, set, user, runs, bindings, deletedIds, heldEvents, warn } = context;
  const refreshes = user.own(() => new Map<string, Promise<void>>());

  /** Reads older pages until the batch contains a user message, so that no answer appears without its question. */
  async function readHistoryBatch(
    conversationId: string,
    startCursor: string | null,
    limit: number,
    stopAtIds: ReadonlySet<string> = new Set(),
    onFirstPage?: () => void,
  ): Promise<ChatHistoryPage> {
    const { workspaceId } = bindings().of(conversationId);
    const isReached = (message: ChatMessage) => message.role === 'user' || stopAtIds.has(baseMessageId(message.id));
    let messages: ChatMessage[] = [];
    let cursor = startCursor;
    for (let read = 1; ; read += 1) {
      const page = await zarn.chat.getHistoryPage(conversationId, { cursor, limit }, workspaceId);
      if (read === 1) onFirstPage?.();
      messages = [...page.messages, ...messages];
      const isEnd = !page.hasMore || page.nextCursor === null || page.nextCursor === cursor;
      if (isEnd || read === HISTORY_BATCH_MAX_PAGES || page.messages.some(isReached)) return { ...page, messages };
      cursor = page.nextCursor;
    }
  }

  async function readHead(conversationId: string): Promise<void> {
    const { signal } = user;
    let release = () => {};
    try {
      const known = new Set((get().messages[conversationId] ?? []).map((message) => baseMessageId(message.id)));
      const page = await readHistoryBatch(conversationId, null, HEAD_PAGE_RECORDS, known, () => {
        release = holdJoinedRun(conversationId);
      });
      if (!signal.aborted && !deletedIds().has(conversationId)) applyHead(conversationId, page);
    } catch (error) {
      if (!signal.aborted) warn(`对话历史加载失败，将在框架就绪后重试：${errorMessage(error) || '未知错误'}`);
    } finally {
      release();
    }
  }

  /**
   * Buffers the events that arrive after the newest page, so that they are applied after the run is rebuilt from
   * history. Returns a function that releases them.
   */
  function holdJoinedRun(conversationId: string): () => void {
    const { signal } = user;
    const held = heldEvents();
    const run = get().runs[conversationId];
    if (!isRunActive(run) || !run.joinedMidway || held.has(conversationId)) return () => {};
    get().flushStream();
    const events: ChatStreamEvent[] = [];
    held.set(conversationId, events);
    return () => {
      held.delete(conversationId);
      if (!signal.aborted) for (const event of events) get().handleStreamEvent(event);
    };
  }

  function applyHead(conversationId: string, page: ChatHistoryPage): void {
    const shown = get().messages[conversationId] ?? [];
    if (page.messages.length === 0 && shown.length > 0) return;
    const run = get().runs[conversationId];
    const answer = resolvePreviousRunSnapshot(run, shown);
    const messages = mergeConversationMessages(
      answer ? upsertAssistantInConversation(shown, answer) : shown,
      page.messages,
    );
    const shownIds = new Set(shown.map((message) => message.id));
    const hasGap = !page.messages.some((message) => shownIds.has(message.id));
    // If the page does not overlap the loaded messages, restart paging from it and ignore any pending older page.
    setPaging(conversationId, (state) =>
      applyHeadPage(hasGap ? { ...state, epoch: state.epoch + 1 } : state, page, { resetCursor: hasGap }),
    );
    setMessages(conversationId, messages);
    runs.change(conversationId, reconcileRunWithHistory(rebuildJoinedRun(run, messages), messages));
  }

  async function loadOlderMessages(conversationId: string): Promise<void> {
    const paging = get().historyPaging[conversationId];
    if (!paging?.hasMore || paging.loading || paging.cursor === null) return;
    const { signal } = user;
    const isCurrent = () => !signal.aborted && get().historyPaging[conversationId]?.epoch === paging.epoch;
    setPaging(conversationId, (state) => ({ ...state, loading: true, error: undefined }));
    try {
      const page = await readHistoryBatch(conversationId, paging.cursor, OLDER_PAGE_RECORDS);
      if (!isCurrent()) return;
      const isEnd = page.messages.length === 0;
      const shown = get().messages[conversationId] ?? [];
      setMessages(conversationId, mergeConversationMessages(shown, page.messages));
      setPaging(conversationId, (state) => ({
        ...state,
        loading: false,
        cursor: isEnd ? null : page.nextCursor,
        hasMore: !isEnd && page.hasMore,
      }));
    } catch (error) {
      if (!isCurrent()) return;
      // The history was rewritten and the cursor is invalid, so restart from the latest turn.
      if (errorCode(error) === 'FRAMEWORK_INVALID_HISTORY_CURSOR') {
        setPaging(conversationId, ({ epoch }) => ({ ...INITIAL_PAGING, epoch: epoch + 1 }));
        return get().refreshConversationMessages(conversationId);
      }
      setPaging(conversationId, (state) => ({
        ...state,
        loading: false,
        error: errorMessage(error) || '历史加载失败',
      }));
    }
  }

  function setPaging(conversationId: string, change: (state: HistoryPagingState) => HistoryPagingState): void {
    set(({ historyPaging }) => ({
      historyPaging: { ...historyPaging, [conversationId]: change(historyPaging[conversationId] ?? INITIAL_PAGING) },
    }));
  }

  function setMessages(conversationId: string, next: ChatMessage[]): void {
    const shown = get().messages[conversationId];
    if (shown && conversationMessagesUnchanged(shown, next)) return;
    set(({ messages }) => ({ messages: { ...messages, [conversationId]: next } }));
  }

  return {
    messages: {},
    historyPaging: {},
    refreshConversationMessages(conversationId) {
      const running = refreshes();
      const refresh =
        running.get(conversationId) ?? readHead(conversationId).finally(() => running.delete(conversationId));
      running.set(conversationId, refresh);
      return refresh;
    },
    loadOlderMessages,
  };
}
