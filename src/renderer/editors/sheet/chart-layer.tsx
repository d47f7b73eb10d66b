import { errorMessage } from '#shared/lib/errors';
import type { SheetChartModel, SheetImage } from '#shared/workbook/drawings/types';
import { displayablePicture } from '../../previews/pictures/convert-picture.ts';
import { chartSvg } from '../../previews/sheet/chart/chart-svg.tsx';
import type { SheetGrid } from './grid/sheet-grid.ts';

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
        'source' in drawing ? insertOnePicture(grid, sheetId, drawing) : insertOneChart(grid, sheetId, drawing);
      inserted.catch((error: unknown) => console.warn('[sheet-editor] 图表图层插入失败:', errorMessage(error)));
    }
  };
}

async function insertOnePicture(grid: SheetGrid, sheetId: string, picture: SheetImage): Promise<void> {
  const { url } = await displayablePicture(picture.source);
  await grid.insertPicture(sheetId, { anchor: picture.anchor, draw: () => url });
}

async function insertOneChart(grid: SheetGrid, sheetId: string, chart: SheetChartModel): Promise<void> {
  await grid.insertPicture(sheetId, {
    anchor: chart.anchor,
    draw: (size) => `data:image/svg+xml;charset=utf-8,${encodeURIComponent(chartSvg(chart, size))}`,
  });
}
