import { columnLabel } from '../address.ts';
import { LITERAL } from './shift-formula.ts';

/** A range within one column, or a cell, of the formula's own sheet. */
const REFERENCE = new RegExp(
  String.raw`${LITERAL}|(?<![\p{L}\d_.$!:])\$?([A-Z]{1,3})\$?(\d+)(?::\$?\1\$?(\d+))?(?![\p{L}\d_.(:!])`,
  'gu',
);

/** Makes the ranges that end above the cell include it. Returns undefined if there are none, or if the cell has another role. */
export function growRanges(formula: string, row: number, column: number): string | undefined {
  let isOperand = false;
  const grown = formula.replace(REFERENCE, (token, label?: string, first?: string, last?: string) => {
    if (label !== columnLabel(column + 1)) return token;
    if (!last && Number(first) === row + 1) isOperand = true;
    return Number(last) === row ? token.replace(/\d+$/, String(row + 1)) : token;
  });
  return isOperand || grown === formula ? undefined : grown;
}
