import { createStore } from 'zustand/vanilla';
import type { ZarnApi } from '#shared/bridge/contract';
import {
  type ChatSearchHit,
  type ChatSearchProgress,
  type ChatSearchResult,
  compareSearchHits,
} from '#shared/chat/search';

export const SEARCH_PAGE_SIZE = 50;
const DEBOUNCE_MS = 300;
const SLOW_SEARCH_MS = 20_000;
const INTERRUPTED = '搜索已中断，请重试';

export interface SearchState {
  pending: boolean;
  error: string;
  isSlow: boolean;
  progress: { found: number; scanned: number; total: number };
  /** While the first page is pending, holds the hits found so far. */
  result?: ChatSearchResult;
}

type SearchBridge = Pick<ZarnApi['chat'], 'searchMessages' | 'cancelMessageSearch' | 'onSearchProgress'>;

interface Request {
  requestId: string;
  offset: number;
  isSent: boolean;
  timers: ReturnType<typeof setTimeout>[];
}

const IDLE: SearchState = { pending: false, error: '', isSlow: false, progress: { found: 0, scanned: 0, total: 0 } };

export const hitKey = ({ conversationId, messageId }: ChatSearchHit) => `${conversationId}\0${messageId}`;

/** Keeps the first hit of each message. */
function distinctHits(hits: ChatSearchHit[]): ChatSearchHit[] {
  const seen = new Set<string>();
  return hits.filter((hit) => !seen.has(hitKey(hit)) && seen.add(hitKey(hit)));
}

function mergeProgressHits(previous: ChatSearchHit[], incoming: ChatSearchHit[], limit: number): ChatSearchHit[] {
  return distinctHits([...previous, ...incoming])
    .sort(compareSearchHits)
    .slice(0, limit);
}

/** The requests of one search dialog. At most one is active; any other is cancelled in the core. */
export function createMessageSearch(chat: SearchBridge) {
  const store = createStore<SearchState>(() => IDLE);
  let input = { query: '', conversationIds: [] as string[] };
  let revision = 0;
  let active: Request | undefined;
  let isRefreshDeferred = false;
  let lastOffset = 0;
  let isStopped = false;

  function release(): void {
    active?.timers.forEach(clearTimeout);
    active = undefined;
  }

  function abandon(): void {
    if (active) chat.cancelMessageSearch(active.requestId).catch(() => undefined);
    isRefreshDeferred = false;
    release();
  }

  function start(offset: number): void {
    abandon();
    if (!input.query) return;
    const request: Request = { requestId: crypto.randomUUID(), offset, isSent: false, timers: [] };
    active = request;
    lastOffset = offset;
    isStopped = false;
    request.timers.push(
      setTimeout(() => void send(request), DEBOUNCE_MS),
      setTimeout(() => store.setState({ isSlow: true }), SLOW_SEARCH_MS),
    );
    const progress = { ...IDLE.progress, total: input.conversationIds.length };
    store.setState({ pending: true, error: '', isSlow: false, ...(offset === 0 && { progress }) });
  }

  async function send(request: Request): Promise<void> {
    const { requestId, offset } = request;
    request.isSent = true;
    const result = await chat
      .searchMessages({ ...input, requestId, offset, limit: SEARCH_PAGE_SIZE, clientRevision: String(revision) })
      .catch(() => undefined);
    if (active !== request) return;
    release();
    if (!result) return store.setState({ pending: false, error: '聊天记录暂时无法读取，请重试' });
    const shown = (offset > 0 && store.getState().result?.hits) || [];
    if (result.cancelled) store.setState({ pending: false, error: INTERRUPTED });
    else store.setState({ pending: false, result: { ...result, hits: distinctHits([...shown, ...result.hits]) } });
    if (isRefreshDeferred) refresh();
  }

  function applyProgress(batch: ChatSearchProgress): void {
    if (active?.requestId !== batch.requestId || active.offset > 0) return;
    const { hits, foundHits: found, scannedConversations: scanned, totalConversations: total } = batch;
    store.setState(({ result }) => ({
      progress: { found, scanned, total },
      ...(hits.length > 0 && {
        result: {
          hits: mergeProgressHits(result?.hits ?? [], hits, SEARCH_PAGE_SIZE),
          total: found,
          // Pages need the order of the complete result.
          nextOffset: null,
          failedConversationIds: result?.failedConversationIds ?? [],
          cancelled: false,
        },
      }),
    }));
  }

  /** Searches again from the first page, once a request that is in flight has landed. */
  function refresh(): void {
    if (active?.isSent) {
      isRefreshDeferred = true;
      return;
    }
    revision += 1;
    start(0);
  }

  return {
    store,
    /** Repeats the request that failed or was stopped. */
    retry(): void {
      if (store.getState().error && lastOffset > 0) start(lastOffset);
      else refresh();
    },
    /** Returns the function that closes the search. */
    open(): () => void {
      const unsubscribe = chat.onSearchProgress(applyProgress);
      return () => {
        unsubscribe();
        abandon();
      };
    },
    /**
     * Call it again when the tasks or their messages have changed. The same keyword is then searched again, unless the
     * user has stopped the search, or has loaded more pages, which would disappear.
     */
    search(query: string, conversationIds: string[]): void {
      const isNew = query !== input.query;
      input = { query, conversationIds };
      if (isNew) {
        store.setState(IDLE, true);
        start(0);
      } else if (!isStopped && lastOffset === 0) {
        refresh();
      }
    },
    loadMore(): void {
      const offset = store.getState().result?.nextOffset;
      if (offset) start(offset);
    },
    /** Keeps the hits found so far. */
    stop(): void {
      abandon();
      isStopped = true;
      store.setState({ pending: false, error: INTERRUPTED });
    },
  };
}

export type MessageSearch = ReturnType<typeof createMessageSearch>;
