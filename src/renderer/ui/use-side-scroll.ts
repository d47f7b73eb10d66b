import { useLayoutEffect, useState } from 'react';
import { watchView } from './watch-view.ts';

/** The share of the visible width that an arrow scrolls by. */
const STEP = 0.8;

/** For the arrows of a row that scrolls sideways. `contentKey` must change when the row's items do. */
export function useSideScroll(contentKey: unknown) {
  const [row, ref] = useState<HTMLElement | null>(null);
  const [canGoBack, setCanGoBack] = useState(false);
  const [canGoOn, setCanGoOn] = useState(false);

  useLayoutEffect(() => {
    if (!row) return undefined;
    return watchView(row, () => {
      setCanGoBack(row.scrollLeft > 1);
      setCanGoOn(row.scrollLeft + row.clientWidth < row.scrollWidth - 1);
    });
  }, [row, contentKey]);

  const scroll = (direction: 1 | -1) => row?.scrollBy({ left: direction * row.clientWidth * STEP, behavior: 'smooth' });
  return { ref, overflows: canGoBack || canGoOn, canGoBack, canGoOn, scroll };
}
