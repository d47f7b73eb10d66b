// Functions whose versions in the parser and in the library are wrong or missing.
import FormulaParser, { type Context } from 'fast-formula-parser';
import { serialToUtcDate } from '../dates.ts';
import { safeNumberFormat } from '../number-format.ts';
import {
  NO_VALUES,
  type SheetFunction,
  average,
  largest,
  ranked,
  smallest,
  sum,
  sumOfProducts,
  summarizing,
  unwrapFormulaArgument,
} from './aggregates.ts';
import { broadcast, intersect, isMatrix } from './arrays.ts';
import { overMatches, parseOperand } from './criteria.ts';
import { lookup, match } from './lookup.ts';
import { applyOperator } from './operators.ts';
import { resizedLike } from './references.ts';

const { FormulaError } = FormulaParser;

/** Reads a date from a serial number, a text or a blank cell. */
export const datePart =
  (part: (date: Date) => number, ofZero: number, date1904: boolean): SheetFunction =>
  (argument) => {
    const value = unwrapFormulaArgument(argument);
    if (value instanceof Error) return value;
    const serial = typeof value === 'string' ? parseOperand(value) : Number(value ?? 0);
    if (serial === undefined || Number.isNaN(serial)) return new FormulaError('#VALUE!');
    if (serial < 0) return new FormulaError('#NUM!');
    if (date1904) return part(serialToUtcDate(serial, true));
    // The first two months of 1900 are numbered as if the year were a leap year.
    return serial < 1 ? ofZero : part(serialToUtcDate(serial < 60 ? serial + 1 : serial, false));
  };

function remainder(value: unknown, divisor: unknown): unknown {
  const [a, b] = [applyOperator(value, '+', 0), applyOperator(divisor, '+', 0)];
  if (typeof a !== 'number') return a;
  if (typeof b !== 'number') return b;
  return b === 0 ? NO_VALUES : a - b * Math.floor(a / b);
}

/** In Chinese editions, a Chinese character counts as two bytes. Its second one is a zero here. */
const toBytes = (text: unknown) => String(text ?? '').replace(/[^\0-\xff]/g, '$&\0');
/** Half a character becomes a blank. */
const fromBytes = (bytes: string) =>
  bytes.replace(/([^\0-\xff])\0|[^\0-\xff]|\0/g, (_, whole?: string) => whole ?? ' ');

const partOfBytes =
  (cut: (bytes: string, ...numbers: number[]) => string): SheetFunction =>
  (text, ...numbers) =>
    [text, ...numbers].find((argument) => argument instanceof Error) ??
    fromBytes(cut(toBytes(text), ...numbers.map(Number)));

function yuanFormat(decimals: number): string {
  const amount = decimals > 0 ? `#,##0.${'0'.repeat(decimals)}` : '#,##0';
  return `¥${amount};¥-${amount}`;
}

/** The library's versions know no wildcards or dates in conditions, and its lookups fail on blank cells. */
export const OWN_FUNCTIONS: Record<string, SheetFunction> = {
  AVERAGEIFS: (values, ...pairs) => overMatches(values, pairs, summarizing(average)),
  COUNTIF: (values, condition) => overMatches(values, [values, condition], (matches) => matches.length),
  COUNTIFS: (...pairs) => overMatches(pairs[0], pairs, (matches) => matches.length),
  HYPERLINK: (address, text) => text ?? address,
  LARGE: ranked(-1),
  LEFTB: partOfBytes((bytes, count = 1) => bytes.slice(0, count)),
  LENB: (text) => toBytes(text).length,
  LOOKUP: lookup,
  MAXIFS: (values, ...pairs) => overMatches(values, pairs, summarizing(largest)),
  MIDB: partOfBytes((bytes, start = 1, count = 0) => bytes.slice(start - 1, start - 1 + count)),
  MINIFS: (values, ...pairs) => overMatches(values, pairs, summarizing(smallest)),
  MOD: remainder,
  RIGHTB: partOfBytes((bytes, count = 1) => bytes.slice(Math.max(0, bytes.length - count))),
  RMB: (amount, decimals = 2) =>
    amount instanceof Error ? amount : safeNumberFormat(yuanFormat(Number(decimals)), Number(amount), false),
  SMALL: ranked(1),
  SUMIFS: (values, ...pairs) => overMatches(values, pairs, summarizing(sum)),
  SUMPRODUCT: sumOfProducts,
  XMATCH: (wanted, list, mode) => match(wanted, list, mode === undefined || mode === '' ? 0 : -Number(mode)),
};

/** A lookup for a whole column, as in VLOOKUP(A:A,…), looks for the value in the formula's own row. */
export const lookingUp =
  (find: SheetFunction) =>
  (context: Context, ...args: unknown[]): unknown => {
    const [wanted, ...rest] = args.map(unwrapFormulaArgument);
    const { row, col: column, isArray } = context.position;
    if (!isMatrix(wanted) || isArray) return find(wanted, ...rest);
    const own = intersect(wanted, { row, column });
    return own === undefined ? new FormulaError('#VALUE!') : find(own, ...rest);
  };

export const summarizeIf =
  (summarize: (values: unknown[]) => unknown) =>
  (context: Context, range: unknown, condition: unknown, target: unknown = range): unknown =>
    overMatches(
      context.retrieveRef(resizedLike(range, target)),
      [context.retrieveRef(range), context.retrieveRef(condition)],
      summarizing(summarize),
    );

/** The parser's own IF takes every reference as true, whatever the cell holds. */
export function chooseBranch(context: Context, test: unknown, whenTrue: unknown, whenFalse: unknown = false): unknown {
  const choose = (value: unknown, first: unknown, second: unknown) => {
    if (value instanceof Error) return value;
    if (typeof value === 'string') return new FormulaError('#VALUE!');
    return (value ? first : second) ?? 0;
  };
  const value = test === null ? false : context.retrieveRef(test);
  if (!isMatrix(value)) return choose(Array.isArray(value) ? null : value, whenTrue, whenFalse);
  const { row, col: column, isArray } = context.position;
  if (!isArray) {
    const part = intersect(value, { row, column });
    return choose(part === undefined ? new FormulaError('#VALUE!') : part, whenTrue, whenFalse);
  }
  const branches = [whenTrue, whenFalse].map((branch) => (branch === null ? 0 : context.retrieveRef(branch)));
  return broadcast([value, ...branches], new FormulaError('#N/A'), choose);
}
