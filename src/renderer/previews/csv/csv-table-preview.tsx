import { type ClipboardEventHandler, useMemo, useRef, useState } from 'react';
import { isChangedBySpreadsheets } from '../../ui/clipboard.ts';
import { copyCells, type GridText } from '../copy-cells.ts';
import { PreviewMessage } from '../preview-message.tsx';
import { SelectedBlock } from '../selected-block.tsx';
import { useGridView } from '../use-grid-view.ts';
import { parseCsvTable } from './parse-csv.ts';
import viewer from '../viewer.module.css';
import styles from './csv-table-preview.module.css';

const CSV_MAX_ROWS = 5000;
const MORE_ROWS = 20_000;

export function CsvTablePreview({ content, fileName }: { content: string; fileName?: string }) {
  const [isLonger, setLonger] = useState(false);
  const { rows, totalLines, isTruncated } = useMemo(
    () => parseCsvTable(content, isLonger ? MORE_ROWS : CSV_MAX_ROWS),
    [content, isLonger],
  );
  if (rows.length === 0) return <PreviewMessage>CSV 文件没有可显示的行</PreviewMessage>;
  return (
    <div className={viewer.viewer}>
      {isTruncated && (
        <div className={`${viewer.toolbar} ${styles.banner}`} role="status">
          文件共约 {totalLines} 行，已截断显示前 {rows.length} 行
          {!isLonger && (
            <button type="button" onClick={() => setLonger(true)}>
              显示更多
            </button>
          )}
        </div>
      )}
      <CsvGrid
        rows={rows}
        label={fileName || 'CSV'}
        onCopy={(event) => {
          const all = isTruncated ? parseCsvTable(content, 0).rows : rows;
          copyCells(event, { texts: () => tableTexts(all), rows: indexes, columns: indexes });
        }}
      />
    </div>
  );
}

function* tableTexts(rows: string[][]): Iterable<GridText> {
  for (const [row, texts] of rows.entries()) {
    for (const [column, text] of texts.entries()) {
      if (text) yield { row: row + 1, column: column + 1, text, isText: isChangedBySpreadsheets(text) };
    }
  }
}

const indexes = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index);

const ROW_HEIGHT_PX = 28;
const SPARE_ROWS = 20;
const SPARE_WIDTH_PX = 600;

interface CsvGridProps {
  rows: string[][];
  label: string;
  onCopy: ClipboardEventHandler;
}

/** Renders only the cells near the visible area. */
function CsvGrid({ rows, label, onCopy }: CsvGridProps) {
  const scrollerRef = useRef<HTMLDivElement>(null);
  const { scrollTop, scrollLeft, width, height, ends } = useGridView(scrollerRef);
  const edges = useMemo(() => columnEdges(rows), [rows]);
  const firstRow = Math.floor(scrollTop / ROW_HEIGHT_PX) - SPARE_ROWS;
  const endRow = Math.ceil((scrollTop + height) / ROW_HEIGHT_PX) + SPARE_ROWS;
  const firstColumn = Math.max(0, edges.findIndex((edge) => edge > scrollLeft - SPARE_WIDTH_PX) - 1);
  const endColumn = edges.findLastIndex((edge) => edge < scrollLeft + width + SPARE_WIDTH_PX) + 1;
  const drawnRows = [0, ...ends.map(({ row }) => row - 1), ...indexes(firstRow, endRow - 1)];

  function renderRow(index: number) {
    const isHeader = index === 0;
    const held = ends.flatMap((end) => (end.row === index + 1 ? end.column - 1 : []));
    const columns = [...held, ...indexes(firstColumn, endColumn - 1)].filter((column) => column < rows[index]!.length);
    return (
      <div
        key={index}
        role="row"
        className={isHeader ? styles.header : styles.row}
        style={{ top: index * ROW_HEIGHT_PX, height: ROW_HEIGHT_PX }}
      >
        {inOrder(columns).map((column) => {
          const text = rows[index]![column]!;
          return (
            <div
              key={column}
              role={isHeader ? 'columnheader' : 'gridcell'}
              aria-rowindex={index + 1}
              aria-colindex={column + 1}
              className={styles.cell}
              style={{ left: edges[column], width: edges[column + 1]! - edges[column]! }}
              title={text}
            >
              {text}
            </div>
          );
        })}
      </div>
    );
  }

  return (
    <div ref={scrollerRef} className={viewer.scroller} tabIndex={0} data-reading="cells" onCopy={onCopy}>
      <div
        role="grid"
        aria-label={label}
        aria-rowcount={rows.length}
        className={styles.grid}
        style={{ width: edges.at(-1), height: rows.length * ROW_HEIGHT_PX }}
      >
        <SelectedBlock
          grid={scrollerRef}
          columnEnd={(column) => edges[Math.min(column, edges.length - 1)]!}
          rowEnd={(row) => Math.min(row, rows.length) * ROW_HEIGHT_PX}
        />
        {inOrder(drawnRows.filter((index) => index >= 0 && index < rows.length)).map(renderRow)}
      </div>
    </div>
  );
}

const inOrder = (items: number[]) => [...new Set(items)].toSorted((a, b) => a - b);

const SAMPLED_ROWS = 200;
/** That of the widest digit. A number that is cut off could be taken for another one. */
const LETTER_WIDTH_PX = 8.6;
const CELL_PADDING_PX = 24;
const MIN_COLUMN_PX = 72;
const MAX_COLUMN_PX = 360;

/** The left edge of each column and the right edge of the last one, with widths estimated from the first rows. */
function columnEdges(rows: string[][]): number[] {
  const count = rows.reduce((most, row) => Math.max(most, row.length), 0);
  const widths = Array.from({ length: count }, () => MIN_COLUMN_PX);
  for (const row of rows.slice(0, SAMPLED_ROWS)) {
    row.forEach((text, column) => {
      // Chinese characters are twice as wide.
      const letters = text.length + (text.match(/[\u2e80-\uffff]/g)?.length ?? 0);
      const width = Math.min(MAX_COLUMN_PX, Math.ceil(letters * LETTER_WIDTH_PX) + CELL_PADDING_PX);
      widths[column] = Math.max(widths[column]!, width);
    });
  }
  let edge = 0;
  return [0, ...widths.map((width) => (edge += width))];
}
