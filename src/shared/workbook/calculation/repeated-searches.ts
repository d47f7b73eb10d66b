import {
  ArrayValueObject,
  type BaseReferenceObject,
  type BaseValueObject,
  type IFunctionService,
} from '@univerjs/engine-formula';
import { type Calculate, wrapFunctions } from './repair-functions.ts';

interface Rank {
  _checkRefReferenceObject(range: BaseValueObject): { refNumbers: number[] };
}

/** Lets thousands of formulas that search the same column, such as `SUMIF(B:B,B9,F:F)`, share the work. */
export function shareRepeatedSearches(functions: IFunctionService): void {
  wrapFunctions(functions, 'COUNTIF COUNTIFS SUMIF', withIndex(1));
  wrapFunctions(functions, 'AVERAGEIFS MAXIFS MINIFS SUMIFS', withIndex(2));
  /* oxlint-disable no-underscore-dangle -- The library has no other place to change this. */
  for (const name of ['RANK', 'RANK.EQ', 'RANK.AVG']) {
    const rank = functions.getExecutor(name) as unknown as Rank;
    const read = rank._checkRefReferenceObject.bind(rank);
    const known = new WeakMap<object, ReturnType<typeof read>>();
    rank._checkRefReferenceObject = (range) => {
      const list = range.isReferenceObject() ? (range as unknown as BaseReferenceObject).toArrayValueObject() : range;
      const result = known.get(list) ?? read(list);
      // The engine sorts them for each formula, which is fast if they are in order.
      if (!known.has(list)) result.refNumbers.sort((a, b) => b - a);
      known.set(list, result);
      return result;
    };
  }
  /* oxlint-enable no-underscore-dangle */
}

/** In shorter ranges, the engine's own search is as fast. */
const MIN_ROWS = 50;
/** A text that isn't a comparison such as ">5", and no pattern. */
const PLAIN_TEXT = /^[^<>=*?~][^*?~]*$/;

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

/**
 * The engine has an index of the values in a range, but uses it only for a list of criteria, so a single one is given
 * twice. `first` is the position of the first one.
 */
const withIndex =
  (first: number) =>
  (calculate: Calculate): Calculate =>
  (...values) => {
    if (!wasSearched(values[first - 1])) return calculate(...values);
    const lists = values.map((value, index) => (index >= first && index % 2 === first % 2 ? twice(value) : value));
    if (lists.includes(undefined)) return calculate(...values);
    const result = calculate(...(lists as BaseValueObject[]));
    return result.isArray() ? (result as ArrayValueObject).getFirstCell() : result;
  };

function twice(value: BaseValueObject): ArrayValueObject | undefined {
  const list = value.isReferenceObject() ? (value as unknown as BaseReferenceObject).toArrayValueObject() : value;
  const isSingle =
    !list.isArray() || (list as ArrayValueObject).getRowCount() * (list as ArrayValueObject).getColumnCount() === 1;
  const item = list.isArray() ? (list as ArrayValueObject).getFirstCell() : list;
  const isPlain = item.isNumber() || (item.isString() && PLAIN_TEXT.test(String(item.getValue())));
  if (!isSingle || !isPlain) return undefined;
  return ArrayValueObject.create({
    calculateValueList: [[item], [item]],
    rowCount: 2,
    columnCount: 1,
    unitId: '',
    sheetId: '',
    row: -1,
    column: -1,
  });
}
