export interface HistoryPagingState {
  /** Cursor of the next older page. */
  cursor: string | null;
  hasMore: boolean;
  loading: boolean;
  error?: string;
  silentPages: number;
  initialized: boolean;
  fullLoad: boolean;
  epoch: number;
}

/** The paging state after the newest page was read. */
export declare function applyHeadPage(
  state: HistoryPagingState,
  page: { nextCursor: string | null; hasMore: boolean },
  options?: { fullLoad?: boolean; resetCursor?: boolean },
): HistoryPagingState;
