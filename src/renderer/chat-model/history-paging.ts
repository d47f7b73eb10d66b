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
  /** Whether the newest page has set the cursor. */
  initialized: boolean;
  /** Incremented when paging restarts, which invalidates pending requests. */
  epoch: number;
}

/** Returns the state after the newest page has loaded. An existing cursor is kept unless `resetCursor` is set. */
export function applyHeadPage(
  state: HistoryPagingState,
  page: Pick<ChatHistoryPage, 'nextCursor' | 'hasMore'>,
  options: { resetCursor?: boolean } = {},
): HistoryPagingState {
  if (state.initialized && !options.resetCursor) return { ...state, loading: false, error: undefined };
  return { epoch: state.epoch, cursor: page.nextCursor, hasMore: page.hasMore, loading: false, initialized: true };
}
