import { errorMessage } from '#shared/lib/errors';
import type { CellRange } from '#shared/workbook/address';
import { findChanges } from '#shared/workbook/grid/changes';
import type { KeptSheets, SheetCopy } from '#shared/workbook/grid/protocol';
import type { GridWorkbook } from '#shared/workbook/grid/records';
import { historyOf } from './grid/shift-log.ts';
import type { RunJob } from './run-job.ts';

/** A file, and the state of the grid that it holds. */
export interface WorkbookVersion {
  bytes: Uint8Array;
  records: GridWorkbook;
  /** Tells whether rows or columns were inserted, deleted or moved between two versions. */
  shifts: string;
  /** What the file before had and an export has dropped, by its Chinese name. */
  losses?: string[];
}

export type SaveQuestion = { kind: 'export'; losses: string[] } | { kind: 'without-drawings' };

interface SaverDeps {
  run: RunJob;
  /** Whether the grid has computed all results from the present values. */
  isCurrent(): boolean;
  /** Resolves to whether the user agrees. */
  ask(question: SaveQuestion): Promise<boolean>;
  /** Shows the rows again whose filter isn't in `kept`, by sheet name, and returns what the grid holds then. */
  showFilteredRows(kept: ReadonlyMap<string, CellRange>): Promise<GridWorkbook>;
}

/** Turns the grid's state into a file: by patching cells where that is enough, and else by an export. */
export class WorkbookSaver {
  readonly #deps: SaverDeps;
  /** Drawings and filters can't be edited, so every export takes them from here, even after one that had to drop them. */
  readonly #loaded: { bytes: Uint8Array; names: Map<string, string> };
  #saved: WorkbookVersion;

  constructor(loaded: WorkbookVersion, deps: SaverDeps) {
    this.#deps = deps;
    this.#loaded = { bytes: loaded.bytes, names: new Map(loaded.records.sheets.map(({ id, name }) => [id, name])) };
    this.#saved = loaded;
  }

  /** What had moved when the file was loaded or last saved. */
  get savedShifts(): string {
    return this.#saved.shifts;
  }

  /** Resolves to undefined if the user cancels. */
  async build(records: GridWorkbook, shifts: string): Promise<WorkbookVersion | undefined> {
    const saved = this.#saved;
    const changes = shifts === saved.shifts ? findChanges(saved.records, records) : undefined;
    if (!changes) return this.#export(records, shifts);
    return { bytes: await this.#deps.run('patch', saved.bytes, changes, this.#deps.isCurrent()), records, shifts };
  }

  /** Call it once the version is on disk. */
  accept(version: WorkbookVersion): void {
    this.#saved = version;
  }

  async #export(records: GridWorkbook, shifts: string): Promise<WorkbookVersion | undefined> {
    const { run, ask, showFilteredRows, isCurrent } = this.#deps;
    if (records.sheets.length === 0) return undefined;
    const { bytes, names } = this.#loaded;
    const sheets: KeptSheets = new Map();
    const copies: SheetCopy[] = [];
    for (const { id, name } of records.sheets) {
      const history = historyOf(id, shifts.split(','));
      const original = names.get(history.originalId);
      if (!original) continue;
      if (id === history.originalId) sheets.set(original, { name, shifts: history.shifts });
      else copies.push({ original, name, shifts: history.shifts });
    }
    const { losses, filters } = await run('losses', this.#saved.bytes, bytes, sheets, copies);
    if (!(await ask({ kind: 'export', losses }))) return undefined;
    const version = { records: await showFilteredRows(filters), shifts, losses };
    const exported = await run('export', version.records, bytes, sheets, copies);
    try {
      return { ...version, bytes: await run('preserve', exported, bytes, sheets, copies, isCurrent()) };
    } catch (error) {
      console.warn('[sheet-editor] 图表保留失败，按纯单元格写回:', errorMessage(error));
      return (await ask({ kind: 'without-drawings' })) ? { ...version, bytes: exported } : undefined;
    }
  }
}
