import { type CellRange, MAX_COLUMNS, MAX_ROWS, matchCellRange, parseCellRange } from '#shared/workbook/address';
import { addOmitted } from '#shared/workbook/drawings/artifacts';
import type { SheetArtifacts } from '#shared/workbook/drawings/types';
import type { Worksheet } from '#shared/workbook/model';
import type { SheetEntry } from '#shared/workbook/package/outline';
import type { PreviewSheet } from '#shared/workbook/preview-model';
import { buildCellData } from './cell-data.ts';
import { applyConditionalFormats } from './conditional-formats.ts';
import { hasUnknownRules } from './conditional-rules.ts';
import type { ParseContext } from './context.ts';
import { charactersToPixels, pointsToPixels } from './units.ts';

const NO_ARTIFACTS: SheetArtifacts = { comments: [], charts: [], images: [] };

export function buildSheetData(context: ParseContext, source: Worksheet, artifacts = NO_ARTIFACTS): PreviewSheet {
  const sheet: PreviewSheet = {
    id: source.id,
    name: source.name,
    state: source.state,
    rowCount: source.rowCount,
    columnCount: source.columnCount,
    defaultRowHeight: pointsToPixels(source.defaultRowHeight ?? 15),
    defaultColumnWidth: charactersToPixels(source.defaultColumnWidth ?? 8.43),
    rowSizes: [],
    columnSizes: [],
    rowStyleIds: [],
    columnStyleIds: [],
    rows: [],
    merges: source.merges.map(parseCellRange),
    showGridLines: source.showGridLines,
    autoFilter: matchCellRange(source.autoFilter ?? ''),
    ...artifacts,
  };
  addRows(context, source, sheet);
  addColumns(context, source, sheet);
  growExtent(sheet);
  applyConditionalFormats(context, source, sheet.rows);
  if (hasUnknownRules(source)) addOmitted(sheet, '部分条件格式');
  return sheet;
}

/** A tab that holds only a chart. */
export function buildChartSheet({ id, name, state }: SheetEntry, artifacts = NO_ARTIFACTS): PreviewSheet {
  return {
    id,
    name,
    state,
    isChart: true,
    rowCount: 0,
    columnCount: 0,
    defaultRowHeight: 0,
    defaultColumnWidth: 0,
    rowSizes: [],
    columnSizes: [],
    rowStyleIds: [],
    columnStyleIds: [],
    rows: [],
    merges: [],
    showGridLines: false,
    ...artifacts,
  };
}

function addRows(context: ParseContext, source: Worksheet, sheet: PreviewSheet): void {
  const upcoming = sheet.merges.toSorted((a, b) => b.top - a.top);
  let merges: CellRange[] = [];
  for (const { index, height, hidden, style, cells: sourceCells } of source.rows.values()) {
    if (hidden || height !== undefined) sheet.rowSizes.push({ index, size: hidden ? 0 : pointsToPixels(height!) });
    const styleId = context.registry.addCellStyle(style);
    if (styleId) sheet.rowStyleIds.push({ index, styleId });

    while (upcoming.length && upcoming.at(-1)!.top <= index) merges.push(upcoming.pop()!);
    merges = merges.filter(({ bottom }) => bottom >= index);
    const isCovered = (column: number) =>
      merges.some(({ top, left, right }) => column >= left && column <= right && (index > top || column > left));
    const cells = sourceCells
      .filter(({ column }) => !isCovered(column))
      .map((cell) => buildCellData(context, cell))
      .filter((cell) => cell.text || cell.formula || cell.hyperlink || cell.styleId);
    if (cells.length) sheet.rows.push({ index, styleId, cells });
  }
}

function addColumns({ registry }: ParseContext, source: Worksheet, sheet: PreviewSheet): void {
  for (const { index, width = 0, hidden, style } of source.columns) {
    sheet.columnCount = Math.max(sheet.columnCount, index);
    sheet.columnSizes.push({ index, size: hidden ? 0 : charactersToPixels(width) });
    const styleId = registry.addCellStyle(style);
    if (styleId) sheet.columnStyleIds.push({ index, styleId });
  }
}

/** Merged areas and drawings may reach beyond the last cell. */
function growExtent(sheet: PreviewSheet): void {
  const anchors = [...sheet.charts, ...sheet.images].map(({ anchor }) => anchor);
  const corners = [...anchors, ...(sheet.shapes?.anchors ?? [])].map((anchor) => ({
    bottom: anchor.toRow ?? anchor.fromRow + Math.ceil((anchor.height ?? 0) / (sheet.defaultRowHeight || 1)),
    right: anchor.toColumn ?? anchor.fromColumn + Math.ceil((anchor.width ?? 0) / (sheet.defaultColumnWidth || 1)),
  }));
  for (const { bottom, right } of [...sheet.merges, ...corners]) {
    sheet.rowCount = Math.max(sheet.rowCount, Math.min(Math.ceil(bottom), MAX_ROWS));
    sheet.columnCount = Math.max(sheet.columnCount, Math.min(Math.ceil(right), MAX_COLUMNS));
  }
}
