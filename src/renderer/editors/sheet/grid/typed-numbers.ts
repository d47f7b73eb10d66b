import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { getNumfmtParseValueFilter } from '@univerjs/presets';
import { CELL_TYPE } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { type TypedCell, parseTypedNumber } from './parse-typed-number.ts';

type Sheet = ReturnType<GridParts['workbook']['getActiveSheet']>;

export const typedCellOf = (
  range: ReturnType<Sheet['getRange']>,
  { workbook }: Pick<GridParts, 'workbook'>,
): TypedCell => ({
  format: range.getNumberFormat(),
  value: range.getRawValue(),
  dateSystem: workbook.getWorkbook().getDateSystem(),
});

/** Stores a typed text as a number if a spreadsheet program would, and the grid doesn't. */
export function readTypedNumbers(parts: GridParts): void {
  parts.services.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: 1,
    handler(cell, { subUnitId, row, col }, next) {
      const text = cell?.p?.body ? cell.p.body.dataStream.replace(/\r\n$/, '') : cell?.v;
      if (!cell || cell.f || typeof text !== 'string' || getNumfmtParseValueFilter(text)) return next(cell);
      const old = typedCellOf(parts.workbook.getSheetBySheetId(subUnitId)!.getRange(row, col), parts);
      if (old.format === '@') return next(cell);
      const number = parseTypedNumber(text, old);
      if (!number) return next(cell);
      const style = typeof cell.s === 'object' ? cell.s : undefined;
      const s = number.pattern ? { ...style, n: { pattern: number.pattern } } : cell.s;
      return next({ ...cell, p: undefined, v: number.v, t: CELL_TYPE.number, s });
    },
  });
}
