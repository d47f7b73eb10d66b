import { errorMessage } from '#shared/lib/errors';
import type { SheetDrawings } from '#shared/workbook/drawings/types';
import type { GridWorkbook, LoadedWorkbook } from '#shared/workbook/grid/records';
import { createChartLayer } from './chart-layer.tsx';
import type { GridHooks, SheetGrid } from './grid/sheet-grid.ts';
import { createJobRunner } from './run-job.ts';
import { type SaveQuestion, WorkbookSaver, type WorkbookVersion } from './workbook-saver.ts';

export interface OpenWorkbook {
  grid: SheetGrid;
  saver: WorkbookSaver;
  /** What the file has and the grid doesn't show, by its Chinese name. */
  omitted: string[];
  /** The results that the grid shows, but doesn't compute again. */
  fixed: string[];
  /** Call it once the version is on disk. Its charts show the new values. */
  accept(version: WorkbookVersion): void;
}

export interface WorkbookHooks extends Omit<GridHooks, 'onSheetActivated'> {
  ask(question: SaveQuestion): Promise<boolean>;
}

/** The engine itself would stop a little later, with a part of the results. */
const MAX_COMPUTING_MS = 30_000;

/** Shows a file in a new grid inside `container`, until the signal aborts. */
export async function openWorkbook(
  container: HTMLElement,
  bytes: Uint8Array,
  hooks: WorkbookHooks,
  signal: AbortSignal,
): Promise<OpenWorkbook> {
  const run = createJobRunner(signal);
  const timeout = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const runTimed = createJobRunner(AbortSignal.any([signal, timeout.signal]), (phase) => {
    clearTimeout(timer);
    if (phase === 'computing') timer = setTimeout(() => timeout.abort(), MAX_COMPUTING_MS);
  });
  const [library, { json, drawings, omitted, fixed }] = await Promise.all([
    import('./grid/sheet-grid.ts'),
    runTimed('import', bytes, true).catch((error: unknown) =>
      timeout.signal.aborted ? run('import', bytes, false) : Promise.reject(error),
    ),
  ]);
  signal.throwIfAborted();
  const records = JSON.parse(json) as LoadedWorkbook;
  const host = container.appendChild(document.createElement('div'));
  const onSheetActivated = (sheetId: string) => void layer.show(sheetId);
  const grid = new library.SheetGrid(host, records, { ...hooks, onSheetActivated });
  const layer = createChartLayer(grid);
  signal.addEventListener('abort', () => {
    host.remove();
    // The grid has a React root of its own, which can't be unmounted while ours is rendering.
    setTimeout(() => grid.dispose());
  });
  const loaded = grid.readRecords();
  for (const [sheet, row, column] of records.newResults) {
    const cell = loaded.sheets[sheet]?.cellData[row]?.[column];
    // Differs from every result, so the next save adds it. With only some results in the file, a program that reads them
    // without computing the formulas would count with those.
    if (cell) Object.assign(cell, { v: NaN, t: undefined });
  }
  const saver = new WorkbookSaver(
    { bytes, records: loaded, shifts: grid.shifts },
    {
      run,
      isCurrent: () => records.isCurrent && !grid.hasUncertainResults,
      ask: hooks.ask,
      async showFilteredRows(kept) {
        await grid.showFilteredRows(kept);
        return grid.readRecords();
      },
    },
  );

  const showDrawings = (named: SheetDrawings, { sheets }: GridWorkbook) =>
    layer.update(new Map(sheets.filter(({ name }) => named.has(name)).map(({ id, name }) => [id, named.get(name)!])));
  void grid.rendered.then(() => (signal.aborted ? undefined : showDrawings(drawings, loaded)));

  const hasCharts = Array.from(drawings.values()).some((list) => list.some((drawing) => !('source' in drawing)));
  let saved: WorkbookVersion | undefined;
  async function updateCharts(version: WorkbookVersion): Promise<void> {
    const current = await run('drawings', version.bytes);
    if (saved === version) await showDrawings(current, version.records);
  }
  return {
    grid,
    saver,
    omitted,
    fixed,
    accept(version) {
      saver.accept(version);
      saved = version;
      if (!hasCharts) return;
      updateCharts(version).catch((error: unknown) => {
        if (!signal.aborted) console.warn('[sheet-editor] 图表更新失败:', errorMessage(error));
      });
    },
  };
}
