// Connects the function library to the formula parser. Each has its own error objects.
import * as library from '@formulajs/formulajs';
import FormulaParser, { type Context } from 'fast-formula-parser';
import { serialToUtcDate, toSerial } from '../dates.ts';
import type { Workbook } from '../model.ts';
import { safeNumberFormat } from '../number-format.ts';
import {
  type SheetFunction,
  average,
  countedValues,
  largest,
  numbersOf,
  ofNumbers,
  smallest,
  sum,
  unwrapFormulaArgument,
} from './aggregates.ts';
import { broadcast, isMatrix } from './arrays.ts';
import { isExcelErrorCode } from './error-codes.ts';
import { hlookup, match, vlookup, xlookup } from './lookup.ts';
import { OWN_FUNCTIONS, chooseBranch, datePart, lookingUp, summarizeIf } from './own-functions.ts';
import { index, indirect, offset } from './references.ts';
import { createTotals } from './totals.ts';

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

/** Functions of the library that take many numbers, with how many they need. */
const STATISTICS: Record<string, number> = {
  AVEDEV: 1,
  DEVSQ: 1,
  GEOMEAN: 1,
  HARMEAN: 1,
  MEDIAN: 1,
  MODE: 1,
  STDEV: 2,
  'STDEV.P': 1,
  'STDEV.S': 2,
  STDEVP: 1,
  SUMSQ: 0,
  VAR: 2,
  'VAR.P': 1,
  'VAR.S': 2,
  VARP: 1,
};

/** These take single values. For an array they return one, as in SUMPRODUCT((MONTH(A2:A9)=2)*B2:B9). */
const SINGLE_VALUE_FUNCTIONS = new Set(
  `ABS ACOS ASIN ATAN CEILING CHAR CODE COS DAY EVEN EXACT EXP FIND FLOOR HOUR INT ISBLANK ISERR ISERROR ISEVEN
  ISLOGICAL ISNA ISNONTEXT ISNUMBER ISODD ISTEXT LEFT LEN LN LOG LOG10 LOWER MID MINUTE MOD MONTH ODD POWER PROPER QUOTIENT REPLACE REPT RIGHT
  ROUND ROUNDDOWN ROUNDUP SEARCH SECOND SIGN SIN SQRT SUBSTITUTE TAN TEXT TRIM TRUNC UPPER VALUE WEEKDAY YEAR`.split(
    /\s+/,
  ),
);

function overArrays(fn: SheetFunction): SheetFunction {
  return (...args) => {
    const values = args.map(unwrapFormulaArgument);
    return values.some(isMatrix) ? broadcast(values, new FormulaError('#N/A'), fn) : fn(...args);
  };
}

export function createFunctionTables(workbook: Workbook) {
  const { date1904 } = workbook;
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
  for (const [name, least] of Object.entries(STATISTICS)) {
    const fn = functions[name]!;
    functions[name] = ofNumbers((numbers) => fn([numbers]), least);
  }
  Object.assign(functions, {
    AVERAGE: ofNumbers(average, 1),
    COUNT: (...args: unknown[]) => numbersOf(countedValues(args)).length,
    MAX: ofNumbers(largest),
    MIN: ofNumbers(smallest),
    PRODUCT: ofNumbers((numbers) => numbers.reduce((a, b) => a * b, numbers.length > 0 ? 1 : 0)),
    SUM: ofNumbers(sum),
    DAY: datePart((date) => date.getUTCDate(), 0, date1904),
    MONTH: datePart((date) => date.getUTCMonth() + 1, 1, date1904),
    YEAR: datePart((date) => date.getUTCFullYear(), 1900, date1904),
  });
  for (const name of SINGLE_VALUE_FUNCTIONS) functions[name] = overArrays(functions[name]!);
  return {
    functions,
    functionsNeedContext: {
      AVERAGEIF: summarizeIf(average),
      CHOOSE: (_: Context, ...args: unknown[]) => choose(...args),
      IF: chooseBranch,
      INDEX: index,
      HLOOKUP: lookingUp(hlookup),
      INDIRECT: indirect,
      MATCH: lookingUp(match),
      OFFSET: offset,
      SUMIF: summarizeIf(sum),
      ...createTotals(functions, workbook),
      VLOOKUP: lookingUp(vlookup),
      XLOOKUP: lookingUp(xlookup),
    },
  };
}
