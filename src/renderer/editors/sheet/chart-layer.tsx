import { errorMessage } from '#shared/lib/errors';
import type { SheetChartModel, SheetImage } from '#shared/workbook/drawings/types';
import { displayablePicture } from '../../previews/pictures/convert-picture.ts';
import { chartSvg } from '../../previews/sheet/chart/chart-svg.tsx';
import type { SheetGrid } from './grid/sheet-grid.ts';

type Drawing = SheetChartModel | SheetImage;

/**
 * The grid has no charts, so they are shown as pictures, like the file's own. Sheets are given by id, since the user may
 * rename or move one before it is first shown.
 */
export function createChartLayer(grid: SheetGrid) {
  /** What a sheet shows once it is active. */
  const pending = new Map<string, Drawing[]>();
  const charts = new Map<string, string>();

  async function show(sheetId: string): Promise<void> {
    const drawings = pending.get(sheetId);
    if (!drawings) return;
    pending.delete(sheetId);
    const replaced = grid.pictureIds(sheetId);
    const insert = (drawing: Drawing) =>
      'source' in drawing ? insertOnePicture(grid, sheetId, drawing) : insertOneChart(grid, sheetId, drawing);
    for (const result of await Promise.allSettled(drawings.map(insert))) {
      if (result.status === 'rejected') console.warn('[sheet-editor] 图表图层插入失败:', errorMessage(result.reason));
    }
    grid.removePictures(sheetId, replaced);
  }

  return {
    show,
    /** Takes over the drawings of a file that was loaded or saved. */
    async update(drawings: Map<string, Drawing[]>): Promise<void> {
      for (const [sheetId, list] of drawings) {
        const state = JSON.stringify(list.filter((drawing) => !('source' in drawing)));
        if (charts.get(sheetId) !== state) pending.set(sheetId, list);
        charts.set(sheetId, state);
      }
      await show(grid.activeSheetId);
    },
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
