// A worker thread that computes a workbook's formulas as the preview does, and returns them with both results.
import { readFile } from 'node:fs/promises';
import { parentPort } from 'node:worker_threads';
import { openOfficeArchive } from '#shared/files/office-archive';
import { type CellRange, columnLabel, parseCellRange } from '#shared/workbook/address';
import { computeMissingResults } from '#shared/workbook/calculation/missing-results';
import { type CellValue, findCell, findWorksheet } from '#shared/workbook/model';
import { loadWorkbook } from '#shared/workbook/package/load-workbook';

/**
 * Sent from the worker to the main thread as a message, so it holds plain data only.
 */
export interface ComputedFormula {
  cell: string;
  formula: string;
  stored: CellValue;
  /**
   * Undefined if the calculation left the cell without a result.
   */
  computed: CellValue | undefined;
}

/** These keep their stored results, also for the formulas that use them. */
const VOLATILE = /\b(?:NOW|TODAY|RAND|RANDBETWEEN|RANDARRAY)\(/i;

async function computeWorkbook(path: string): Promise<ComputedFormula[]> {
  const workbook = loadWorkbook(openOfficeArchive(await readFile(path)));
  const results = workbook.worksheets.flatMap(({ name, rows }) => {
    const cells = [...rows.values()].flatMap((row) => row.cells);
    // Only the cell that holds an array formula has its text, so the covered ranges are collected
    // first. With a formula in A1 for A1:A3, the cells A2 and A3 are then checked under that
    // formula too.
    const arrays = cells.flatMap(({ formula, arrayRange }) =>
      formula && arrayRange ? { formula, ...parseCellRange(arrayRange) } : [],
    );
    return cells.flatMap((cell) => {
      const { row, column, value, fallback } = cell;
      const stored = value ?? fallback;
      const isInside = ({ top, left, bottom, right }: CellRange) =>
        row >= top && row <= bottom && column >= left && column <= right;
      const formula = cell.formula ?? arrays.find(isInside)?.formula;
      if (!formula || stored === undefined || VOLATILE.test(formula)) return [];
      // Clearing the value is what makes the calculation treat the cell as missing. This is done
      // for all sheets before it starts, so formulas build on computed results and not on stored
      // ones.
      cell.value = undefined;
      return { sheet: name, row, column, formula, stored };
    });
  });
  await computeMissingResults(workbook, 120_000, 'The calculation failed:');
  return results.map(({ sheet, row, column, formula, stored }) => ({
    cell: `${sheet}!${columnLabel(column)}${row}`,
    formula,
    stored,
    computed: findCell(findWorksheet(workbook, sheet)!, row, column)?.value,
  }));
}

// A failure sends no message. The unhandled rejection ends the thread with an error, which reaches
// the waiting main thread.
parentPort!.on('message', (path: string) => {
  void computeWorkbook(path).then((formulas) => parentPort!.postMessage(formulas));
});
