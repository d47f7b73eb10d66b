import { type FocusEvent, type Key, use, useLayoutEffect, useRef } from 'react';
import { PageScroller } from './page-frame.tsx';

/**
 * Moves the focus to the next row when the row that has it is deleted, and to what surrounds the list when that was the
 * last one. Otherwise it would go back to the top of the page.
 * Returns the handlers of the row at an index. `selectorOf` finds a row in its parent element.
 */
export function useRowFocus<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => Key,
  selectorOf: (index: number) => string,
) {
  const focused = useRef<{ key: Key; index: number; rows: readonly Row[]; list: Element }>(undefined);
  const page = use(PageScroller);

  useLayoutEffect(() => {
    const last = focused.current;
    if (!last || document.activeElement !== document.body || rows.some((row) => keyOf(row) === last.key)) return;
    if (rows.length === 0) return surroundingsOf(last.list, page)?.focus({ preventScroll: true });
    const others = new Set(last.rows.map(keyOf));
    // Another folder's rows have nothing to do with the one that had the focus.
    if (!rows.some((row) => others.has(keyOf(row)))) return;
    const next = Math.min(last.index, rows.length - 1);
    last.list.querySelector<HTMLElement>(`${selectorOf(next)} button`)?.focus();
  }, [rows, keyOf, selectorOf, page]);

  useLayoutEffect(
    () => () => {
      const next = focused.current && surroundingsOf(focused.current.list, page);
      // The dialog that has confirmed the deletion may be closing, and looks for its opener first.
      if (next) setTimeout(() => document.activeElement === document.body && next.focus({ preventScroll: true }));
    },
    [page],
  );

  return (index: number) => ({
    onFocus: ({ currentTarget }: FocusEvent) => {
      focused.current = { key: keyOf(rows[index]!), index, rows, list: currentTarget.parentElement! };
    },
    onBlur: () => (focused.current = undefined),
  });
}

/** The tab that shows the list, or else the page's heading. */
function surroundingsOf(list: Element, page: Element | null): HTMLElement | null | undefined {
  return list.closest<HTMLElement>('[role="tabpanel"]') ?? page?.querySelector('h1');
}
