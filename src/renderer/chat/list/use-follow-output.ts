import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react';

/** So far from its end a list still counts as scrolled to it. */
const BOTTOM_THRESHOLD_PX = 48;
/** So long after its last change the window has its new size. */
const WINDOW_SETTLE_MS = 140;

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
    let settling: ReturnType<typeof setTimeout> | undefined;
    const fromBottom = () => list.scrollHeight - list.scrollTop - list.clientHeight;

    const settle = () => {
      settling = undefined;
      if (isFollowing.current) list.scrollTo({ top: list.scrollHeight });
      lastTop = list.scrollTop;
      lastHeight = list.clientHeight;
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
      // The smallest step up is meant: the next words must not pull the user back.
      if (distance > 1 && list.scrollTop < lastTop) isFollowing.current = false;
      else if (distance <= BOTTOM_THRESHOLD_PX) isFollowing.current = true;
      lastTop = list.scrollTop;
      setAway(distance > BOTTOM_THRESHOLD_PX);
    };
    const onClick = ({ target }: MouseEvent) => {
      if ((target as Element).closest('[aria-expanded], summary')) isFollowing.current = false;
    };

    settle();
    const sizes = new ResizeObserver(() => settling === undefined && settle());
    sizes.observe(list);
    sizes.observe(content.current!);
    list.addEventListener('scroll', onScroll, { passive: true });
    list.addEventListener('click', onClick, { capture: true });
    window.addEventListener('resize', settleLater);
    return () => {
      clearTimeout(settling);
      sizes.disconnect();
      list.removeEventListener('scroll', onScroll);
      list.removeEventListener('click', onClick, { capture: true });
      window.removeEventListener('resize', settleLater);
    };
  }, [view, content]);

  return { isAway, follow };
}
