import { type FocusEvent, type Key, useLayoutEffect, useRef } from 'react';

/**
 * Moves the focus to the next row when the row that has it is deleted. Otherwise it would go back to the top of the page.
 * Returns the handlers of the row at an index. `selectorOf` finds a row in its parent element.
 */
export function useRowFocus<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => Key,
  selectorOf: (index: number) => string,
) {
  const focused = useRef<{ key: Key; index: number; rows: readonly Row[]; list: Element }>(undefined);

  useLayoutEffect(() => {
    const last = focused.current;
    if (!last || document.activeElement !== document.body || rows.some((row) => keyOf(row) === last.key)) return;
    const others = new Set(last.rows.map(keyOf));
    // Another folder's rows have nothing to do with the one that had the focus.
    if (!rows.some((row) => others.has(keyOf(row)))) return;
    const next = Math.min(last.index, rows.length - 1);
    last.list.querySelector<HTMLElement>(`${selectorOf(next)} button`)?.focus();
  }, [rows, keyOf, selectorOf]);

  return (index: number) => ({
    onFocus: ({ currentTarget }: FocusEvent) => {
      focused.current = { key: keyOf(rows[index]!), index, rows, list: currentTarget.parentElement! };
    },
    onBlur: () => (focused.current = undefined),
  });
}
