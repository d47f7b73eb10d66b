// The parser's own operators see only the first element of an array, and compare texts and blank cells wrongly.
import FormulaParser from 'fast-formula-parser';
import { broadcast } from './arrays.ts';

const { FormulaError } = FormulaParser;
const errorOf = (code: string) => new FormulaError(code);

/** A blank cell is 0. Returns an error for a text that is no number. */
function toNumber(value: unknown): number | Error {
  if (value instanceof Error) return value;
  if (typeof value === 'string' && !value.trim()) return errorOf('#VALUE!');
  const number = Number(value ?? 0);
  return Number.isNaN(number) ? errorOf('#VALUE!') : number;
}

/** Spreadsheets calculate with 15 digits, so that 0.1+0.2 equals 0.3. */
const rounded = (number: number) => Number(number.toPrecision(15));

function toText(value: unknown): string {
  if (typeof value === 'boolean') return String(value).toUpperCase();
  return String((typeof value === 'number' ? rounded(value) : value) ?? '');
}

const TYPE_ORDER = ['number', 'string', 'boolean'];

/** Negative if `left` comes first. Numbers come before texts, and letter case doesn't matter. */
export function compareValues(left: unknown, right: unknown): number {
  const blankAs = (other: unknown) => (typeof other === 'string' ? '' : typeof other === 'boolean' ? false : 0);
  const [a, b] = [left ?? blankAs(right), right ?? blankAs(left)];
  if (typeof a !== typeof b) return TYPE_ORDER.indexOf(typeof a) - TYPE_ORDER.indexOf(typeof b);
  if (typeof a !== 'string') return rounded(Number(a)) - rounded(Number(b));
  const [first, second] = [a.toLowerCase(), String(b).toLowerCase()];
  return first === second ? 0 : first < second ? -1 : 1;
}

const COMPARISONS: Record<string, (order: number) => boolean> = {
  '=': (order) => order === 0,
  '<>': (order) => order !== 0,
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
};

const CALCULATIONS: Record<string, (a: number, b: number) => number | Error> = {
  '+': (a, b) => a + b,
  '-': (a, b) => a - b,
  '*': (a, b) => a * b,
  '/': (a, b) => (b === 0 ? errorOf('#DIV/0!') : a / b),
  '^': (a, b) => a ** b,
};

export function applyOperator(left: unknown, operator: string, right: unknown): unknown {
  return broadcast([left, right], errorOf('#N/A'), (a, b) => {
    if (a instanceof Error) return a;
    if (b instanceof Error) return b;
    const compare = COMPARISONS[operator];
    if (compare) return compare(compareValues(a, b));
    if (operator === '&') return toText(a) + toText(b);
    const [first, second] = [toNumber(a), toNumber(b)];
    if (first instanceof Error) return first;
    if (second instanceof Error) return second;
    const result = CALCULATIONS[operator]!(first, second);
    return result instanceof Error || Number.isFinite(result) ? result : errorOf('#NUM!');
  });
}

/** "--" turns a truth value into a number. */
export function applySigns(signs: string[], value: unknown): unknown {
  return signs.reduce<unknown>((result, sign) => (sign === '-' ? applyOperator(0, '-', result) : result), value ?? 0);
}
