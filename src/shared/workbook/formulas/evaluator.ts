import FormulaParser from 'fast-formula-parser';
import { type CellRange, MAX_COLUMNS, MAX_ROWS } from '../address.ts';
import { type Workbook, type WorkbookCell, findCell, findWorksheet } from '../model.ts';
import { type Matrix, intersect, isMatrix, withOrigin } from './arrays.ts';
import { LIBRARY_GENERIC_ERROR, isExcelErrorCode } from './error-codes.ts';
import { createFunctionTables } from './functions.ts';
import { createNameReplacer } from './names.ts';
import { applyOperator, applySigns } from './operators.ts';

/** An error is its code, null is an empty cell, and undefined means that the value can't be computed. */
export type ResolvedValue = number | string | boolean | null | undefined;

export interface FormulaEvaluator {
  /** Returns the cell's stored result unless that is an error, and computes it otherwise. Never throws. */
  evaluateCell(cell: WorkbookCell, formula: string | undefined): ResolvedValue;
}

const MAX_EVALUATED_CELLS = 200_000;
const MAX_RANGE_CELLS = 100_000;
const MAX_UNCLIPPED_CELLS = 10_000;
const MAX_KEPT_RANGES = 20;
/** Formulas that are not computed by then are shown as they are written. */
const MAX_EVALUATION_MS = 30_000;
const NOT_EVALUABLE = 'spreadsheet formula dependency not evaluable';

export function createFormulaEvaluator(workbook: Workbook): FormulaEvaluator {
  return new Evaluator(workbook);
}

/**
 * The parser can't be re-entered. A formula that reads cells which are not computed yet is abandoned and tried again
 * after them, so a long chain of formulas needs no deep call stack either.
 */
class Evaluator implements FormulaEvaluator {
  readonly #workbook: Workbook;
  readonly #parser: FormulaParser;
  readonly #replaceNames: ReturnType<typeof createNameReplacer>;
  readonly #cache = new Map<WorkbookCell, ResolvedValue>();
  readonly #inProgress = new Set<WorkbookCell>();
  readonly #visited = new Set<WorkbookCell>();
  /** The values of the last ranges, since a column of formulas often reads the same ones. */
  readonly #ranges = new Map<string, Matrix>();
  #circularReads = 0;
  readonly #deadline = performance.now() + MAX_EVALUATION_MS;
  /** Formula cells to compute, the last one first. */
  readonly #pending: WorkbookCell[] = [];

  constructor(workbook: Workbook) {
    this.#workbook = workbook;
    this.#replaceNames = createNameReplacer(workbook.names);
    this.#parser = new FormulaParser({
      ...createFunctionTables(workbook),
      onVariable() {
        // The name is missing or can't be replaced, and "#NAME?" would blame the file for that.
        throw new Error(NOT_EVALUABLE);
      },
      onCell: ({ sheet, row, col }) => toOperand(this.#resolveCell(sheet, row, col)),
      onRange: ({ sheet, from, to }) => {
        const rows = [from.row ?? 1, to.row ?? MAX_ROWS];
        const columns = [from.col ?? 1, to.col ?? MAX_COLUMNS];
        const [top, bottom] = [Math.min(...rows), Math.max(...rows)];
        const [left, right] = [Math.min(...columns), Math.max(...columns)];
        return this.#rangeValues(sheet, { top, left, bottom, right });
      },
    });
    const parser = this.#parser;
    const valueOf = (operand: unknown) => (operand === null ? null : parser.retrieveRef(operand));
    parser.utils.applyInfix = (left, operator, right) => applyOperator(valueOf(left), operator, valueOf(right));
    parser.utils.applyPrefix = (signs, value) => applySigns(signs, valueOf(value));
    parser.utils.applyPostfix = (value) => applyOperator(valueOf(value), '/', 100);
    parser.funsNeedContextAndNoDataRetrieve.push('OFFSET', 'INDIRECT', 'SUBTOTAL', 'AGGREGATE');
  }

  evaluateCell({ sheetName, row, column }: WorkbookCell, formula: string | undefined): ResolvedValue {
    if (!formula) return undefined;
    try {
      const value = this.#resolveCell(sheetName, row, column);
      const [cell] = this.#pending;
      if (!cell) return value;
      this.#computePending();
      return this.#cache.get(cell);
    } catch {
      return undefined;
    }
  }

  #computePending(): void {
    for (let cell = this.#pending.at(-1); cell; cell = this.#pending.at(-1)) {
      if (!this.#cache.has(cell)) {
        const waiting = this.#pending.length;
        this.#inProgress.add(cell);
        const value = this.#evaluateFormula(cell);
        if (this.#pending.length > waiting) continue;
        this.#inProgress.delete(cell);
        this.#cache.set(cell, value);
      }
      this.#pending.pop();
    }
  }

  #evaluateFormula({ formula = '', row, column, sheetName, isArrayFormula }: WorkbookCell): ResolvedValue {
    if (performance.now() > this.#deadline) return undefined;
    try {
      const position = { row, col: column, sheet: sheetName, isArray: isArrayFormula };
      const outcome = this.#parser.parse(this.#replaceNames(formula, sheetName), position, true);
      if (!isMatrix(outcome) || isArrayFormula) return normalizeFormulaOutcome(outcome);
      const own = intersect(outcome, { row, column });
      return own === undefined ? '#VALUE!' : normalizeFormulaOutcome(own);
    } catch {
      return undefined;
    }
  }

  #resolveCell(sheetName: string, row: number, column: number): ResolvedValue {
    const sheet = findWorksheet(this.#workbook, sheetName);
    return sheet && this.#read(findCell(sheet, row, column));
  }

  #rangeValues(sheetName: string, range: CellRange): Matrix {
    const key = [sheetName, range.top, range.left, range.bottom, range.right].join('!');
    const known = this.#ranges.get(key);
    if (known) return known;
    const circularReads = this.#circularReads;
    const values = withOrigin(this.#resolveRange(sheetName, range), { row: range.top, column: range.left });
    // A formula that reads itself sees an error there, which others don't.
    if (circularReads === this.#circularReads) this.#ranges.set(key, values);
    if (this.#ranges.size > MAX_KEPT_RANGES) this.#ranges.delete(this.#ranges.keys().next().value!);
    return values;
  }

  #resolveRange(sheetName: string, range: CellRange): Matrix {
    const sheet = findWorksheet(this.#workbook, sheetName);
    if (!sheet) return [];
    const [top, left] = [Math.max(1, range.top), Math.max(1, range.left)];
    let [height, width] = [range.bottom - top + 1, range.right - left + 1];
    // A small range keeps the blank cells beyond the used ones, which a formula may count.
    if (height * width > MAX_UNCLIPPED_CELLS) {
      height = Math.min(height, Math.max(1, sheet.rowCount) - top + 1);
      width = Math.min(width, Math.max(1, sheet.columnCount) - left + 1);
    }
    if (height < 1 || width < 1) return [];
    if (height * width > MAX_RANGE_CELLS) throw new Error('spreadsheet formula range too large');
    let isComplete = true;
    const values: Matrix = [];
    for (let row = top; row < top + height; row++) {
      const line: unknown[] = [];
      for (let column = left; column < left + width; column++) {
        const value = this.#read(findCell(sheet, row, column));
        if (value === undefined) isComplete = false;
        else line.push(typeof value === 'string' ? toOperand(value) : value);
      }
      values.push(line);
    }
    // All formulas of the range are queued before the one that reads it is given up.
    if (!isComplete) throw new Error(NOT_EVALUABLE);
    return values;
  }

  /** Queues a formula cell that is not computed yet, and returns undefined for it. */
  #read(cell: WorkbookCell | undefined): ResolvedValue {
    if (!cell) return null;
    const known = this.#cache.get(cell);
    if (known !== undefined || this.#cache.has(cell)) return known;
    if (this.#inProgress.has(cell)) {
      this.#circularReads += 1;
      return '#REF!';
    }
    if (!this.#visited.has(cell) && this.#visited.size >= MAX_EVALUATED_CELLS) {
      throw new Error('spreadsheet formula evaluation budget exhausted');
    }
    this.#visited.add(cell);
    const stored = normalizeScalar(typeof cell.value === 'object' ? cell.value.error : cell.value);
    if (cell.formula && (stored === null || isExcelErrorCode(stored))) {
      this.#pending.push(cell);
      return undefined;
    }
    this.#cache.set(cell, stored);
    return stored;
  }
}

/** An error code becomes an error again, so that it spreads through sums and IFERROR sees it. */
function toOperand(value: ResolvedValue): unknown {
  if (value === undefined) throw new Error(NOT_EVALUABLE);
  return isExcelErrorCode(value) ? new FormulaParser.FormulaError(String(value).trim().toUpperCase()) : value;
}

function normalizeFormulaOutcome(outcome: unknown): ResolvedValue {
  if (Array.isArray(outcome)) return normalizeFormulaOutcome(outcome[0]);
  if (!(outcome instanceof FormulaParser.FormulaError)) return normalizeScalar(outcome);
  return outcome.error === LIBRARY_GENERIC_ERROR ? undefined : outcome.error;
}

function normalizeScalar(value: unknown): ResolvedValue {
  if (typeof value === 'number') return Number.isFinite(value) ? value : '#NUM!';
  return typeof value === 'string' || typeof value === 'boolean' ? value : null;
}
