import type { GridRange } from '#shared/workbook/grid/records';

const SHIFT = /^sheet\.mutation\.(insert|remove|move)-(row|col)/;

export interface ShiftParams {
  subUnitId?: string;
  /** The one that was inserted. */
  sheet?: { id: string };
  range?: GridRange;
  sourceRange?: GridRange;
  targetRange?: GridRange;
}

/** Where a sheet comes from, and how its rows and columns have moved since. */
export interface SheetHistory {
  originalId: string;
  shifts: string[];
}

/** `steps` is the state of a log, in parts. What had moved in a sheet before it was copied has moved in the copy, too. */
export function historyOf(id: string, steps: readonly string[]): SheetHistory {
  const copied = steps.findLastIndex((step) => step.startsWith(`${id} copy `));
  const own = steps.slice(copied + 1).filter((step) => step.startsWith(`${id} `));
  if (copied < 0) return { originalId: id, shifts: own };
  const { originalId, shifts } = historyOf(steps[copied]!.split(' ')[2]!, steps.slice(0, copied));
  return { originalId, shifts: [...shifts, ...own] };
}

/**
 * Records copied sheets, and inserted, deleted and moved rows and columns, which a comparison of cells can't see. A step that is
 * followed by its opposite, as after an undo, is dropped.
 */
export class ShiftLog {
  readonly #steps: { step: string; opposite: string }[] = [];

  /** Is the same at two times only if every row and column is in the same place. */
  get state(): string {
    return this.#steps.map(({ step }) => step).join();
  }

  recordCopy(id: string, originalId: string): void {
    const copy = `${id} copy ${originalId}`;
    // An undone deletion inserts the sheet again, with what has moved in it.
    if (!this.#steps.some(({ step }) => step === copy)) this.#add(copy, `${id} remove`);
  }

  recordRemoval(id: string): void {
    if (this.#steps.at(-1)?.opposite === `${id} remove`) this.#steps.pop();
  }

  /** `countOf` returns how many rows or columns the sheet has after the mutation. */
  record(mutation: string, params: ShiftParams, countOf: (axis: 'row' | 'col') => number): void {
    const [, kind, axis] = SHIFT.exec(mutation) ?? [];
    if (!kind) return;
    const span = (range: GridRange | undefined) =>
      axis === 'row' ? [range!.startRow, range!.endRow] : [range!.startColumn, range!.endColumn];
    const describe = (what: string, ...lines: number[]) => [params.subUnitId, axis, what, ...lines].join(' ');
    let step: string;
    let opposite: string;
    if (kind === 'move') {
      // A move swaps two neighbouring blocks: from `start` to `middle`, and from there to `end`.
      const [[first = 0, last = 0], [target = 0]] = [span(params.sourceRange), span(params.targetRange)];
      const [start, middle, end] = target < first ? [target, first, last + 1] : [first, last + 1, target];
      [step, opposite] = [describe(kind, start, middle, end), describe(kind, start, start + end - middle, end)];
    } else {
      const lines = span(params.range);
      // Nothing moves at the end of the sheet, where pasting a long list adds the rows that it needs.
      const [first = 0, last = 0] = lines;
      if (countOf(axis as 'row' | 'col') === (kind === 'insert' ? last + 1 : first)) return;
      [step, opposite] = [describe(kind, ...lines), describe(kind === 'insert' ? 'remove' : 'insert', ...lines)];
    }
    this.#add(step, opposite);
  }

  #add(step: string, opposite: string): void {
    if (this.#steps.at(-1)?.opposite === step) this.#steps.pop();
    else this.#steps.push({ step, opposite });
  }
}
