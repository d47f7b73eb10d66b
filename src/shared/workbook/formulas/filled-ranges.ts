import { LITERAL } from './shift-formula.ts';

const CELL = String.raw`(?:'(?:[^']|'')*'!|[\p{L}\d_.]+!)?\$?[A-Z]{1,3}\$?\d+`;
const FILLED = new RegExp(String.raw`(${CELL})#(?![\p{L}\d])|${LITERAL}`, 'gu');
const FILLED_CALL = new RegExp(String.raw`_xlfn\.ANCHORARRAY\((${CELL})\)|${LITERAL}`, 'gu');

/** `A1#` means all cells that the formula in A1 fills. In a file, it is a call. */
export const writeFilledRanges = (formula: string): string =>
  formula.replace(FILLED, (token, cell?: string) => (cell ? `_xlfn.ANCHORARRAY(${cell})` : token));

export const readFilledRanges = (stored: string): string =>
  stored.replace(FILLED_CALL, (token, cell?: string) => (cell ? `${cell}#` : token));
