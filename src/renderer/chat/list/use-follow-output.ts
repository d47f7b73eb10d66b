import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';

/** So far from its end a list still counts as scrolled to it. */
const BOTTOM_THRESHOLD_PX = 48;
/** So long after its last change the window has its new size. */
const WINDOW_SETTLE_MS = 140;
/** So long a turn of the wheel or a key goes on moving the list. */
const GESTURE_MS = 400;
const KEYS_UP = ['ArrowUp', 'PageUp', 'Home'];

/**
 * Keeps a list at its end while it grows, until the user scrolls up or opens something in it. Going back to the end
 * follows again.
 */
export function useFollowOutput(view: RefObject<HTMLElement | null>, content: RefObject<HTMLElement | null>) {
  const isFollowing = useRef(true);
  const [isAway, setAway] = useState(false);

  const follow = useCallback(() => {
    isFollowing.current = true;
    view.current!.scrollTo({ top: view.current!.scrollHeight });
  }, [view]);

  useLayoutEffect(() => {
    const list = view.current!;
    let lastTop = 0;
    let lastHeight = 0;
    let lastLength = 0;
    let gestureUntil = 0;
    let leavingUntil = 0;
    let settling: ReturnType<typeof setTimeout> | undefined;
    const fromBottom = () => list.scrollHeight - list.scrollTop - list.clientHeight;

    const settle = () => {
      settling = undefined;
      if (isFollowing.current) list.scrollTo({ top: list.scrollHeight });
      lastTop = list.scrollTop;
      lastHeight = list.clientHeight;
      lastLength = list.scrollHeight;
      setAway(fromBottom() > BOTTOM_THRESHOLD_PX);
    };
    const settleLater = () => {
      clearTimeout(settling);
      settling = setTimeout(settle, WINDOW_SETTLE_MS);
    };
    const onScroll = () => {
      // Another text size moves the list, not the user.
      if (list.clientHeight !== lastHeight) return;
      const distance = fromBottom();
      // An answer that shrinks for a moment moves the list up as well.
      const isMoved = list.scrollHeight === lastLength || performance.now() < gestureUntil;
      // The smallest step up is meant: the next words must not pull the user back.
      if (distance > 1 && list.scrollTop < lastTop && isMoved) isFollowing.current = false;
      else if (distance <= BOTTOM_THRESHOLD_PX && performance.now() >= leavingUntil) isFollowing.current = true;
      lastTop = list.scrollTop;
      setAway(distance > BOTTOM_THRESHOLD_PX);
    };
    const onGesture = ({ type }: Event) => {
      // The scroll bar doesn't tell when it is let go.
      gestureUntil = type === 'pointerdown' ? Infinity : performance.now() + GESTURE_MS;
    };
    const onKeyDown = ({ key, target }: KeyboardEvent) => {
      if (target !== list || !KEYS_UP.includes(key) || list.scrollTop === 0) return;
      // The list glides up so slowly at first that the next words would hold it.
      isFollowing.current = false;
      leavingUntil = performance.now() + GESTURE_MS;
    };
    const onClick = ({ target }: MouseEvent) => {
      if ((target as Element).closest('[aria-expanded], summary')) isFollowing.current = false;
    };

    settle();
    const sizes = new ResizeObserver(() => settling === undefined && settle());
    sizes.observe(list);
    sizes.observe(content.current!);
    const listening = new AbortController();
    const { signal } = listening;
    list.addEventListener('scroll', onScroll, { passive: true, signal });
    list.addEventListener('keydown', onKeyDown, { signal });
    list.addEventListener('click', onClick, { capture: true, signal });
    for (const type of ['wheel', 'touchmove', 'keydown', 'pointerdown', 'pointerup']) {
      list.addEventListener(type, onGesture, { passive: true, signal });
    }
    window.addEventListener('resize', settleLater, { signal });
    return () => {
      clearTimeout(settling);
      sizes.disconnect();
      listening.abort();
    };
  }, [view, content]);

  return { isAway, follow };
}
