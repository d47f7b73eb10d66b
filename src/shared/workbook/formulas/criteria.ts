import FormulaParser from 'fast-formula-parser';
import { utcToSerial } from '../dates.ts';
import { type Matrix, broadcast, isMatrix } from './arrays.ts';
import { compareValues } from './operators.ts';

type Test = (value: unknown) => boolean;

/** A number, or the serial number of a date such as "2024-01-31". */
export function parseOperand(text: string): number | undefined {
  const [, year, month, day] = /^(\d{4})[-/](\d{1,2})[-/](\d{1,2})$/.exec(text) ?? [];
  if (year) return utcToSerial(Date.UTC(Number(year), Number(month) - 1, Number(day)), false);
  const number = Number(text);
  return text.trim() && Number.isFinite(number) ? number : undefined;
}

/** "?" stands for one character, "*" for any number of them, and "~" takes away their meaning. */
export function wildcardPattern(text: string): RegExp {
  const source = text.replace(/~[*?~]|[*?]|[\\^$.+()[\]{}|]/g, (sign) => {
    if (sign === '*') return '\0';
    if (sign === '?') return '.';
    return `\\${sign.at(-1)}`;
  });
  const [start = '', ...parts] = source.split('\0');
  const end = parts.pop();
  if (end === undefined) return new RegExp(`^${start}$`, 'is');
  // Each part is taken where it first occurs. With a plain ".*", a text that doesn't match could take hours.
  const middle = parts.map((part, index) => `(?=(.*?${part}))\\${index + 1}`);
  return new RegExp(`^${start}${middle.join('')}.*${end}$`, 'is');
}

/** Reads a condition such as ">=10", "<>", "华*" or 5. */
function testOf(criterion: unknown): Test {
  if (typeof criterion !== 'string') return (value) => value !== null && compareValues(value, criterion ?? 0) === 0;
  const [, operator = '', operand = ''] = /^(>=|<=|<>|=|>|<)?([^]*)$/.exec(criterion) ?? [];
  const number = parseOperand(operand);
  const pattern = wildcardPattern(operand);
  const isEqual: Test = (value) => {
    if (operand === '') return value === null || (!operator && value === '');
    if (number !== undefined) return value !== null && value !== '' && Number(value) === number;
    return pattern.test(typeof value === 'boolean' ? String(value) : typeof value === 'string' ? value : '\0');
  };
  if (operator === '' || operator === '=') return isEqual;
  if (operator === '<>') return (value) => !isEqual(value);
  const limit = number ?? operand;
  return (value) => {
    if (typeof value !== typeof limit) return false;
    const order = compareValues(value, limit);
    return order === 0 ? operator.endsWith('=') : operator.startsWith('>') === order > 0;
  };
}

const toMatrix = (value: unknown): Matrix => (isMatrix(value) ? value : [[Array.isArray(value) ? null : value]]);

/**
 * Passes the values that meet all conditions to `summarize`. `pairs` are ranges, each followed by its condition. For a
 * list of conditions the result is a list too.
 */
export function overMatches(target: unknown, pairs: unknown[], summarize: (values: unknown[]) => unknown): unknown {
  const ranges = pairs.filter((_, index) => index % 2 === 0).map(toMatrix);
  const criteria = pairs.filter((_, index) => index % 2 === 1);
  const values = toMatrix(target);
  return broadcast(criteria, new FormulaParser.FormulaError('#N/A'), (...conditions) => {
    const tests = conditions.map(testOf);
    const matches: unknown[] = [];
    for (const [y, row] of ranges[0]!.entries()) {
      for (const x of row.keys()) {
        if (tests.every((test, index) => test(ranges[index]![y]?.[x] ?? null))) matches.push(values[y]?.[x] ?? null);
      }
    }
    return summarize(matches);
  });
}
