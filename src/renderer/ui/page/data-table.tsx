import type { HTMLAttributes, Key, ReactNode } from 'react';
import { useRowFocus } from './use-row-focus.ts';
import { useVisibleRows } from './use-visible-rows.ts';
import styles from './data-table.module.css';

const ROW_HEIGHT = 46;
/** The header is row 1. */
const selectorOf = (index: number) => `[aria-rowindex="${index + 2}"]`;

export interface Column<Row> {
  id: string;
  header: ReactNode;
  /** Hides the header from view, as above a column of buttons. */
  isHeaderHidden?: boolean;
  /** Columns without a width share the rest. */
  width?: number;
  /** The least width of the page in which the column is shown. Without it, the column is always shown. */
  from?: 'medium' | 'wide';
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
  const focusHandlers = useRowFocus(rows, keyOf, selectorOf);

  const spacer = (count: number) => count > 0 && <tr aria-hidden style={{ height: count * ROW_HEIGHT }} />;
  return (
    <table className={styles.table} aria-label={label} aria-rowcount={rows.length + 1}>
      <thead>
        <tr aria-rowindex={1}>
          {columns.map(({ id, header, isHeaderHidden, from, width, sort }) => (
            <th key={id} className={from && styles[from]} style={{ width }} aria-sort={sort}>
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
            {...focusHandlers(first + index)}
          >
            {columns.map((column) => (
              <td key={column.id} className={column.from && styles[column.from]}>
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
