import type { ChatHistoryPage } from '#shared/chat/chat';

/** How far back the window has read the history of a conversation. */
export interface HistoryPagingState {
  /** Cursor of the next older page. */
  cursor: string | null;
  hasMore: boolean;
  /** An older page is being read. */
  loading: boolean;
  /** Why the last older page could not be read. */
  error?: string;
  /** The newest page has set the cursor. */
  initialized: boolean;
  /** Grows when the way back has to be read anew. */
  epoch: number;
}

/** The state after the newest page was read: the way back that was already read stays. */
export function applyHeadPage(
  state: HistoryPagingState,
  page: Pick<ChatHistoryPage, 'nextCursor' | 'hasMore'>,
  options: { resetCursor?: boolean } = {},
): HistoryPagingState {
  if (state.initialized && !options.resetCursor) return { ...state, loading: false, error: undefined };
  return { epoch: state.epoch, cursor: page.nextCursor, hasMore: page.hasMore, loading: false, initialized: true };
}
