import { errorMessage } from '#shared/lib/errors';
import type { SheetChartModel, SheetImage } from '#shared/workbook/drawings/types';
import type { LoadedWorkbook } from '#shared/workbook/grid/records';
import { createChartLayer } from './chart-layer.tsx';
import type { GridHooks, SheetGrid } from './grid/sheet-grid.ts';
import { createJobRunner } from './run-job.ts';
import { type SaveQuestion, WorkbookSaver } from './workbook-saver.ts';

export interface OpenWorkbook {
  grid: SheetGrid;
  saver: WorkbookSaver;
  /** What the file has and the grid doesn't show, by its Chinese name. */
  omitted: string[];
}

export interface WorkbookHooks extends Omit<GridHooks, 'onSheetActivated'> {
  ask(question: SaveQuestion): Promise<boolean>;
}

/** Shows a file in a new grid inside `container`, until the signal aborts. */
export async function openWorkbook(
  container: HTMLElement,
  bytes: Uint8Array,
  hooks: WorkbookHooks,
  signal: AbortSignal,
): Promise<OpenWorkbook> {
  const run = createJobRunner(signal);
  const [library, { json, images, omitted }] = await Promise.all([
    import('./grid/sheet-grid.ts'),
    run('import', bytes),
  ]);
  signal.throwIfAborted();
  const records = JSON.parse(json) as LoadedWorkbook;
  const ids = new Map(records.sheets.map(({ id, name }) => [name, id]));

  const layers: ((sheetId: string) => void)[] = [];
  const host = container.appendChild(document.createElement('div'));
  const onSheetActivated = (sheetId: string) => layers.forEach((sync) => sync(sheetId));
  const grid = new library.SheetGrid(host, records, { ...hooks, onSheetActivated });
  const stopFollowingTheme = followTheme(grid);
  signal.addEventListener('abort', () => {
    stopFollowingTheme();
    host.remove();
    // The grid has a React root of its own, which can't be unmounted while ours is rendering.
    setTimeout(() => grid.dispose());
  });
  const saver = new WorkbookSaver(
    { bytes, records: grid.readRecords(), shifts: grid.shifts },
    {
      run,
      ask: hooks.ask,
      async showFilteredRows(kept) {
        await grid.showFilteredRows(kept);
        return grid.readRecords();
      },
    },
  );

  async function addLayer(drawings: Map<string, (SheetChartModel | SheetImage)[]>): Promise<void> {
    await grid.rendered;
    if (signal.aborted) return;
    layers.push(createChartLayer(grid, new Map([...drawings].map(([name, list]) => [ids.get(name)!, list]))));
    onSheetActivated(grid.activeSheetId);
  }
  void addLayer(images);
  run('charts', bytes)
    .then(addLayer)
    .catch((error: unknown) => signal.aborted || console.warn('[sheet-editor] 图表解析失败:', errorMessage(error)));
  return { grid, saver, omitted };
}

function followTheme(grid: SheetGrid): () => void {
  const root = document.documentElement;
  const apply = () => grid.setDark(root.dataset.theme === 'dark');
  const observer = new MutationObserver(apply);
  observer.observe(root, { attributeFilter: ['data-theme'] });
  apply();
  return () => observer.disconnect();
}
