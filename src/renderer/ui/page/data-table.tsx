import { type HTMLAttributes, type Key, type ReactNode, useLayoutEffect, useRef } from 'react';
import { useVisibleRows } from './use-visible-rows.ts';
import styles from './data-table.module.css';

const ROW_HEIGHT = 46;

export interface Column<Row> {
  id: string;
  header: ReactNode;
  /** Hides the header from view, as above a column of buttons. */
  isHeaderHidden?: boolean;
  /** Columns without a width share the rest. */
  width?: number;
  /** Left out of a narrow window. */
  isOptional?: boolean;
  sort?: 'ascending' | 'descending';
  cell(row: Row): ReactNode;
}

interface DataTableProps<Row> {
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  keyOf(row: Row): Key;
  rowProps?(row: Row): HTMLAttributes<HTMLTableRowElement>;
}

/** A table inside a `PageFrame`. Only the rows near the view are drawn. */
export function DataTable<Row>({ label, columns, rows, keyOf, rowProps }: DataTableProps<Row>) {
  const { ref, ...view } = useVisibleRows(ROW_HEIGHT);
  const first = Math.min(view.first, rows.length);
  const end = Math.min(view.end, rows.length);
  const focused = useRef<{ key: Key; index: number; rows: readonly Row[]; body: Element }>(undefined);

  // Otherwise deleting a file by keyboard would send the focus back to the top of the page.
  useLayoutEffect(() => {
    const last = focused.current;
    if (!last || document.activeElement !== document.body || rows.some((row) => keyOf(row) === last.key)) return;
    const others = new Set(last.rows.map(keyOf));
    // Another folder's rows have nothing to do with the one that had the focus.
    if (!rows.some((row) => others.has(keyOf(row)))) return;
    const next = Math.min(last.index, rows.length - 1);
    last.body.querySelector<HTMLElement>(`[aria-rowindex="${next + 2}"] button`)?.focus();
  }, [rows, keyOf]);

  const spacer = (count: number) => count > 0 && <tr aria-hidden style={{ height: count * ROW_HEIGHT }} />;
  return (
    <table className={styles.table} aria-label={label} aria-rowcount={rows.length + 1}>
      <thead>
        <tr aria-rowindex={1}>
          {columns.map(({ id, header, isHeaderHidden, isOptional, width, sort }) => (
            <th key={id} className={isOptional ? styles.optional : undefined} style={{ width }} aria-sort={sort}>
              {isHeaderHidden ? <span className={styles.hidden}>{header}</span> : header}
            </th>
          ))}
        </tr>
      </thead>
      <tbody ref={ref}>
        {spacer(first)}
        {rows.slice(first, end).map((row, index) => (
          <tr
            key={keyOf(row)}
            {...rowProps?.(row)}
            style={{ height: ROW_HEIGHT }}
            aria-rowindex={first + index + 2}
            onFocus={({ currentTarget }) => {
              focused.current = { key: keyOf(row), index: first + index, rows, body: currentTarget.parentElement! };
            }}
            onBlur={() => (focused.current = undefined)}
          >
            {columns.map((column) => (
              <td key={column.id} className={column.isOptional ? styles.optional : undefined}>
                {column.cell(row)}
              </td>
            ))}
          </tr>
        ))}
        {spacer(rows.length - end)}
      </tbody>
    </table>
  );
}
