import { INTERCEPTOR_POINT, InterceptCellContentPriority, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { DateSystem, InterceptorEffectEnum } from '@univerjs/presets';
import { safeNumberFormat } from '#shared/workbook/number-format';
import type { GridParts } from './create-grid.ts';

/** Shows capital amounts, such as 壹仟贰佰元整. The grid doesn't know their formats. */
export function showChineseDigits({ services, workbook }: GridParts): void {
  const book = workbook.getWorkbook();
  services.get(SheetInterceptorService).intercept(INTERCEPTOR_POINT.CELL_CONTENT, {
    displayOnly: true,
    effect: InterceptorEffectEnum.Value,
    // After the grid has formatted the number.
    priority: InterceptCellContentPriority.NUMFMT - 1,
    handler(cell, { rawData }, next) {
      const value = rawData?.v;
      const pattern = typeof value === 'number' ? (book.getStyles().get(rawData?.s)?.n?.pattern ?? '') : '';
      if (!/\[DBNum/i.test(pattern)) return next(cell);
      return next({
        ...cell,
        v: safeNumberFormat(pattern, value as number, book.getDateSystem() === DateSystem.Date1904),
      });
    },
  });
}
