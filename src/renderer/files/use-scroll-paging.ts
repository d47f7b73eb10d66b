import { use, useEffect } from 'react';
import { PageScroller } from '../ui/page/page-frame.tsx';

const GESTURE_MS = 800;
const NEAR_BOTTOM_PX = 320;
const SCROLL_KEYS = new Set(['PageDown', 'PageUp', 'ArrowDown', 'ArrowUp', ' ', 'End', 'Home']);

/** Loads more when the user scrolls near the end, and whenever `rows` change and leave the view near the end. */
export function useScrollPaging(loadMore: () => Promise<void>, rows: unknown): void {
  const scroller = use(PageScroller);

  useEffect(() => {
    if (rows && scroller && isNearBottom(scroller)) void loadMore();
  }, [scroller, loadMore, rows]);

  useEffect(() => {
    if (!scroller) return;
    const listening = new AbortController();
    const options = { signal: listening.signal, passive: true };
    let gestureAt = -Infinity;
    const noteGesture = () => (gestureAt = performance.now());
    for (const type of ['wheel', 'touchmove', 'pointerdown']) scroller.addEventListener(type, noteGesture, options);
    window.addEventListener('keydown', ({ key }) => SCROLL_KEYS.has(key) && noteGesture(), options);
    const onScroll = () => performance.now() - gestureAt <= GESTURE_MS && isNearBottom(scroller) && void loadMore();
    scroller.addEventListener('scroll', onScroll, options);
    return () => listening.abort();
  }, [scroller, loadMore]);
}

function isNearBottom({ scrollHeight, scrollTop, clientHeight }: HTMLElement): boolean {
  return clientHeight > 0 && scrollHeight - scrollTop - clientHeight < NEAR_BOTTOM_PX;
}
