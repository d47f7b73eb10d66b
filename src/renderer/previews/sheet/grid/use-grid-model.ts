import { useLayoutEffect, useMemo, useState } from 'react';
import type { PreviewSheet, PreviewStyle } from '#shared/workbook/preview-model';
import { runInSlices } from '../run-in-slices.ts';
import { buildAxisMetrics, fillAxis } from './axis.ts';
import type { GridModel } from './grid-cell.tsx';
import { type SheetLayout, buildSpreadsheetLayout, cellKey } from './layout.ts';

interface MeasuredSheet {
  sheet: PreviewSheet;
  styles: PreviewStyle[];
  layout: SheetLayout;
}

/**
 * The grid is at least `width` by `height` pixels. A changed sheet replaces the former one once it has been measured, so
 * that the reader keeps their place.
 */
export function useGridModel(
  latest: PreviewSheet,
  latestStyles: PreviewStyle[],
  width: number,
  height: number,
): GridModel {
  // The first one shows with the file's row heights until then.
  const [measured, setMeasured] = useState<MeasuredSheet>({ sheet: latest, styles: latestStyles, layout: latest });
  const { sheet, styles, layout } = measured;
  useLayoutEffect(() => {
    const run = new AbortController();
    runInSlices(buildSpreadsheetLayout(latest, latestStyles), run.signal, (result) =>
      setMeasured({ sheet: latest, styles: latestStyles, layout: result }),
    );
    return () => run.abort();
  }, [latest, latestStyles]);

  const indexed = useMemo(
    () => ({
      sheet,
      styles,
      rows: new Map(sheet.rows.map((row) => [row.index, row])),
      comments: new Map(sheet.comments.map(({ row, column, comment }) => [cellKey(row, column), comment])),
      rowStyles: new Map(sheet.rowStyleIds.map(({ index, styleId }) => [index, styleId])),
      columnStyles: new Map(sheet.columnStyleIds.map(({ index, styleId }) => [index, styleId])),
    }),
    [sheet, styles],
  );
  const { rowCount, columnCount, defaultRowHeight, defaultColumnWidth } = sheet;
  const rowOffsets = useMemo(
    () => fillAxis(buildAxisMetrics(rowCount, defaultRowHeight, layout.rowSizes), defaultRowHeight, height),
    [rowCount, defaultRowHeight, layout, height],
  );
  const columnOffsets = useMemo(
    () => fillAxis(buildAxisMetrics(columnCount, defaultColumnWidth, layout.columnSizes), defaultColumnWidth, width),
    [columnCount, defaultColumnWidth, layout, width],
  );
  return useMemo(() => ({ ...indexed, rowOffsets, columnOffsets }), [indexed, rowOffsets, columnOffsets]);
}
