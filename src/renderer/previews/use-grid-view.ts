import { type RefObject, useLayoutEffect, useState } from 'react';
import { watchView } from '../ui/watch-view.ts';
import { selectionEnds } from './copy-cells.ts';

/**
 * Follows the scroll position and size of a grid that draws only the cells near the view, with at most one update per
 * frame. It must also draw the cells in `ends`, or the browser would forget where the selection begins.
 */
export function useGridView(ref: RefObject<HTMLElement | null>) {
  const [view, setView] = useState({
    scrollLeft: 0,
    scrollTop: 0,
    width: 0,
    height: 0,
    ends: [] as ReturnType<typeof selectionEnds>,
  });
  useLayoutEffect(() => {
    const element = ref.current!;
    let frame = 0;
    const read = () => {
      frame = 0;
      const { scrollLeft, scrollTop, clientWidth: width, clientHeight: height } = element;
      // A hidden pane has no size, and shrinking its grid would lose the scroll position.
      if (width) setView({ scrollLeft, scrollTop, width, height, ends: selectionEnds(element) });
    };
    const schedule = () => void (frame ||= requestAnimationFrame(read));
    const stopWatching = watchView(element, schedule);
    return () => {
      stopWatching();
      cancelAnimationFrame(frame);
    };
  }, [ref]);
  return view;
}
