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
  const [library, { json, drawings, omitted }] = await Promise.all([
    import('./grid/sheet-grid.ts'),
    runTimed('import', bytes, true).catch((error: unknown) =>
      timeout.signal.aborted ? run('import', bytes, false) : Promise.reject(error),
    ),
  ]);
  signal.throwIfAborted();
  const records = JSON.parse(json) as LoadedWorkbook;
  const ids = new Map(records.sheets.map(({ id, name }) => [name, id]));

  let insertDrawings: ((sheetId: string) => void) | undefined;
  const host = container.appendChild(document.createElement('div'));
  const onSheetActivated = (sheetId: string) => insertDrawings?.(sheetId);
  const grid = new library.SheetGrid(host, records, { ...hooks, onSheetActivated });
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
      ask: hooks.ask,
      async showFilteredRows(kept) {
        await grid.showFilteredRows(kept);
        return grid.readRecords();
      },
    },
  );

  void grid.rendered.then(() => {
    if (signal.aborted) return;
    insertDrawings = createChartLayer(grid, new Map([...drawings].map(([name, list]) => [ids.get(name)!, list])));
    insertDrawings(grid.activeSheetId);
  });
  return { grid, saver, omitted };
}
