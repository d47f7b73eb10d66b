import type { ChatHistoryPage } from '#shared/chat/chat';

/** Paging state of a conversation's history. */
export interface HistoryPagingState {
  /** Cursor of the next older page. */
  cursor: string | null;
  hasMore: boolean;
  /** An older page is loading. */
  loading: boolean;
  /** The error of the last request for an older page. */
  error?: string;
  /** How many older pages were loaded without the user asking, since paging last started. */
  silentPages: number;
  /** Whether the newest page has set the cursor. */
  initialized: boolean;
  /** The whole history was read at once, so there are no pages. */
  fullLoad: boolean;
  /** The whole history was read for the task panel. */
  panelLoaded: boolean;
  /** Incremented when paging restarts, which invalidates pending requests. */
  epoch: number;
}

export function createHistoryPagingState(epoch = 0): HistoryPagingState {
  return {
    cursor: null,
    hasMore: false,
    loading: false,
    silentPages: 0,
    initialized: false,
    fullLoad: false,
    panelLoaded: false,
    epoch,
  };
}

export function resetHistoryPagingState({ epoch }: HistoryPagingState): HistoryPagingState {
  return createHistoryPagingState(epoch + 1);
}

/** Returns the state after the newest page has loaded. An existing cursor is kept unless `resetCursor` is set. */
export function applyHeadPage(
  state: HistoryPagingState,
  { nextCursor, hasMore }: Pick<ChatHistoryPage, 'nextCursor' | 'hasMore'>,
  { fullLoad = false, resetCursor = false } = {},
): HistoryPagingState {
  const idle = { ...state, loading: false, error: undefined };
  if (state.initialized && !fullLoad && !resetCursor) return idle;
  const cursor = fullLoad ? null : nextCursor;
  return { ...idle, cursor, hasMore: hasMore && cursor !== null, silentPages: 0, initialized: true, fullLoad };
}

/** An empty page ends the paging, and so does one that leads nowhere. */
export function applyOlderPage(state: HistoryPagingState, page: ChatHistoryPage, silent: boolean): HistoryPagingState {
  const cursor = page.messages.length > 0 && page.nextCursor !== state.cursor ? page.nextCursor : null;
  const silentPages = state.silentPages + Number(silent);
  return { ...state, loading: false, cursor, hasMore: page.hasMore && cursor !== null, silentPages };
}
