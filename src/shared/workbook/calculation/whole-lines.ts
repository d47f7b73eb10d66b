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
/** The length of the shortest such range that the formula has read. */
let shortest = Infinity;

// The prototypes are changed only once, since each change makes the next calculations slow.
const ranges = BaseReferenceObject.prototype;
const { getActiveSheetRowCount: countRows, getActiveSheetColumnCount: countColumns } = ranges;
function countCells(inGrid: number, end: number): number {
  if (!Number.isNaN(end)) return inGrid;
  shortest = Math.min(shortest, inGrid);
  return inGrid + more;
}
ranges.getActiveSheetRowCount = function countReadRows() {
  return countCells(countRows.call(this), this.getRangeData().endRow);
};
ranges.getActiveSheetColumnCount = function countReadColumns() {
  return countCells(countColumns.call(this), this.getRangeData().endColumn);
};

/** Whether the value is a list with an item for each cell of such a range, such as `A:A=""`. */
function isComputedLine(value: { isArray(): boolean }): value is ArrayValueObject {
  if (shortest === Infinity || !value.isArray()) return false;
  const list = value as ArrayValueObject;
  return Math.max(list.getRowCount(), list.getColumnCount()) >= shortest && !list.usesInvertedIndexCache();
}

const isZero = (item: BaseValueObject) => !Number(item.getValue());
/** The items that these functions pass over. */
const IGNORED = new Map<unknown, (item: BaseValueObject) => boolean>([
  ['LOOKUP', (item) => item.isError()],
  ['SUM', isZero],
  ['SUMPRODUCT', isZero],
]);

/**
 * `SUMPRODUCT(--(A:A=""))` counts over a million blank cells, but the engine reads a column only as far as the grid goes.
 * A formula whose result would change with more blank cells gives an error.
 */
export function rejectPartialCounts(services: Injector): void {
  /** Whether the last item of such a list, which stands for those that weren't read, may have counted. */
  let isSuspect = false;
  for (const [name, executor] of services.get(IFunctionService).getExecutors()) {
    const calculate = executor.calculate.bind(executor);
    const isIgnored = IGNORED.get(name) ?? (() => false);
    executor.calculate = (...values) => {
      const result = calculate(...values);
      isSuspect ||= values.some((list) => {
        if (!isComputedLine(list) || isComputedLine(result)) return false;
        const row = list.getRowCount() - 1;
        const last = Array.from({ length: list.getColumnCount() }, (_, column) => list.get(row, column));
        return !last.every((item) => isIgnored(item ?? NullValueObject.create()));
      });
      return result;
    };
  }
  const interpreter = services.get(Interpreter);
  const execute = interpreter.execute.bind(interpreter);
  let isExecuting = false;
  interpreter.execute = (formula) => {
    // A LAMBDA is executed within its formula.
    if (isExecuting) return execute(formula);
    [isExecuting, isSuspect, shortest] = [true, false, Infinity];
    try {
      const result = execute(formula);
      if (!isSuspect) return result;
      more = 100;
      const isSame = firstValue(execute(formula)) === firstValue(result);
      return isSame ? result : ErrorValueObject.create(ErrorType.VALUE);
    } finally {
      [isExecuting, more] = [false, 0];
    }
  };
}

const firstValue = (result: object) =>
  ('getFirstCell' in result ? (result as BaseReferenceObject).getFirstCell() : (result as BaseValueObject)).getValue();
