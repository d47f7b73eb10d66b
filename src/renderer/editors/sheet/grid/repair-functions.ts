import {
  type ArrayValueObject,
  type BaseFunction,
  type BaseReferenceObject,
  IFunctionService,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

type Calculate = BaseFunction['calculate'];

/** The grid's functions are right but for these. */
export function repairFunctions(services: Injector): void {
  const functions = services.get(IFunctionService);
  const wrap = (names: string, change: (calculate: Calculate) => Calculate) => {
    for (const name of names.split(' ')) {
      const executor = functions.getExecutor(name)!;
      executor.calculate = change(executor.calculate.bind(executor));
    }
  };
  wrap('SUMIF AVERAGEIF', withOwnSumRange);
  wrap('ABS EXP LN LOG10 MOD POWER ROUND ROUNDDOWN ROUNDUP SQRT', withTextsAsNumbers);
}

/**
 * `SUMIF(A1:A9,"x",B1)` adds up B1:B9. The grid enlarges the reference in place for that, but shares it with all
 * formulas that name B1, and `=B1*2` would become a list.
 */
const withOwnSumRange =
  (calculate: Calculate): Calculate =>
  (...values) => {
    if (!values[2]?.isReferenceObject()) return calculate(...values);
    const reference = values[2] as unknown as BaseReferenceObject;
    const shared = reference.getRangeData();
    reference.setRangeData({ ...shared });
    const result = calculate(...values);
    reference.setRangeData(shared);
    return result;
  };

/** A single cell arrives as a list, in which these functions take "3.6" for an error. */
const withTextsAsNumbers =
  (calculate: Calculate): Calculate =>
  (...values) =>
    calculate(
      ...values.map((value) => {
        if (!value.isArray()) return value;
        const list = value as ArrayValueObject;
        const isText = list.getRowCount() * list.getColumnCount() === 1 && list.getFirstCell().isString();
        return isText ? list.getFirstCell() : value;
      }),
    );
