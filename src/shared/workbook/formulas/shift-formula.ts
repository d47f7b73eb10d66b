import { columnLabel, decodeCellAddress } from '../address.ts';

/** Texts, quoted sheet names and table columns, whose content only looks like a formula. */
export const LITERAL = String.raw`"[^"]*"|'[^']*'|\[(?:[^[\]]|\[[^\]]*\])*\]`;
const REFERENCE = new RegExp(
  String.raw`${LITERAL}|(?<![\p{L}\d_.])(\$?[A-Z]{1,3}\$?\d+|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\d_.(!\[])`,
  'gu',
);

/** Returns the formula as it reads when copied by this many rows and columns. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  const shift = (part: string) => {
    if (part.startsWith('$')) return part;
    return /\d/.test(part) ? String(Number(part) + rows) : columnLabel(decodeCellAddress(`${part}1`).column + columns);
  };
  return formula.replace(REFERENCE, (token, reference?: string) =>
    reference ? reference.replace(/\$?(?:[A-Z]+|\d+)/g, shift) : token,
  );
}
