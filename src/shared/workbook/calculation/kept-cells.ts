import {
  ArrayValueObject,
  BaseReferenceObject,
  type BaseValueObject,
  ErrorType,
  ErrorValueObject,
  FormulaExecuteStageType,
  type IFormulaRuntimeService,
  NullValueObject,
  NumberValueObject,
} from '@univerjs/engine-formula';
import { MAX_COLUMNS, MAX_ROWS } from '../address.ts';

const MAX_KEPT_CELLS = 500_000;
/** The stages in which the engine finds what formulas read. */
const SEARCHES = new Set([
  FormulaExecuteStageType.START_DEPENDENCY,
  FormulaExecuteStageType.START_DEPENDENCY_ARRAY_FORMULA,
]);
/** Shorter ranges are read faster without a look at what is kept. */
const MIN_ROWS = 50;

/** Each cell is a row of its own, as in the engine's lists. */
type Column = [BaseValueObject][];
type Visit = Parameters<BaseReferenceObject['iterator']>[0];

/** Returns the cells that formulas have read in a calculation, by sheet and column. */
const keptCells = new WeakMap<object, () => Map<string, Column> | undefined>();

/**
 * The engine keeps a copy of every range that a formula has read. A column of running totals, such as
 * `SUM(A$1:A5000)`, would fill the memory, so only ranges that are read again are kept. Of the others, the single cells
 * are kept, since the next total needs them too.
 */
export function limitKeptRanges(runtime: IFormulaRuntimeService): void {
  const getCache = runtime.getCalculationCache!.bind(runtime);
  runtime.getCalculationCache = () => {
    const cache = getCache();
    if (!cache || keptCells.has(cache)) return cache;
    const columns = new Map<string, Column>();
    // Formulas that are only computed to find what others read can come before those that they read.
    keptCells.set(cache, () => (SEARCHES.has(runtime.getFormulaExecuteStage()) ? undefined : columns));
    const { references } = cache;
    const [keep, clear] = [references.set.bind(references), references.clear.bind(references)];
    const readOnce = new Set<string>();
    let cells = 0;
    references.clear = () => {
      columns.clear();
      clear();
    };
    references.set = (key, range) => {
      if (!readOnce.delete(key)) return void readOnce.add(key);
      cells += range.getRowCount() * range.getColumnCount();
      if (cells > MAX_KEPT_CELLS) {
        references.clear();
        cells = 0;
      }
      keep(key, range);
    };
    return cache;
  };
}

// The prototypes are changed only once, since each change makes the next calculations slow.
const ranges = BaseReferenceObject.prototype;
const { toArrayValueObject: readRange, iterator: readAllCells } = ranges;

/** The engine would take over 20 seconds for more. */
const MAX_READ_CELLS = 100_000_000;

/** Includes all cells of whole rows and columns, which the engine ends where the grid does. */
export function countCells(range: BaseReferenceObject): number {
  const { startRow, startColumn, endRow, endColumn } = range.getRangePosition();
  const rows = range.isColumn() ? MAX_ROWS : endRow - startRow + 1;
  return rows * (range.isRow() ? MAX_COLUMNS : endColumn - startColumn + 1);
}

/** `A1:XFD1048576` is read as far as cells are in use, as `A:A` is. It has 17 billion. */
function usedPart(range: BaseReferenceObject): BaseReferenceObject {
  if (countCells(range) <= MAX_READ_CELLS) return range;
  // The engine may return the object in which it keeps the range.
  const position = { ...range.getRangePosition() };
  position.endRow = Math.min(position.endRow, range.getActiveSheetRowCount() - 1);
  position.endColumn = Math.min(position.endColumn, range.getActiveSheetColumnCount() - 1);
  return Object.create(range, { getRangePosition: { value: () => position } }) as BaseReferenceObject;
}

const usedParts = new WeakSet<object>();

/** Whether the value is a range of which only a part is read, or a list of that part. */
export const isPartlyRead = (value: object) =>
  usedParts.has(value) || (value instanceof BaseReferenceObject && usedPart(value) !== value);

const readCells: BaseReferenceObject['iterator'] = function readUsedCells(this: BaseReferenceObject, visit) {
  readAllCells.call(usedPart(this), visit);
};
ranges.iterator = readCells;
ranges.toArrayValueObject = function readNewCells(useCache = true) {
  // `ROWS` reads without the cache, and needs the whole size.
  const used = useCache ? usedPart(this) : this;
  if (used !== this) {
    const list = readRange.call(used);
    usedParts.add(list);
    return list;
  }
  const cache = useCache && this.getCalculationCache();
  const columns = cache && keptCells.get(cache)?.();
  const { startRow, endRow, startColumn, endColumn } = this.getRangePosition();
  const isLongColumn = startColumn === endColumn && startRow >= 0 && endRow - startRow >= MIN_ROWS;
  // Some functions have ranges of their own, which leave out cells.
  if (!columns || !isLongColumn || !this.getSheetId() || this.iterator !== readCells) {
    return readRange.call(this, useCache);
  }
  const read = (from: number, to: number, visit: Visit) => {
    const part = { startRow: from, endRow: to, startColumn, endColumn };
    readCells.call(Object.create(this, { getRangePosition: { value: () => part } }) as BaseReferenceObject, visit);
  };
  let isNew = false;
  // The engine adds a format to the first cell of a range, so that one is always read.
  const readFirst = (visit: Visit) => {
    isNew = true;
    read(startRow, startRow, visit);
  };
  const list = readRange.call(Object.create(this, { iterator: { value: readFirst } }) as BaseReferenceObject);
  if (!isNew) return list;
  const key = `${this.getUnitId()}/${this.getSheetId()}/${startColumn}`;
  const kept = columns.get(key) ?? [];
  columns.set(key, kept);
  let [first, last] = [startRow + 1, endRow];
  while (first <= last && kept[first]) first += 1;
  while (last >= first && kept[last]) last -= 1;
  if (first <= last)
    read(first - 1, last, (value, row) => void (row >= first && (kept[row] = [value ?? NullValueObject.create()])));
  const rows = list.getArrayValue();
  for (let row = startRow + 1; row <= endRow; row += 1) rows[row - startRow] = kept[row]!;
  return list;
};

const lists = ArrayValueObject.prototype;
/**
 * The engine would make an object for each subtotal, and add up what rounding cuts off. The difference of two long lists with
 * the same numbers would not be 0.
 */
lists.sum = function addNumbers() {
  let total = 0;
  let cutOff = 0;
  let error: BaseValueObject | undefined;
  this.iterator((item) => {
    if (item?.isError()) error = item;
    else if (item?.isNumber()) {
      const value = item.getValue() as number;
      const next = total + value;
      cutOff += Math.abs(total) >= Math.abs(value) ? total - next + value : value - next + total;
      total = next;
    }
    return !error;
  });
  if (error) return error;
  const sum = total + cutOff;
  return Number.isFinite(sum) ? NumberValueObject.create(sum) : ErrorValueObject.create(ErrorType.NUM);
};
