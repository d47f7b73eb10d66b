import type { AxisSize, PreviewSheet, PreviewStyle } from '#shared/workbook/preview-model';
import { type MeasureContext, createCanvasMeasureContext, estimateRecordHeight, wrapsText } from './text-height.ts';

export interface SheetLayout {
  rowSizes: AxisSize[];
  columnSizes: AxisSize[];
}

export const cellKey = (row: number, column: number) => `${row}:${column}`;

/** Grows the rows whose wrapped text needs more height. Yields after each measured cell, since measuring is slow. */
export function* buildSpreadsheetLayout(sheet: PreviewSheet, styles: PreviewStyle[]): Generator<void, SheetLayout> {
  const heights = new Map(sheet.rowSizes.map(({ index, size }) => [index, size]));
  const widths = new Map(sheet.columnSizes.map(({ index, size }) => [index, size]));
  const merges = new Map(sheet.merges.map((merge) => [cellKey(merge.top, merge.left), merge]));
  const contexts = new Map<number, MeasureContext | undefined>();
  const heightOf = (row: number) => heights.get(row) ?? sheet.defaultRowHeight;
  const widthOf = (column: number) => widths.get(column) ?? sheet.defaultColumnWidth;

  for (const { index, cells } of sheet.rows) {
    if (heightOf(index) === 0) continue;
    for (const { row, column, text, styleId } of cells) {
      const style = styles[styleId] ?? {};
      if (!text || !wrapsText(style)) continue;
      const merge = merges.get(cellKey(row, column));
      const width = sum(span(column, merge?.right).map(widthOf));
      if (width === 0) continue;
      if (!contexts.has(styleId)) contexts.set(styleId, createCanvasMeasureContext(style));
      const required = estimateRecordHeight(heightOf(row), style, text, width, contexts.get(styleId));
      const rows = span(row, merge?.bottom).filter((item) => heightOf(item) > 0);
      const missing = required - sum(rows.map(heightOf));
      if (missing > 0) for (const item of rows) heights.set(item, heightOf(item) + missing / rows.length);
      yield;
    }
  }
  return { rowSizes: Array.from(heights, ([index, size]) => ({ index, size })), columnSizes: sheet.columnSizes };
}

const span = (first: number, last = first) => Array.from({ length: last - first + 1 }, (_, step) => first + step);
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
