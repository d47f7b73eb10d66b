import { errorMessage } from '#shared/lib/errors';
import { findChanges } from '#shared/workbook/grid/changes';
import type { GridWorkbook } from '#shared/workbook/grid/records';
import type { RunJob } from './run-job.ts';

/** A file, and the state of the grid that it holds. */
export interface WorkbookVersion {
  bytes: Uint8Array;
  records: GridWorkbook;
  /** Tells whether rows or columns were inserted, deleted or moved between two versions. */
  shifts: string;
}

export type SaveQuestion = { kind: 'export'; losses: string[] } | { kind: 'without-drawings' };

interface SaverDeps {
  run: RunJob;
  /** Resolves to whether the user agrees. */
  ask(question: SaveQuestion): Promise<boolean>;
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

  get savedRecords(): GridWorkbook {
    return this.#saved.records;
  }

  /** Resolves to undefined if the user cancels. */
  async build(records: GridWorkbook, shifts: string): Promise<WorkbookVersion | undefined> {
    const saved = this.#saved;
    const changes = shifts === saved.shifts ? findChanges(saved.records, records) : undefined;
    const bytes = changes ? await this.#deps.run('patch', saved.bytes, changes) : await this.#export(records, shifts);
    return bytes && { bytes, records, shifts };
  }

  /** Call it once the version is on disk. */
  accept(version: WorkbookVersion): void {
    this.#saved = version;
  }

  async #export(records: GridWorkbook, shifts: string): Promise<Uint8Array | undefined> {
    const { run, ask } = this.#deps;
    if (records.sheets.length === 0) return undefined;
    const { bytes, names } = this.#loaded;
    const sheets = new Map(
      records.sheets.flatMap(({ id, name }) => {
        const loadedName = names.get(id);
        const own = shifts.split(',').filter((shift) => shift.startsWith(`${id} `));
        return loadedName ? [[loadedName, { name, shifts: own }] as const] : [];
      }),
    );
    const losses = await run('losses', this.#saved.bytes, bytes, sheets);
    if (!(await ask({ kind: 'export', losses }))) return undefined;
    const exported = await run('export', records, bytes, sheets);
    try {
      return await run('preserve', exported, bytes, sheets);
    } catch (error) {
      console.warn('[sheet-editor] 图表保留失败，按纯单元格写回:', errorMessage(error));
      return (await ask({ kind: 'without-drawings' })) ? exported : undefined;
    }
  }
}
