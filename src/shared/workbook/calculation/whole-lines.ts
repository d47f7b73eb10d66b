import type { Injector } from '@univerjs/core';
import {
  type ArrayValueObject,
  BaseReferenceObject,
  type BaseValueObject,
  ErrorType,
  ErrorValueObject,
  IFunctionService,
  Interpreter,
  NullValueObject,
} from '@univerjs/engine-formula';

/** How many more cells than the grid has are read of `A:A` and `1:1`. */
let more = 0;
/** The fewest rows of `A:A`, and columns of `1:1`, that the formula has read. */
const fewest = { endRow: Infinity, endColumn: Infinity };

// The prototypes are changed only once, since each change makes the next calculations slow.
const ranges = BaseReferenceObject.prototype;
const { getActiveSheetRowCount: countRows, getActiveSheetColumnCount: countColumns } = ranges;
function countCells(range: BaseReferenceObject, end: keyof typeof fewest, inGrid: number): number {
  if (!Number.isNaN(range.getRangeData()[end])) return inGrid;
  fewest[end] = Math.min(fewest[end], inGrid);
  return inGrid + more;
}
ranges.getActiveSheetRowCount = function countReadRows() {
  return countCells(this, 'endRow', countRows.call(this));
};
ranges.getActiveSheetColumnCount = function countReadColumns() {
  return countCells(this, 'endColumn', countColumns.call(this));
};

/** Whether the value is a list with an item for each cell of such a range, such as `A:A=""`. */
function isLine(value: { isArray(): boolean }): value is ArrayValueObject {
  const list = value as ArrayValueObject;
  return value.isArray() && (list.getRowCount() >= fewest.endRow || list.getColumnCount() >= fewest.endColumn);
}

/** Returns the last items of such a list, which stand for the cells that weren't read. */
function endOf(list: ArrayValueObject): BaseValueObject[] {
  const [rows, columns] = [list.getRowCount(), list.getColumnCount()];
  const lastRow = Array.from({ length: rows >= fewest.endRow ? columns : 0 }, (_, x) => list.get(rows - 1, x));
  const lastColumn = Array.from({ length: columns >= fewest.endColumn ? rows : 0 }, (_, y) => list.get(y, columns - 1));
  return [...lastRow, ...lastColumn].map((item) => item ?? NullValueObject.create());
}

/** Whether more items such as those at the ends of the lists can't change the result. */
type IsComplete = (ends: BaseValueObject[][], values: BaseValueObject[]) => boolean;

const isZero = (item: BaseValueObject) => !Number(item.getValue());
const areErrors: IsComplete = ([end]) => end!.every((item) => item.isError());
const areZeros: IsComplete = (ends) => ends.flat().every(isZero);
const haveNoNumber: IsComplete = (ends) => !ends.flat().some((item) => item.isNumber());
const COMPLETE = new Map<unknown, IsComplete>([
  ['AGGREGATE', areErrors],
  ['AVERAGE', haveNoNumber],
  ['COUNT', haveNoNumber],
  ['FILTER', (ends) => ends.at(-1)!.every(isZero)],
  ['LARGE', haveNoNumber],
  ['LOOKUP', areErrors],
  // An exact search ends at the first item that it finds.
  ['MATCH', (_, [, , type]) => type?.isArray() === false && Number(type.getValue()) === 0],
  ['MAX', areZeros],
  ['MEDIAN', haveNoNumber],
  ['MIN', areZeros],
  ['SMALL', haveNoNumber],
  ['SUM', areZeros],
  ['SUMPRODUCT', (ends) => ends.some((end) => end.every(isZero))],
  ['XLOOKUP', (_, values) => values.length < 5],
]);

/** The lists that these return no longer have the shape of such a range. */
const TURNING = new Set<unknown>(['TOCOL', 'TOROW', 'TRANSPOSE']);

/**
 * `SUMPRODUCT(--(A:A=""))` counts over a million blank cells, but the engine reads a column only as far as the grid goes.
 * A formula whose result would change with more blank cells gives an error.
 */
export function rejectPartialCounts(services: Injector): void {
  /** Whether the cells that were not read may count in the formula. */
  let isSuspect = false;
  for (const [name, executor] of services.get(IFunctionService).getExecutors()) {
    const calculate = executor.calculate.bind(executor);
    const isComplete = COMPLETE.get(name) ?? (() => false);
    executor.calculate = (...values) => {
      const result = calculate(...values);
      if (isSuspect || isLine(result)) return result;
      const lines = values.filter(isLine);
      const isComputed = lines.some((list) => TURNING.has(name) || !list.usesInvertedIndexCache());
      isSuspect = isComputed && !isComplete(lines.map(endOf), values);
      return result;
    };
  }
  const interpreter = services.get(Interpreter);
  const execute = interpreter.execute.bind(interpreter);
  let isExecuting = false;
  interpreter.execute = (formula) => {
    // A LAMBDA is executed within its formula.
    if (isExecuting) return execute(formula);
    [isExecuting, isSuspect, fewest.endRow, fewest.endColumn] = [true, false, Infinity, Infinity];
    try {
      const result = execute(formula);
      if (!isSuspect) return result;
      const first = firstValue(result);
      more = 100;
      if (firstValue(execute(formula)) === first) return result;
      more = 0;
      // With RAND or NOW, it changes each time.
      return firstValue(execute(formula)) === first ? ErrorValueObject.create(ErrorType.VALUE) : result;
    } finally {
      [isExecuting, more] = [false, 0];
    }
  };
}

const firstValue = (result: object) =>
  ('getFirstCell' in result ? (result as BaseReferenceObject).getFirstCell() : (result as BaseValueObject)).getValue();
