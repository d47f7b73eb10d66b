import type { Workbook } from '../model.ts';

/** Computes the formulas without a stored result. The engine is large, so it loads only if there is one. */
export async function computeMissingResults(workbook: Workbook, warning: string): Promise<void> {
  const isMissing = workbook.worksheets.some(({ rows }) =>
    [...rows.values()].some(({ cells }) => cells.some((cell) => cell.formula && cell.value === undefined)),
  );
  if (!isMissing) return;
  try {
    await (await import('./compute-formulas.ts')).computeFormulas(workbook);
  } catch (error) {
    console.warn(warning, error);
  }
}
