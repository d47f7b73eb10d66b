import { type BaseReferenceObject, type BaseValueObject, IFunctionService } from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';

/**
 * `SUMIF(A1:A9,"x",B1)` adds up B1:B9. The grid enlarges the reference in place for that, but shares it with all
 * formulas that name B1, and `=B1*2` would become a list.
 */
export function repairFunctions(services: Injector): void {
  for (const name of ['SUMIF', 'AVERAGEIF']) {
    const executor = services.get(IFunctionService).getExecutor(name)!;
    const calculate = executor.calculate.bind(executor);
    executor.calculate = (...values: BaseValueObject[]) => {
      if (!values[2]?.isReferenceObject()) return calculate(...values);
      const reference = values[2] as unknown as BaseReferenceObject;
      const shared = reference.getRangeData();
      reference.setRangeData({ ...shared });
      const result = calculate(...values);
      reference.setRangeData(shared);
      return result;
    };
  }
}
