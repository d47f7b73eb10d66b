import { type CellRange, matchCellRange } from '../address.ts';
import { LITERAL, shiftFormula } from './shift-formula.ts';

/** A cell or range of the formula's own sheet. */
const REFERENCE = new RegExp(
  String.raw`${LITERAL}|(?<![\p{L}\d_.$!:])(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?)(?![\p{L}\d_.(:!])`,
  'giu',
);
/** Others may need a range of the same size as another one, or fill as many cells. */
const TOTAL =
  /(?<![\p{L}\d_.])(?:AGGREGATE|AVERAGE|COUNTA?|COUNTIF|MAX|MEDIAN|MIN|PRODUCT|SUBTOTAL|SUM|SUMIF)\([^()]*$/iu;
const SKIPS_SUBTOTALS = /^=(?:AGGREGATE|SUBTOTAL)\(/i;

const rangesIn = (formula: string): CellRange[] =>
  Array.from(formula.matchAll(REFERENCE)).flatMap(([, reference]) => matchCellRange(reference ?? '') ?? []);

/** Returns the formula of another cell, or an empty text. Rows and columns count from 1. */
type FormulaAt = (row: number, column: number) => string;

/**
 * Whether the formula of a cell can be a part of the list above it: it is like the one above, or reads only its own row.
 * Any other could be computed from the list's total.
 */
export function isListItem(row: number, column: number, formulaAt: FormulaAt): boolean {
  const formula = formulaAt(row, column);
  const isInRow = ({ top, bottom }: CellRange) => top === row && bottom === row;
  const isAlike = rangesIn(formula).every(isInRow) || formula === shiftFormula(formulaAt(row - 1, column), 1, 0);
  return isAlike && !readsTotal(row, column, formulaAt);
}

/** Whether a cell reads itself or what is below it, also through other cells. */
function readsTotal(row: number, column: number, formulaAt: FormulaAt): boolean {
  // The loop also visits what is added while it runs.
  const formulas = new Set([formulaAt(row, column)]);
  for (const formula of formulas) {
    for (const { top, left, bottom, right } of rangesIn(formula)) {
      if (bottom >= row && left <= column && right >= column) return true;
      if (top === bottom && left === right) formulas.add(formulaAt(top, left));
    }
  }
  return false;
}

interface Place {
  row: number;
  column: number;
  /** The row of the last cell of the list, and that of the first formula below it. */
  last: number;
  next: number;
}

/**
 * Makes the totals of a list include a new cell below it. Takes all formulas further down in the column and the one in
 * the list's last cell, and returns those that change, by their index. There are none if one of them uses the cell for
 * something else.
 */
export function growTotals(formulas: string[], above: string, { row, column, last, next }: Place): Map<number, string> {
  // Where groups have subtotals, SUM(C2:C9)/2 is the grand total. It would count half of a number that has no subtotal.
  const isBelowSubtotal = growRanges(above, last, column) !== undefined;
  if (isBelowSubtotal && !SKIPS_SUBTOTALS.test(formulas[0] ?? '')) return new Map();
  // If the year's total already counts the blank months, that of its first half ends above them on purpose.
  const isCounted = ({ top, left, bottom, right }: CellRange) =>
    left <= column && right >= column && top <= row && (top > last || (bottom >= row && bottom < next));
  const grown = formulas.map((formula) => growRanges(formula, row, column, last));
  if (!grown[0] || formulas.some((formula) => rangesIn(formula).some(isCounted))) return new Map();
  return new Map(grown.flatMap((formula, index) => (formula ? [[index, formula]] : [])));
}

/** Returns undefined if nothing changes, or if the formula also has references that would have to change with it. */
function growRanges(formula: string, row: number, column: number, last = row - 1): string | undefined {
  let isWhole = true;
  const grown = formula.replace(REFERENCE, (token, reference: string | undefined, start: number) => {
    const range = matchCellRange(reference ?? '');
    if (!range || range.bottom < last || range.bottom >= row) return token;
    const isList = token.includes(':') && range.left === column && range.right === column;
    const isArgument = TOTAL.test(formula.slice(0, start)) && /^\s*[,)]/.test(formula.slice(start + token.length));
    if (!isList || !isArgument) isWhole = false;
    return token.replace(/\d+$/, String(row));
  });
  return isWhole && grown !== formula ? grown : undefined;
}
