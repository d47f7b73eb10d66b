import type { Workbook } from '../model.ts';

/** A sheet before its cells or its names. */
export const SHEET_NAME = /"[^"]*"|#[A-Z\d/]+!|'((?:[^'[]|'')+)'!|(?<![\p{L}\p{M}\p{N}_.\]])([\p{L}\p{M}\p{N}_.]+)!/gu;

/** Gives formulas without a result the error that other programs show for them, and that the engine wouldn't find. */
export function markErrors({ worksheets }: Workbook, error: string, isWrong: (formula: string) => boolean): void {
  for (const { rows } of worksheets) {
    for (const { cells } of rows.values()) {
      for (const cell of cells)
        if (cell.formula && cell.value === undefined && isWrong(cell.formula)) cell.value = { error };
    }
  }
}

/**
 * Returns what tells whether a formula names a sheet that a script has renamed or deleted. The engine would look for the cells
 * in the formula's own sheet.
 */
export function findMissingSheets({ worksheets }: Workbook): (formula: string) => boolean {
  const names = new Set(worksheets.map(({ name }) => name.toLowerCase()));
  return (formula) =>
    formula.includes('!') &&
    Array.from(formula.matchAll(SHEET_NAME)).some(([, quoted, name = quoted?.replaceAll("''", "'")]) =>
      name?.split(':').some((each) => !names.has(each.toLowerCase())),
    );
}
