import { type RefObject, useLayoutEffect, useState } from 'react';

/** Follows the element's scroll position and size, with at most one update per frame. */
export function useViewport(ref: RefObject<HTMLElement | null>) {
  const [viewport, setViewport] = useState({ scrollLeft: 0, scrollTop: 0, width: 0, height: 0 });
  useLayoutEffect(() => {
    const element = ref.current!;
    let frame = 0;
    const read = () => {
      frame = 0;
      const { scrollLeft, scrollTop, clientWidth: width, clientHeight: height } = element;
      // A hidden pane has no size, and shrinking its grid would lose the scroll position.
      if (width) setViewport({ scrollLeft, scrollTop, width, height });
    };
    const schedule = () => void (frame ||= requestAnimationFrame(read));
    const observer = new ResizeObserver(schedule);
    observer.observe(element);
    element.addEventListener('scroll', schedule);
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', schedule);
      cancelAnimationFrame(frame);
    };
  }, [ref]);
  return viewport;
}
