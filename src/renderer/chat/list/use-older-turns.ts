import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import type { HistoryPagingState } from '../../chat-model/history-paging.ts';
import type { ChatTurn } from '../../chat-model/turns.ts';
import { useAppStore } from '../../store/index.ts';

/** Older turns are requested within this distance of the top. */
const NEAR_TOP_PX = 1000;

/** Loads older turns as the user scrolls near the top, and preserves the scroll position when they arrive. */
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
    checkPosition();
    list.addEventListener('scroll', checkPosition, { passive: true });
    return () => list.removeEventListener('scroll', checkPosition);
  });

  return { paging, retry: () => void loadOlderMessages(conversationId) };
}

function shouldLoadOlder({ scrollTop }: HTMLElement, paging: HistoryPagingState | undefined): boolean {
  return scrollTop < NEAR_TOP_PX && paging !== undefined && paging.hasMore && !paging.loading && !paging.error;
}
