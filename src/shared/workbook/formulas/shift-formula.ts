import { MAX_COLUMNS, MAX_ROWS, columnLabel, decodeCellAddress } from '../address.ts';

/** Texts, quoted sheet names and table columns, whose content only looks like a formula. */
export const LITERAL = String.raw`"[^"]*"|'[^']*'|\[(?:[^[\]]|\[[^\]]*\])*\]`;
const REFERENCE = new RegExp(
  String.raw`${LITERAL}|(?<![\p{L}\d_.])(\$?[A-Z]{1,3}\$?\d+|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\d_.(!\[])`,
  'giu',
);

/** What would be before the first line of a sheet is counted from its last one. */
const wrap = (line: number, count: number) => ((line + count - 1) % count) + 1;

/** Returns the formula as it reads when copied by this many rows and columns. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  const shift = (part: string) => {
    if (part.startsWith('$')) return part;
    if (/\d/.test(part)) return String(wrap(Number(part) + rows, MAX_ROWS));
    return columnLabel(wrap(decodeCellAddress(`${part}1`).column + columns, MAX_COLUMNS));
  };
  return formula.replace(REFERENCE, (token, reference?: string) =>
    reference ? reference.replace(/\$?(?:[A-Z]+|\d+)/gi, shift) : token,
  );
}
