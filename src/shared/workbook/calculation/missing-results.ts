import type { Workbook } from '../model.ts';

/** More of them would need over 2 GB of memory. */
const MAX_FORMULAS = 200_000;

/**
 * Computes the formulas without a stored result. The engine is large, so it loads only if there is one. Returns whether the
 * calculation has ended in time.
 */
export async function computeMissingResults(workbook: Workbook, limitMs: number, warning: string): Promise<boolean> {
  let count = 0;
  for (const { rows } of workbook.worksheets)
    for (const { cells } of rows.values())
      for (const { formula, value } of cells) if (formula && value === undefined) count += 1;
  if (count === 0) return true;
  if (count > MAX_FORMULAS) return false;
  try {
    return await (await import('./compute-formulas.ts')).computeFormulas(workbook, limitMs);
  } catch (error) {
    console.warn(warning, error);
    return true;
  }
}
