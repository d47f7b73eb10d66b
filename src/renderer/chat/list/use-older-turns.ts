import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import type { HistoryPagingState } from '../../chat-model/history-paging.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { showToast, useAppStore } from '../../store/index.ts';
import { selectedRange } from '../../ui/selected-range.ts';

/** Older turns are requested within this distance of the top. */
const NEAR_TOP_PX = 1000;

/**
 * Loads older turns as the user scrolls near the top or selects the whole conversation, and preserves the scroll position
 * when they arrive.
 */
export function useOlderTurns(conversationId: string, view: RefObject<HTMLElement | null>, turns: ChatTurn[]) {
  const paging = useAppStore((state) => state.historyPaging[conversationId]);
  const loadOlderMessages = useAppStore((state) => state.loadOlderMessages);
  const firstId = useRef(turns[0]?.id);
  const fromBottom = useRef(0);

  useLayoutEffect(() => {
    const isLonger = turns.findIndex(({ id }) => id === firstId.current) > 0;
    firstId.current = turns[0]?.id;
    const list = view.current!;
    if (isLonger) list.scrollTo({ top: list.scrollHeight - fromBottom.current });
  }, [view, turns]);

  useEffect(() => {
    const list = view.current!;
    const checkPosition = () => {
      fromBottom.current = list.scrollHeight - list.scrollTop;
      if (shouldLoadOlder(list, paging)) void loadOlderMessages(conversationId);
    };
    // Every key in the composer moves its caret, which must not lay out the page.
    const checkSelection = () => selectedRange() && checkPosition();
    // The user may paste elsewhere without looking here again, so a part must not pass for the whole.
    const checkCopy = (event: ClipboardEvent) => {
      if (!paging?.hasMore || !isSelectedFromTop(list)) return;
      if (paging.error) return showToast('更早的消息加载失败，没有复制进去。请在对话开头重试', 5000);
      event.preventDefault();
      showToast('更早的消息还在加载，请稍后再复制');
    };
    checkPosition();
    const listening = new AbortController();
    const { signal } = listening;
    list.addEventListener('scroll', checkPosition, { passive: true, signal });
    document.addEventListener('selectionchange', checkSelection, { signal });
    // Before others prepare the selection.
    document.addEventListener('copy', checkCopy, { capture: true, signal });
    return () => listening.abort();
  });

  return { paging, retry: () => void loadOlderMessages(conversationId) };
}

function shouldLoadOlder(list: HTMLElement, paging: HistoryPagingState | undefined): boolean {
  if (!paging?.hasMore || paging.loading || paging.error) return false;
  return list.scrollTop < NEAR_TOP_PX || isSelectedFromTop(list);
}

/** Whether the selection begins before the first turn, as after Ctrl+A. */
function isSelectedFromTop(list: HTMLElement): boolean {
  return selectedRange()?.isPointInRange(list.firstElementChild!, 0) ?? false;
}
