/*
 * Renders one grid cell, or one merged area, as an absolutely placed box. renderCell reads
 * position and size from the cumulative offsets of the shared GridModel, merges the style, and
 * then chooses how the text is laid out: on one line, wrapped or turned. The box keeps the size of
 * its cell while the text inside may spill over empty neighbours. Link, filter mark and comment
 * mark are added last.
 */
import type { CSSProperties, HTMLAttributes } from 'react';
import type { CellRange } from '#shared/workbook/address';
import type { SheetComment } from '#shared/workbook/drawings/types';
import type { PreviewCell, PreviewRow, PreviewSheet, PreviewStyle } from '#shared/workbook/preview-model';
import { handlePreviewLinkClick, isSafeExternalHref } from '../../links.ts';
import { COLUMN_HEADER_HEIGHT, ROW_HEADER_WIDTH, computeOverflowWidth } from './geometry.ts';
import { cellKey } from './layout.ts';
import { wrapsText } from './text-height.ts';
import classes from './worksheet-grid.module.css';

/** A sheet with its lists indexed and its positions computed. */
export interface GridModel {
  sheet: PreviewSheet;
  styles: PreviewStyle[];
  rows: Map<number, PreviewRow>;
  /**
   * Keyed by cellKey of row and column, which lookups must use as well.
   */
  comments: Map<string, SheetComment['comment']>;
  /**
   * Row numbers to indexes into the styles; the next map does the same for columns.
   */
  rowStyles: Map<number, number>;
  columnStyles: Map<number, number>;
  rowOffsets: Float64Array;
  columnOffsets: Float64Array;
}

interface Place {
  row: number;
  column: number;
  cell: PreviewCell | undefined;
  /** The area whose top-left cell this is. */
  merge?: CellRange;
  /**
   * Columns that stop the text of a cell to their left from spilling further.
   */
  occupiedColumns: number[];
}

const PADDING = 8;

export function renderCell(grid: GridModel, { row, column, cell, merge, occupiedColumns }: Place) {
  const { rowOffsets, columnOffsets } = grid;
  const [bottom, right] = [merge?.bottom ?? row, merge?.right ?? column];
  const [top, left] = [rowOffsets[row - 1]!, columnOffsets[column - 1]!];
  const [height, width] = [rowOffsets[bottom]! - top, columnOffsets[right]! - left];
  // Hidden rows and columns have no size and yield no element. The negated test also catches NaN,
  // which results when a merged area reaches past the offsets.
  if (!(width > 0 && height > 0)) return undefined;

  // A cell brings its complete style. Where there is none, the row's style is laid over the
  // column's. The rotation is taken out because it is no CSS property and is applied to the text
  // instead.
  const { textRotation, ...style }: PreviewStyle = cell
    ? (grid.styles[cell.styleId] ?? {})
    : { ...grid.styles[grid.columnStyles.get(column) ?? 0], ...grid.styles[grid.rowStyles.get(row) ?? 0] };
  // A left or top border lies on the neighbour's edge, or the two would add up to a thick line.
  const [shiftX, shiftY] = [style.borderLeft ? 1 : 0, style.borderTop ? 1 : 0];
  // An explicit alignment wins over the default, which puts cells marked as right-aligned at the
  // end.
  const justify = style.justifyContent ?? (cell?.alignRight ? 'flex-end' : 'flex-start');
  // The order of the spreads matters: narrow boxes lose their padding unless the style sets its
  // own, and the adjusted alignment must come last to replace the one from the style.
  const box: CSSProperties = {
    left: ROW_HEADER_WIDTH + left - shiftX,
    top: COLUMN_HEADER_HEIGHT + top - shiftY,
    width: width + shiftX,
    height: height + shiftY,
    ...(width <= 2 * PADDING && { paddingLeft: 0, paddingRight: 0 }),
    ...style,
    // "safe" makes a text that is too wide spill to the right only.
    justifyContent: justify === 'space-between' ? justify : `${textRotation ? '' : 'safe '}${justify}`,
  };

  // Only the text spills. A wider box would carry its fill along, and move a right-aligned number out of its column.
  const room = cell?.text && !merge ? computeOverflowWidth(columnOffsets, occupiedColumns, column, width) : width;
  // Reads the leading number of a length, so "12px" gives 12. With the default padding and a room
  // of 200, the text may be 200 - 8 - 1 = 191 wide.
  const indent = Number.parseFloat(String(style.paddingLeft ?? PADDING));
  let textProps: HTMLAttributes<HTMLElement> = {
    className: classes.line,
    style: { maxWidth: Math.max(0, room - indent - 1) },
  };
  if (wrapsText(style)) {
    const isCentred = style.justifyContent === 'center';
    textProps = { className: classes.wrapped, style: { textAlign: isCentred ? 'center' : undefined } };
  }
  // Comes after the wrapping test on purpose, as a rotation replaces the properties for wrapped
  // text.
  if (textRotation) textProps = { className: classes.turned, style: turnedText(textRotation, style.alignItems) };
  const comment = grid.comments.get(cellKey(row, column));
  const filter = grid.sheet.autoFilter;

  return (
    <div
      key={`${row}:${column}:${bottom}:${right}`}
      role="gridcell"
      className={classes.cell}
      style={box}
      title={tooltip(cell, comment)}
      aria-rowindex={row}
      aria-colindex={column}
      aria-rowspan={merge && bottom - row + 1}
      aria-colspan={merge && right - column + 1}
    >
      {cell?.hyperlink && isSafeExternalHref(cell.hyperlink) ? (
        <a
          {...textProps}
          href={cell.hyperlink}
          rel="noopener noreferrer"
          onClick={(event) => handlePreviewLinkClick(event, event.currentTarget)}
        >
          {cell.text}
        </a>
      ) : (
        cell?.text && <span {...textProps}>{cell.text}</span>
      )}
      {filter?.top === row && column >= filter.left && column <= filter.right && (
        <span className={classes.filter} aria-hidden>
          ▾
        </span>
      )}
      {comment && <span className={classes.comment} role="img" aria-label={comment.text} />}
    </div>
  );
}

/**
 * Upright letters and quarter turns use a vertical writing mode, so the layout knows the turned
 * size. Other angles are only rotated visually and keep their original space.
 */
function turnedText(rotation: string | number, align: string | number | undefined): CSSProperties {
  if (rotation === 'vertical') return { writingMode: 'vertical-rl', textOrientation: 'upright' };
  const degrees = Number(rotation);
  if (Math.abs(degrees) === 90) {
    // Sideways text runs downwards. A positive quarter turn must read upwards, hence the extra
    // half turn.
    return { writingMode: 'vertical-rl', textOrientation: 'sideways', rotate: degrees > 0 ? '180deg' : undefined };
  }
  // Positive angles turn anticlockwise here but clockwise in CSS, so 45 becomes -45deg.
  const turned = { rotate: `${-degrees}deg` };
  if (align === 'center') return turned;
  // Otherwise the text would turn about its middle, and half of it would leave the row.
  return degrees > 0
    ? { ...turned, transformOrigin: 'left bottom' }
    : { ...turned, transformOrigin: 'left top', alignSelf: 'flex-start' };
}

/**
 * A formula is shown below its result, such as 6 and then =SUM(A1:A3), followed by the comment.
 * With neither, the cell's own text is used, so that a text cut off in the grid can still be read.
 */
function tooltip(cell: PreviewCell | undefined, comment: SheetComment['comment'] | undefined): string | undefined {
  const entries = [
    cell?.formula && `${cell.text}\n=${cell.formula}`,
    comment && (comment.author ? `${comment.author}: ${comment.text}` : comment.text),
  ];
  return entries.filter(Boolean).join('\n') || cell?.text || undefined;
}
