import { use, useLayoutEffect, useState } from 'react';
import { watchView } from '../watch-view.ts';
import { PageScroller } from './page-frame.tsx';

/** Rows drawn beyond the view, so that the keyboard focus can move on and fast scrolling shows no gap. */
const OVERSCAN_PX = 400;

/** Tracks which of a list's equally high rows are near the page's view, and the list's width. */
export function useVisibleRows(rowHeight: number) {
  const scroller = use(PageScroller);
  const [list, ref] = useState<HTMLElement | null>(null);
  const [view, setView] = useState({ first: 0, end: 0, width: 0 });

  useLayoutEffect(() => {
    if (!scroller || !list) return;
    const measure = () => {
      const page = scroller.getBoundingClientRect();
      // Rectangles include the page zoom, and row heights don't.
      const zoom = page.height / scroller.offsetHeight || 1;
      const top = (page.top - list.getBoundingClientRect().top) / zoom;
      const first = Math.max(0, Math.floor((top - OVERSCAN_PX) / rowHeight));
      const end = Math.max(1, Math.ceil((top + scroller.clientHeight + OVERSCAN_PX) / rowHeight));
      const width = list.clientWidth;
      setView((old) => (old.first === first && old.end === end && old.width === width ? old : { first, end, width }));
    };
    measure();
    // The page's content changes its size whenever something above the list moves it.
    return watchView(scroller, measure, [list, ...scroller.children]);
  }, [scroller, list, rowHeight]);

  return { ref, ...view };
}
