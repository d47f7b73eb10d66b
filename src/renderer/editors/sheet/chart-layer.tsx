import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { errorMessage } from '#shared/lib/errors';
import type { SheetChartModel, SheetImage } from '#shared/workbook/drawings/types';
import { WorkbookChart } from '../../previews/sheet/chart/workbook-chart.tsx';
import type { SheetGrid } from './grid/sheet-grid.ts';

const DEFAULT_WIDTH = 480;
const DEFAULT_HEIGHT = 288;

/**
 * The grid has no charts, so they are shown as pictures, like the file's own. Returns a function that inserts those
 * of a sheet, once. Sheets are given by id, since the user may rename or move one before it is first shown.
 */
export function createChartLayer(grid: SheetGrid, drawings: Map<string, (SheetChartModel | SheetImage)[]>) {
  const pending = new Map(drawings);
  return (sheetId: string): void => {
    const list = pending.get(sheetId) ?? [];
    pending.delete(sheetId);
    for (const drawing of list) {
      const inserted =
        'source' in drawing ? grid.insertPicture(sheetId, drawing) : insertOneChart(grid, sheetId, drawing);
      inserted.catch((error: unknown) => console.warn('[sheet-editor] 图表图层插入失败:', errorMessage(error)));
    }
  };
}

async function insertOneChart(grid: SheetGrid, sheetId: string, chart: SheetChartModel): Promise<void> {
  const { anchor } = chart;
  const size = {
    width: Math.round(anchor.width || DEFAULT_WIDTH),
    height: Math.round(anchor.height || DEFAULT_HEIGHT),
  };
  const source = renderChartDataUrl(chart, size);
  if (source) await grid.insertPicture(sheetId, { source, anchor, size });
}

/** The chart measures nothing, so it can be drawn at once and outside the page. */
function renderChartDataUrl(chart: SheetChartModel, size: { width: number; height: number }): string | undefined {
  const host = document.createElement('div');
  const root = createRoot(host);
  try {
    flushSync(() => root.render(<WorkbookChart chart={chart} style={size} />));
    const svg = host.querySelector('svg');
    return svg
      ? `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(svg))}`
      : undefined;
  } finally {
    root.unmount();
  }
}
