import type { CellRange } from '../address.ts';
import type { SheetDrawings } from '../drawings/types.ts';
import type { WorkbookChanges } from './changes.ts';
import type { GridWorkbook } from './records.ts';

/** The sheets of the loaded file that still exist, by their names there. */
export type KeptSheets = Map<string, { name: string; /** How its rows and columns have moved. */ shifts: string[] }>;

/** A sheet that the user has copied from one of the loaded file, which may be gone. */
export interface SheetCopy {
  /** The original's name in the loaded file. */
  original: string;
  name: string;
  shifts: string[];
}

/** What the sheet editor's worker does. Each call gets a worker of its own. */
export interface SheetJobs {
  /**
   * The workbook is JSON, which the page reads faster than it receives objects. `omitted` names what the grid can't show,
   * and `fixed` the results that don't follow changes. With `isComputed`, formulas without a stored result get one.
   */
  import(
    bytes: Uint8Array,
    isComputed: boolean,
  ): { json: string; drawings: SheetDrawings; omitted: string[]; fixed: string[] };
  /** Returns the charts and pictures of a saved file. */
  drawings(saved: Uint8Array): SheetDrawings;
  /** `isCurrent` tells whether all results were computed from the present values, so that the next reader can use them. */
  patch(source: Uint8Array, changes: WorkbookChanges, isCurrent: boolean): Uint8Array;
  /** Names, in Chinese, what the file holds and an export doesn't, and tells where the filters are that it keeps. */
  losses(
    saved: Uint8Array,
    loaded: Uint8Array,
    sheets: KeptSheets,
    copies: SheetCopy[],
  ): { losses: string[]; /** By sheet name. */ filters: Map<string, CellRange> };
  export(workbook: GridWorkbook, loaded: Uint8Array, sheets: KeptSheets, copies: SheetCopy[]): Uint8Array;
  preserve(
    exported: Uint8Array,
    loaded: Uint8Array,
    sheets: KeptSheets,
    copies: SheetCopy[],
    isCurrent: boolean,
  ): Uint8Array;
}

export interface SheetJobRequest<Name extends keyof SheetJobs = keyof SheetJobs> {
  name: Name;
  args: Parameters<SheetJobs[Name]>;
}

/** Sent before the formulas of a file are computed and after it, so that only this is timed. */
export type ImportPhase = 'computing' | 'computed';

export type SheetJobReply = { phase: ImportPhase } | { result: unknown } | { error: string; code: string | undefined };

/** The code of an error whose message is written for the user. */
export const SHEET_REFUSED = 'SHEET_REFUSED';
