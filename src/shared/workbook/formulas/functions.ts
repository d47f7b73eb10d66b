// Connects the function library to the formula parser. Each has its own error objects.
import * as library from '@formulajs/formulajs';
import FormulaParser, { type Context } from 'fast-formula-parser';
import { serialToUtcDate, toSerial } from '../dates.ts';
import { safeNumberFormat } from '../number-format.ts';
import { isExcelErrorCode } from './error-codes.ts';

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

const FUNCTION_OVERRIDES = FORMULA_LIBRARY_FUNCTIONS.map(([name, fn]) => [name, bridgeToFormulaLibrary(fn)] as const);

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

/** The parser's own IF takes every reference as true, whatever the cell holds. */
function chooseBranch(context: Context, test: unknown, whenTrue: unknown, whenFalse: unknown = false): unknown {
  const [value] = [test === null ? false : context.retrieveRef(test)].flat(2);
  if (value instanceof Error) return value;
  if (typeof value === 'string') return new FormulaError('#VALUE!');
  return (value ? whenTrue : whenFalse) ?? 0;
}

export function createFunctionTables(date1904: boolean) {
  const forParser =
    (fn: SheetFunction): SheetFunction =>
    (...args) =>
      toParserValue(fn(...args), date1904);
  const choose = forParser(bridgeToFormulaLibrary(library.CHOOSE));
  return {
    functions: {
      ...Object.fromEntries(FUNCTION_OVERRIDES.map(([name, fn]) => [name, forParser(fn)])),
      TEXT: forParser((value, format) => formatFormulaText(value, format, date1904)),
    },
    functionsNeedContext: { CHOOSE: (_: Context, ...args: unknown[]) => choose(...args), IF: chooseBranch },
  };
}
