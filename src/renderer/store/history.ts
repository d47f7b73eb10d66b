import type { ChatMessage, ChatHistoryPage } from '#shared/chat/chat';
import type { ChatStreamEvent } from '#shared/chat/events';
import { isHistorySnapshotChangedError } from '#shared/chat/history-snapshot';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import {
  applyHeadPage,
  applyOlderPage,
  createHistoryPagingState,
  type HistoryPagingState,
  resetHistoryPagingState,
} from '../chat-model/history-paging.ts';
import { baseMessageId } from '../chat-model/message-ids.ts';
import { mergeConversationMessages, settleRun, withRunAnswer } from '../chat-model/message-list.ts';
import { artifactFileLabels } from '../chat-model/messages.ts';
import { MESSAGE_CLOCK_SLACK_MS, reconcileRunWithHistory, rebuildJoinedRun } from '../chat-model/run-history.ts';
import { type ChatRun, isRunActive } from '../chat-model/run.ts';
import { syncedTurnRenamer } from '../chat-model/synced-turns.ts';
import type { StoreContext } from './context.ts';
import { isTeamConversation } from './conversation-rows.ts';

const HEAD_PAGE_RECORDS = 100;
const OLDER_PAGE_RECORDS = 200;
const HISTORY_BATCH_MAX_PAGES = 10;
const QUESTION_RETRY_MS = 1000;
/** After that, the run's silence recovery reads the history. */
const QUESTION_WAIT_MS = 20_000;

export interface HistorySlice {
  /** The loaded messages of each conversation, oldest first. */
  messages: Record<string, ChatMessage[]>;
  historyPaging: Record<string, HistoryPagingState>;
  /** Loads the latest turns. Never rejects; on failure the current messages are kept. */
  refreshConversationMessages(conversationId: string): Promise<void>;
  /** For a change that was just announced, which a refresh that is already running may have missed. */
  rereadConversationMessages(conversationId: string): Promise<void>;
  /** Loads the turns before the oldest loaded one. Errors are reported in `historyPaging`. */
  loadOlderMessages(conversationId: string, options?: { silent?: boolean }): Promise<void>;
  /** Loads the whole history unless it is loaded already. Never rejects. */
  ensureFullConversationMessages(conversationId: string): Promise<void>;
}

export function createHistorySlice(context: StoreContext): HistorySlice {
  const { zarn, get, set, user, runs, bindings, deletedIds, heldEvents, findConversation, changeMessages, warn, info } =
    context;
  const refreshes = user.own(() => new Map<string, Promise<void>>());
  /** The conversations whose running turn has no question yet. */
  const questionWaits = user.own(() => new Set<string>());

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

  async function readWholeHistory(
    conversationId: string,
    teamTimeline: boolean,
    onRead: () => void,
  ): Promise<ChatHistoryPage> {
    const { workspaceId } = bindings().of(conversationId);
    const messages = await zarn.chat.getMessages(conversationId, 0, workspaceId, { teamTimeline });
    onRead();
    return { messages, nextCursor: null, hasMore: false };
  }

  /** Resolves to whether the history was read. */
  async function readHead(conversationId: string, isWholeWanted: boolean): Promise<boolean> {
    const { signal } = user;
    const isTeam = isTeamConversation(findConversation(conversationId));
    const fullLoad = isTeam || isWholeWanted;
    let release = () => {};
    const hold = () => void (release = holdJoinedRun(conversationId));
    try {
      const known = new Set((get().messages[conversationId] ?? []).map((message) => baseMessageId(message.id)));
      const page = await (fullLoad
        ? readWholeHistory(conversationId, isTeam, hold)
        : readHistoryBatch(conversationId, null, HEAD_PAGE_RECORDS, known, hold));
      if (signal.aborted || deletedIds().has(conversationId)) return false;
      applyHead(conversationId, page, { isTeam, fullLoad });
      return true;
    } catch (error) {
      if (!signal.aborted) warn(`对话历史加载失败，将在框架就绪后重试：${errorMessage(error) || '未知错误'}`);
      return false;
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
      // If history ended the run, a queued message may be on its way already, and its events are held for it.
      if (held.get(conversationId) === events) held.delete(conversationId);
      if (!signal.aborted) for (const event of events) get().handleStreamEvent(event);
    };
  }

  function applyHead(
    conversationId: string,
    page: ChatHistoryPage,
    { isTeam, fullLoad }: { isTeam: boolean; fullLoad: boolean },
  ): void {
    const shown = get().messages[conversationId] ?? [];
    if (page.messages.length === 0 && shown.length > 0) return;
    const local = withRunAnswer(shown, get().runs[conversationId]);
    const shownIds = new Set(shown.map((message) => baseMessageId(message.id)));
    const rename = syncedTurnRenamer(shown, page.messages);
    const hasGap = !page.messages.some((message) => shownIds.has(baseMessageId(rename(message).id)));
    // If the page does not overlap the loaded messages, restart paging from it and ignore any pending older page.
    setPaging(conversationId, (state) =>
      applyHeadPage(hasGap || fullLoad ? resetHistoryPagingState(state) : state, page, {
        fullLoad,
        resetCursor: hasGap,
      }),
    );
    const messages = get().applyCachedFilters(conversationId, mergeConversationMessages(local, page.messages));
    changeMessages(conversationId, () => messages);
    logFiles(conversationId, local, page.messages, messages);

    const run = rebuildJoinedRun(get().runs[conversationId], messages);
    const reconciled = reconcileRunWithHistory(run, messages, { backfillOutput: !isTeam });
    runs.change(conversationId, settleRun(reconciled, messages));
    if (lacksQuestion(run, messages)) rereadForQuestion(conversationId);
    get().onHistoryRead(conversationId);
  }

  /** A scheduled run is announced before the agent has stored its question, and may then be silent for long. */
  function rereadForQuestion(conversationId: string): void {
    const { signal } = user;
    const waits = questionWaits();
    if (waits.has(conversationId)) return;
    waits.add(conversationId);
    setTimeout(() => {
      waits.delete(conversationId);
      if (!signal.aborted) void refreshConversationMessages(conversationId);
    }, QUESTION_RETRY_MS);
  }

  /** Helps to find out where a file got lost between the stream and history. */
  function logFiles(
    conversationId: string,
    local: readonly ChatMessage[],
    fetched: ChatMessage[],
    merged: ChatMessage[],
  ): void {
    const [before, read, after] = [local, fetched, merged].map((list) => JSON.stringify(artifactFileLabels(list)));
    info(
      `[artifact-diag] refresh conv=${conversationId} prevFiles=${before} fetched=${fetched.length} fetchedFiles=${read} mergedFiles=${after}`,
    );
  }

  async function loadOlderMessages(conversationId: string, { silent = false } = {}): Promise<void> {
    const paging = get().historyPaging[conversationId];
    if (!paging?.hasMore || paging.loading || paging.cursor === null) return;
    const { signal } = user;
    const isCurrent = () => !signal.aborted && get().historyPaging[conversationId]?.epoch === paging.epoch;
    setPaging(conversationId, (state) => ({ ...state, loading: true, error: undefined }));
    try {
      const page = await readHistoryBatch(conversationId, paging.cursor, OLDER_PAGE_RECORDS);
      if (!isCurrent()) return;
      const merged = mergeConversationMessages(get().messages[conversationId] ?? [], page.messages);
      const messages = get().applyCachedFilters(conversationId, merged);
      changeMessages(conversationId, () => messages);
      setPaging(conversationId, (state) => applyOlderPage(state, page, silent));
    } catch (error) {
      if (!isCurrent()) return;
      // The history was rewritten and the cursor is invalid, so restart from the latest turn.
      if (errorCode(error) === 'FRAMEWORK_INVALID_HISTORY_CURSOR' || isHistorySnapshotChangedError(error)) {
        setPaging(conversationId, resetHistoryPagingState);
        return refreshConversationMessages(conversationId);
      }
      setPaging(conversationId, (state) => ({
        ...state,
        loading: false,
        error: friendlyIpcErrorMessage(error, '历史加载失败'),
      }));
    }
  }

  function setPaging(conversationId: string, change: (state: HistoryPagingState) => HistoryPagingState): void {
    set(({ historyPaging }) => ({
      historyPaging: {
        ...historyPaging,
        [conversationId]: change(historyPaging[conversationId] ?? createHistoryPagingState()),
      },
    }));
  }

  function refreshConversationMessages(conversationId: string): Promise<void> {
    const running = refreshes();
    const refresh =
      running.get(conversationId) ?? readHead(conversationId, false).then(() => void running.delete(conversationId));
    running.set(conversationId, refresh);
    return refresh;
  }

  async function rereadConversationMessages(conversationId: string): Promise<void> {
    const { signal } = user;
    await refreshes().get(conversationId);
    if (!signal.aborted) await refreshConversationMessages(conversationId);
  }

  async function ensureFullConversationMessages(conversationId: string): Promise<void> {
    await refreshes().get(conversationId);
    const paging = get().historyPaging[conversationId];
    const isWhole = (paging?.initialized && !paging.hasMore) || (await readHead(conversationId, true));
    if (isWhole) setPaging(conversationId, (state) => ({ ...state, panelLoaded: true }));
  }

  return {
    messages: {},
    historyPaging: {},
    refreshConversationMessages,
    rereadConversationMessages,
    loadOlderMessages,
    ensureFullConversationMessages,
  };
}

function lacksQuestion(run: ChatRun | undefined, messages: readonly ChatMessage[]): boolean {
  if (!isRunActive(run) || !run.joinedMidway || Date.now() - run.startedAt > QUESTION_WAIT_MS) return false;
  const { userMessageId, startedAt } = run;
  return !messages.some(
    ({ id, role, createdAt }) =>
      id === userMessageId || (role === 'user' && createdAt > startedAt - MESSAGE_CLOCK_SLACK_MS),
  );
}
