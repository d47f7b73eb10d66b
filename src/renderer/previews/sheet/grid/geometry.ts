/*
 * Turns cumulative row and column offsets into pixel sizes and places. Item i, counted from 1,
 * spans from entry i - 1 to entry i.
 */
import type { DrawingAnchor } from '#shared/workbook/drawings/types';

export const ROW_HEADER_WIDTH = 52;
export const COLUMN_HEADER_HEIGHT = 24;

/** Returns the width up to the next occupied column, which a text that doesn't wrap may use. */
export function computeOverflowWidth(
  columnOffsets: ArrayLike<number>,
  occupiedColumns: Iterable<number>,
  column: number,
  baseWidth: number,
): number {
  let last = columnOffsets.length - 1;
  if (column > last) return baseWidth;
  // The nearest occupied column to the right wins, in whatever order they come. For column 2 with
  // 1 and 5 occupied, the text may reach the end of column 4.
  for (const occupied of occupiedColumns) if (occupied > column) last = Math.min(last, occupied - 1);
  return Math.max(baseWidth, columnOffsets[last]! - columnOffsets[column - 1]!);
}

export function drawingStyle(anchor: DrawingAnchor, rowOffsets: ArrayLike<number>, columnOffsets: ArrayLike<number>) {
  // Without an end cell the drawing ends where the next row and column begin. A width or height in
  // the anchor takes precedence over the end cell.
  const { fromColumn, fromRow, toColumn = fromColumn + 1, toRow = fromRow + 1 } = anchor;
  const left = (columnOffsets[fromColumn - 1] ?? 0) + anchor.fromColumnOffset;
  const top = (rowOffsets[fromRow - 1] ?? 0) + anchor.fromRowOffset;
  const right = (columnOffsets[toColumn - 1] ?? 0) + (anchor.toColumnOffset ?? 0);
  const bottom = (rowOffsets[toRow - 1] ?? 0) + (anchor.toRowOffset ?? 0);
  return {
    left: ROW_HEADER_WIDTH + left,
    top: COLUMN_HEADER_HEIGHT + top,
    width: Math.max(0, anchor.width ?? right - left),
    height: Math.max(0, anchor.height ?? bottom - top),
  };
}
