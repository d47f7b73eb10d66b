// Connects the function library to the formula parser. Each has its own error objects.
import * as library from '@formulajs/formulajs';
import FormulaParser, { type Context } from 'fast-formula-parser';
import { serialToUtcDate, toSerial } from '../dates.ts';
import { safeNumberFormat } from '../number-format.ts';
import { broadcast, intersect, isMatrix } from './arrays.ts';
import { overMatches } from './criteria.ts';
import { isExcelErrorCode } from './error-codes.ts';
import { hlookup, lookup, match, vlookup, xlookup } from './lookup.ts';
import { index, indirect, offset, resizedLike } from './references.ts';

type SheetFunction = (...args: unknown[]) => unknown;

const { FormulaError } = FormulaParser;
const WEEKDAY_LABELS = ['一', '二', '三', '四', '五', '六', '日'];
/** These need references or serial numbers, so the library's versions are not used. */
const CONTEXT_FUNCTION_NAMES = new Set(
  'DATE DATEVALUE ROW ROWS COLUMN COLUMNS SUMIF INDEX AVERAGEIF IF IFERROR CHOOSE OFFSET INDIRECT WEBSERVICE'.split(
    ' ',
  ),
);
const LIBRARY_ERRORS = new Map(Object.values<Error>(library.utils.errors).map((error) => [error.message, error]));

const FORMULA_LIBRARY_FUNCTIONS = Object.entries(library as Record<string, object | undefined>)
  .filter(([name]) => !CONTEXT_FUNCTION_NAMES.has(name) && name !== 'utils')
  .flatMap(([name, entry]): [string, unknown][] => [
    [name, entry],
    ...Object.entries(entry ?? {}).map(([member, value]): [string, unknown] => [`${name}.${member}`, value]),
  ])
  .filter((entry): entry is [string, SheetFunction] => typeof entry[1] === 'function');

/** The library knows only the newer names. */
const OLD_NAMES: Record<string, string> = {
  CONFIDENCE: 'CONFIDENCE.NORM',
  MODE: 'MODE.SNGL',
  PERCENTILE: 'PERCENTILE.INC',
  PERCENTRANK: 'PERCENTRANK.INC',
  POISSON: 'POISSON.DIST',
  QUARTILE: 'QUARTILE.INC',
  RANK: 'RANK.EQ',
  STDEV: 'STDEV.S',
  VAR: 'VAR.S',
};

const libraryFunctions = new Map(FORMULA_LIBRARY_FUNCTIONS);
for (const [name, newName] of Object.entries(OLD_NAMES)) libraryFunctions.set(name, libraryFunctions.get(newName)!);
const FUNCTION_OVERRIDES = [...libraryFunctions].map(([name, fn]) => [name, bridgeToFormulaLibrary(fn)] as const);

export function unwrapFormulaArgument(argument: unknown): unknown {
  return typeof argument === 'object' && argument !== null && 'value' in argument ? argument.value : argument;
}

function toLibraryValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(toLibraryValue);
  return value instanceof FormulaError ? (LIBRARY_ERRORS.get(value.error) ?? new Error(value.error)) : value;
}

function toParserValue(value: unknown, date1904: boolean): unknown {
  if (Array.isArray(value)) return value.map((item) => toParserValue(item, date1904));
  if (value instanceof Date) return toSerial(value, date1904);
  if (!(value instanceof Error) || value instanceof FormulaError) return value;
  if (isExcelErrorCode(value.message)) return new FormulaError(value.message);
  throw value;
}

export function bridgeToFormulaLibrary(fn: SheetFunction): SheetFunction {
  return (...args) => fn(...args.map((argument) => toLibraryValue(unwrapFormulaArgument(argument))));
}

/** The TEXT function. */
export function formatFormulaText(valueArgument: unknown, formatArgument: unknown, date1904: boolean): unknown {
  const value = unwrapFormulaArgument(valueArgument);
  const format = unwrapFormulaArgument(formatArgument);
  if (value instanceof Error) return value;
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN;
  if (typeof format === 'string' && Number.isFinite(number)) {
    if (/^a{3,4}$/i.test(format)) {
      const weekday = WEEKDAY_LABELS[(serialToUtcDate(number, date1904).getUTCDay() + 6) % 7];
      if (!weekday) throw new Error('#VALUE!');
      return format.length === 4 ? `星期${weekday}` : weekday;
    }
    // The library's TEXT knows neither dates nor leading zeros.
    if (value !== '') return safeNumberFormat(format, number, date1904);
  }
  if (typeof value === 'string') return value;
  const text: unknown = library.TEXT(value, format);
  if (text === undefined || text === null) throw new Error('#VALUE!');
  return text;
}

const numbersOf = (values: unknown[]) => values.filter((value) => typeof value === 'number');
const sum = (values: unknown[]) => numbersOf(values).reduce((total, value) => total + value, 0);
const average = (values: unknown[]) =>
  numbersOf(values).length > 0 ? sum(values) / numbersOf(values).length : new FormulaError('#DIV/0!');

/** `direction` is -1 for the largest values. */
const ranked =
  (direction: 1 | -1): SheetFunction =>
  (values, ranks) => {
    const sorted = numbersOf([values].flat(3)).toSorted((a, b) => (a - b) * direction);
    const errorCode = new FormulaError('#NUM!');
    return broadcast([ranks], errorCode, (rank) => sorted[Math.ceil(Number(rank)) - 1] ?? errorCode);
  };

/** A text counts as 0. */
function sumOfProducts(...factors: unknown[]): unknown {
  const products = broadcast(factors, new FormulaError('#VALUE!'), (...elements) => {
    const failure = elements.find((element) => element instanceof Error);
    return failure ?? elements.reduce((product: number, each) => product * (typeof each === 'number' ? each : 0), 1);
  });
  return summarizing(sum)([products].flat(3));
}

const summarizing = (summarize: (values: unknown[]) => unknown) => (values: unknown[]) =>
  values.find((value) => value instanceof Error) ?? summarize(values);

/** These take single values. For an array they return one, as in SUMPRODUCT((MONTH(A2:A9)=2)*B2:B9). */
const SINGLE_VALUE_FUNCTIONS = new Set(
  `ABS CEILING CHAR CODE DAY EVEN EXACT EXP FIND FLOOR HOUR INT ISBLANK ISERR ISERROR ISEVEN ISLOGICAL ISNA ISNONTEXT
  ISNUMBER ISODD ISTEXT LEFT LEN LN LOG LOG10 LOWER MID MINUTE MOD MONTH ODD POWER PROPER QUOTIENT REPLACE REPT RIGHT
  ROUND ROUNDDOWN ROUNDUP SEARCH SECOND SIGN SQRT SUBSTITUTE TEXT TRIM TRUNC UPPER VALUE WEEKDAY YEAR`.split(/\s+/),
);

function overArrays(fn: SheetFunction): SheetFunction {
  return (...args) => {
    const values = args.map(unwrapFormulaArgument);
    return values.some(isMatrix) ? broadcast(values, new FormulaError('#N/A'), fn) : fn(...args);
  };
}

/** The library's versions know no wildcards or dates in conditions, and its lookups fail on blank cells. */
const OWN_FUNCTIONS: Record<string, SheetFunction> = {
  AVERAGE: (...values) => summarizing(average)(values.flat(2)),
  AVERAGEIFS: (values, ...pairs) => overMatches(values, pairs, summarizing(average)),
  COUNTIF: (values, condition) => overMatches(values, [values, condition], (matches) => matches.length),
  COUNTIFS: (...pairs) => overMatches(pairs[0], pairs, (matches) => matches.length),
  HLOOKUP: hlookup,
  HYPERLINK: (address, text) => text ?? address,
  LARGE: ranked(-1),
  LOOKUP: lookup,
  MATCH: match,
  MAXIFS: (values, ...pairs) =>
    overMatches(
      values,
      pairs,
      summarizing((found) => Math.max(0, ...numbersOf(found))),
    ),
  MINIFS: (values, ...pairs) =>
    overMatches(
      values,
      pairs,
      summarizing((found) => Math.min(...numbersOf(found))),
    ),
  SMALL: ranked(1),
  SUMIFS: (values, ...pairs) => overMatches(values, pairs, summarizing(sum)),
  SUMPRODUCT: sumOfProducts,
  VLOOKUP: vlookup,
  XLOOKUP: xlookup,
};

const summarizeIf =
  (summarize: (values: unknown[]) => unknown) =>
  (context: Context, range: unknown, condition: unknown, target: unknown = range): unknown =>
    overMatches(
      context.retrieveRef(resizedLike(range, target)),
      [context.retrieveRef(range), context.retrieveRef(condition)],
      summarizing(summarize),
    );

/** The parser's own IF takes every reference as true, whatever the cell holds. */
function chooseBranch(context: Context, test: unknown, whenTrue: unknown, whenFalse: unknown = false): unknown {
  const choose = (value: unknown, first: unknown, second: unknown) => {
    if (value instanceof Error) return value;
    if (typeof value === 'string') return new FormulaError('#VALUE!');
    return (value ? first : second) ?? 0;
  };
  const value = test === null ? false : context.retrieveRef(test);
  if (!isMatrix(value)) return choose(Array.isArray(value) ? null : value, whenTrue, whenFalse);
  const { row, col: column, isArray } = context.position;
  if (!isArray) return choose(intersect(value, { row, column }) ?? new FormulaError('#VALUE!'), whenTrue, whenFalse);
  const branches = [whenTrue, whenFalse].map((branch) => (branch === null ? 0 : context.retrieveRef(branch)));
  return broadcast([value, ...branches], new FormulaError('#N/A'), choose);
}

export function createFunctionTables(date1904: boolean) {
  const forParser =
    (fn: SheetFunction): SheetFunction =>
    (...args) =>
      toParserValue(fn(...args), date1904);
  const choose = forParser(bridgeToFormulaLibrary(library.CHOOSE));
  const functions: Record<string, SheetFunction> = {
    ...Object.fromEntries(FUNCTION_OVERRIDES.map(([name, fn]) => [name, forParser(fn)])),
    TEXT: forParser((value, format) => formatFormulaText(value, format, date1904)),
  };
  for (const [name, fn] of Object.entries(OWN_FUNCTIONS)) {
    functions[name] = (...args) => fn(...args.map(unwrapFormulaArgument));
  }
  for (const name of SINGLE_VALUE_FUNCTIONS) functions[name] = overArrays(functions[name]!);
  return {
    functions,
    functionsNeedContext: {
      AVERAGEIF: summarizeIf(average),
      CHOOSE: (_: Context, ...args: unknown[]) => choose(...args),
      IF: chooseBranch,
      INDEX: index,
      INDIRECT: indirect,
      OFFSET: offset,
      SUMIF: summarizeIf(sum),
    },
  };
}
