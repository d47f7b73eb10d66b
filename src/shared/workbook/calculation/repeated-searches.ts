import {
  ArrayValueObject,
  NumberValueObject,
  StringValueObject,
  normalizeTextForComparison,
  type BaseReferenceObject,
  type BaseValueObject,
  type IFunctionService,
} from '@univerjs/engine-formula';
import { type Calculate, isSingle, numbersOf, wrapFunctions } from './repair-functions.ts';

interface Rank {
  _checkRefReferenceObject(range: BaseValueObject): { refNumbers: number[] };
}

/** Lets thousands of formulas that search the same column, such as `SUMIF(B:B,B9,F:F)`, share the work. */
export function shareRepeatedSearches(functions: IFunctionService): void {
  for (const [name, [first, summarize]] of Object.entries(SEARCHES)) {
    wrapFunctions(functions, name, shareSearch(first, summarize));
  }
  /* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
  for (const name of ['RANK', 'RANK.EQ', 'RANK.AVG']) {
    const rank = functions.getExecutor(name) as unknown as Rank;
    const read = rank._checkRefReferenceObject.bind(rank);
    const known = new WeakMap<object, ReturnType<typeof read>>();
    rank._checkRefReferenceObject = (range) => {
      const list = range.isReferenceObject() ? (range as unknown as BaseReferenceObject).toArrayValueObject() : range;
      const result = known.get(list) ?? read(list.isArray() ? numbersOf(list as ArrayValueObject) : list);
      // The engine sorts them for each formula, which is fast if they are in order.
      if (!known.has(list)) result.refNumbers.sort((a, b) => b - a);
      known.set(list, result);
      return result;
    };
  }
  /* oxlint-enable no-underscore-dangle */
}

/** Returns the result for the cells that were found. */
type Summarize = (found: ArrayValueObject) => BaseValueObject;

const count: Summarize = (found) => NumberValueObject.create(found.getColumnCount());
const sum: Summarize = (found) => found.sum();

/** The position of the first criterion, and how the function summarizes what it finds. */
const SEARCHES: Record<string, [number, Summarize]> = {
  COUNTIF: [1, count],
  COUNTIFS: [1, count],
  SUMIF: [1, sum],
  SUMIFS: [2, sum],
  AVERAGEIFS: [2, (found) => found.sum().divided(found.count())],
  MAXIFS: [2, (found) => (found.getColumnCount() > 0 ? found.max() : NumberValueObject.create(0))],
  MINIFS: [2, (found) => (found.getColumnCount() > 0 ? found.min() : NumberValueObject.create(0))],
};

/** In shorter ranges, the engine's own search is as fast. */
const MIN_ROWS = 50;
/** A text that isn't a comparison such as ">5", and no pattern. */
const PLAIN_TEXT = /^[^<>=*?~][^*?~]*$/;
const LIMIT = /^([<>]=?)(-?\d+(?:\.\d+)?)$/;

/** The ranges that were searched in each calculation. */
const searched = new WeakMap<object, Set<string>>();

function wasSearched(value: unknown): boolean {
  const range = value as BaseReferenceObject;
  const cache = range.isReferenceObject() && range.getCalculationCache();
  if (!cache || range.getRowCount() < MIN_ROWS) return false;
  const ranges = searched.get(cache) ?? new Set<string>();
  searched.set(cache, ranges);
  const { startRow, startColumn, endRow, endColumn } = range.getRangePosition();
  const key = [range.getUnitId(), range.getSheetId(), startRow, startColumn, endRow, endColumn].join('/');
  const isKnown = ranges.has(key);
  ranges.add(key);
  return isKnown;
}

const readColumn = (range: BaseValueObject) => (range as unknown as BaseReferenceObject).toArrayValueObject();

/** Finds the rows by plain criteria such as ">=45000" first, since the engine makes several objects for each comparison. */
const shareSearch =
  (first: number, summarize: Summarize) =>
  (calculate: Calculate): Calculate =>
  (...values) => {
    if (!wasSearched(values[first - 1]) || values.some((value) => value.isError())) return calculate(...values);
    const target = first === 2 ? values[0]! : (values[2] ?? values[0]!);
    const size = readColumn(target).getRowCount();
    const tests: RowTest[] = [];
    const others: [range: BaseValueObject, criterion: BaseValueObject][] = [];
    for (let index = first; index < values.length; index += 2) {
      const range = values[index - 1]!;
      const criterion = values[index]!;
      const list = criterion.isReferenceObject() ? readColumn(criterion) : criterion;
      if (!range.isReferenceObject() || (list.isArray() && !isSingle(list))) return calculate(...values);
      const column = readColumn(range);
      if (column.getColumnCount() !== 1 || column.getRowCount() !== size) return calculate(...values);
      const item = list.isArray() ? (list as ArrayValueObject).getFirstCell() : list;
      const isMatch = rowTestOf(item, column);
      if (isMatch) tests.push(isMatch);
      else others.push([range, item]);
    }
    const rows = tests.length > 0 ? findRows(size, tests) : undefined;
    const pick = (range: BaseValueObject) => {
      const column = readColumn(range);
      return listOf([rows!.map((row) => column.get(row, 0)!)]);
    };
    if (rows && (others.length === 0 || rows.length === 0)) return summarize(pick(target));
    if (rows && rows.length < size * MAX_PICKED) {
      const ofRows = (range: BaseValueObject) =>
        Object.create(range, { toArrayValueObject: { value: () => pick(range) } }) as BaseValueObject;
      const pairs = others.flatMap(([range, criterion]) => [ofRows(range), criterion]);
      return calculate(...(first === 2 ? [ofRows(target)] : []), ...pairs);
    }
    return calculateWithIndex(calculate, first, values);
  };

/** Of more rows, the engine finds those with a text faster by its index. */
const MAX_PICKED = 0.25;

/**
 * The engine has an index of the values in a range, but uses it only for a list of criteria, so a single one is given
 * twice. The other criteria then only look at the rows that were found with it.
 */
function calculateWithIndex(calculate: Calculate, first: number, values: BaseValueObject[]): ReturnType<Calculate> {
  const lists = values.map((value, index) => {
    if (index < first || index % 2 !== first % 2) return value;
    const list = value.isReferenceObject() ? readColumn(value) : value;
    const item = list.isArray() ? (list as ArrayValueObject).getFirstCell() : list;
    const isPlain = item.isNumber() || (item.isString() && PLAIN_TEXT.test(String(item.getValue())));
    return isPlain ? listOf([[item], [item]]) : value;
  });
  const result = calculate(...lists);
  return result.isArray() ? (result as ArrayValueObject).getFirstCell() : result;
}

interface Column {
  /** With NaN for other cells. */
  numbers: Float64Array;
  /** Without case. */
  texts: (string | undefined)[];
  /** Whether a text may equal a number or a date. */
  hasTextNumbers: boolean;
}

/** The columns that were searched. */
const columns = new WeakMap<object, Column>();

function readValues(list: ArrayValueObject): Column {
  const known = columns.get(list);
  if (known) return known;
  const size = list.getRowCount();
  const column: Column = { numbers: new Float64Array(size).fill(Number.NaN), texts: [], hasTextNumbers: false };
  for (let row = 0; row < size; row += 1) {
    const item = list.get(row, 0);
    const text = item?.isString() ? String(item.getValue()) : undefined;
    if (item?.isNumber()) column.numbers[row] = Number(item.getValue());
    column.texts.push(text && normalizeTextForComparison(text));
    column.hasTextNumbers ||= text !== undefined && /\d/.test(text);
  }
  columns.set(list, column);
  return column;
}

type RowTest = (row: number) => boolean;

/** Returns undefined for a criterion that only the engine understands. */
function rowTestOf(criterion: BaseValueObject, list: ArrayValueObject): RowTest | undefined {
  const { numbers, texts, hasTextNumbers } = readValues(list);
  if (criterion.isNumber()) {
    const limit = NumberValueObject.create(Number(criterion.getValue()));
    return hasTextNumbers ? undefined : (row) => isWithin(numbers[row]!, '=', limit);
  }
  if (!criterion.isString()) return undefined;
  const text = String(criterion.getValue());
  const [, operator, number] = LIMIT.exec(text) ?? [];
  if (operator) {
    const limit = NumberValueObject.create(Number(number));
    return (row) => isWithin(numbers[row]!, operator, limit);
  }
  const isName = PLAIN_TEXT.test(text) && !/^(?:true|false|#.*)$/i.test(text);
  if (!isName || StringValueObject.create(text).convertToNumberObjectValue().isNumber()) return undefined;
  const wanted = normalizeTextForComparison(text);
  return (row) => texts[row] === wanted;
}

function findRows(size: number, tests: RowTest[]): number[] {
  const rows: number[] = [];
  for (let row = 0; row < size; row += 1) if (tests.every((isMatch) => isMatch(row))) rows.push(row);
  return rows;
}

function isWithin(value: number, operator: string, limit: NumberValueObject): boolean {
  if (Number.isNaN(value)) return false;
  const distance = value - Number(limit.getValue());
  if (distance === 0) return operator.endsWith('=');
  // The engine rounds numbers that are nearly equal.
  if (Math.abs(distance) < 1e-6 * Math.max(1, Math.abs(value))) {
    return (
      NumberValueObject.create(value)
        .compare(limit, operator as never)
        .getValue() === true
    );
  }
  return operator.startsWith(distance > 0 ? '>' : '<');
}

export const listOf = (rows: BaseValueObject[][]) =>
  ArrayValueObject.create({
    calculateValueList: rows,
    rowCount: rows.length,
    columnCount: rows[0]!.length,
    unitId: '',
    sheetId: '',
    row: -1,
    column: -1,
  });
