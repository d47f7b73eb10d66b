import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';

/** Within this distance the list counts as scrolled to the bottom. */
const BOTTOM_THRESHOLD_PX = 48;
/** A change of the window's size can move the list this far, without the user. */
const RESIZE_SHIFT_PX = 8;
/** Debounce for window resizes. */
const WINDOW_SETTLE_MS = 140;
/** How long scrolling may continue after a wheel or key event. */
const GESTURE_MS = 400;
const KEYS_UP = ['ArrowUp', 'PageUp', 'Home'];

/**
 * Keeps a growing list scrolled to the bottom until the user scrolls up or expands something. Scrolling back to the
 * bottom resumes following.
 */
export function useFollowOutput(view: RefObject<HTMLElement | null>, content: RefObject<HTMLElement | null>) {
  const isFollowing = useRef(true);
  const [isAway, setAway] = useState(false);

  const follow = useCallback(() => {
    isFollowing.current = true;
    view.current!.scrollTo({ top: view.current!.scrollHeight });
  }, [view]);

  /** Stops following, for code that scrolls the list itself. */
  const release = useCallback(() => {
    isFollowing.current = false;
  }, []);

  useLayoutEffect(() => {
    const list = view.current!;
    let lastTop = 0;
    let lastHeight = 0;
    let lastLength = 0;
    let gestureUntil = 0;
    let leavingUntil = 0;
    let settling: ReturnType<typeof setTimeout> | undefined;
    /** Text that moves under the mouse can't be selected. */
    let isPressed = false;
    const fromBottom = () => list.scrollHeight - list.scrollTop - list.clientHeight;

    const settle = () => {
      settling = undefined;
      if (isFollowing.current && !isPressed) list.scrollTo({ top: list.scrollHeight });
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
      // Ignore scrolling caused by a change of size, e.g. a new font size.
      if (list.clientHeight !== lastHeight) return;
      const distance = fromBottom();
      // Content that briefly shrinks also scrolls the list up, so check that the user did it.
      const isMoved =
        performance.now() < gestureUntil
          ? distance > 1
          : list.scrollHeight === lastLength && distance > RESIZE_SHIFT_PX;
      // Even a small scroll up stops following, so that new output doesn't pull the user back down.
      if (list.scrollTop < lastTop && isMoved) isFollowing.current = false;
      else if (distance <= BOTTOM_THRESHOLD_PX && performance.now() >= leavingUntil) isFollowing.current = true;
      lastTop = list.scrollTop;
      setAway(distance > BOTTOM_THRESHOLD_PX);
    };
    const onGesture = ({ type }: Event) => {
      // Releasing the scroll bar fires no event.
      gestureUntil = type === 'pointerdown' ? Infinity : performance.now() + GESTURE_MS;
    };
    const onKeyDown = ({ key, target }: KeyboardEvent) => {
      if (target !== list || !KEYS_UP.includes(key) || list.scrollTop === 0) return;
      // Stop following now: smooth scrolling starts so slowly that new output would cancel it.
      isFollowing.current = false;
      leavingUntil = performance.now() + GESTURE_MS;
    };
    const onClick = ({ target }: MouseEvent) => {
      if ((target as Element).closest('[aria-expanded], summary')) isFollowing.current = false;
    };

    const onRelease = () => {
      if (!isPressed) return;
      isPressed = false;
      if (settling === undefined) settle();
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
    // Not on the scroll bar, whose release fires no event.
    list.addEventListener('pointerdown', ({ target }) => (isPressed = target !== list), { signal });
    for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, onRelease, { signal });
    window.addEventListener('resize', settleLater, { signal });
    return () => {
      clearTimeout(settling);
      sizes.disconnect();
      listening.abort();
    };
  }, [view, content]);

  return { isAway, follow, release };
}
