import type { DefinedName } from '../model.ts';
import { LITERAL, shiftFormula } from './shift-formula.ts';

const NAME = new RegExp(String.raw`${LITERAL}|(?<![\p{L}\d_.$!])([\p{L}_][\p{L}\d_.]*)(?![\p{L}\d_.(!:\[])`, 'gu');

/** Returns a function that puts what defined names stand for into a formula, since the parser knows no Chinese names. */
export function createNameReplacer(names: DefinedName[]): (formula: string, sheetName: string) => string {
  const keyOf = (name: string, scope = '') => `${scope}!${name.toLowerCase()}`;
  // A relative reference depends on the cell that uses the name.
  const fixed = names.filter(({ formula }) => formula && shiftFormula(formula, 1, 1) === formula);
  const formulas = new Map(fixed.map(({ name, formula, scope }) => [keyOf(name, scope), `(${formula})`]));
  if (formulas.size === 0) return (formula) => formula;
  return (formula, sheetName) =>
    formula.replace(NAME, (token, name?: string) =>
      name ? (formulas.get(keyOf(name, sheetName)) ?? formulas.get(keyOf(name)) ?? token) : token,
    );
}
