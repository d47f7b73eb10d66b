import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { orderRanges } from '#shared/workbook/formulas/shift-formula';
import { CELL_TYPE } from '#shared/workbook/grid/records';
import type { GridParts } from './create-grid.ts';
import { type Entry, readEntry } from './read-entry.ts';

type Range = ReturnType<ReturnType<GridParts['workbook']['getActiveSheet']>['getRange']>;

export const contentOf = ({ v }: Entry) => ({
  v,
  t: typeof v === 'number' ? CELL_TYPE.number : CELL_TYPE.forcedText,
  p: null,
});

/** Has the grid read what is entered into a cell as other spreadsheet programs do. */
export function readEntries({ services, workbook }: GridParts): void {
  const book = workbook.getWorkbook();
  services.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: 1,
    handler(entered, { subUnitId, row, col }, next) {
      if (!entered) return next(entered);
      const range = workbook.getSheetBySheetId(subUnitId)!.getRange(row, col);
      const format = range.getNumberFormat();
      const style = book.getStyles().get(entered.s) ?? {};
      const formatted = (pattern: string): typeof entered => ({ ...entered, s: { ...style, n: { pattern } } });
      // The grid shows no format that only the column or row has.
      const cell = format && !style.n ? formatted(format) : entered;
      const text = cell.p?.body ? cell.p.body.dataStream.replace(/\r\n$/, '') : cell.v;
      if (cell.f) return next({ ...cell, f: orderRanges(cell.f) });
      if (cell.t === CELL_TYPE.forcedText || typeof text !== 'string') return next(cell);
      // While the user edits digits that are a text, the grid shows this sign before them.
      const entry = text.startsWith("'")
        ? { v: text.slice(1) }
        : readEntry(text, { format, value: range.getRawValue(), dateSystem: book.getDateSystem() });
      // A text can have parts with formats of their own.
      if (!entry || (cell.p && entry.v === text)) return next(cell);
      return { ...(entry.pattern ? formatted(entry.pattern) : cell), ...contentOf(entry) };
    },
  });
}

/** Enters a text into a cell as if it were typed. */
export function enterText({ services, workbook }: GridParts, range: Range, text: string): void {
  // The grid reads formulas itself.
  if (text.startsWith('=') && range.getNumberFormat() !== '@') return void range.setValue(orderRanges(text));
  const book = workbook.getWorkbook();
  const sheet = book.getSheetBySheetId(range.getSheetId())!;
  const [row, column] = [range.getRow(), range.getColumn()];
  const cell = { ...sheet.getCellRaw(row, column), f: null, si: null, p: null, t: undefined, v: text || null };
  range.setValue(services.get(SheetInterceptorService).onWriteCell(book, sheet, row, column, cell)!);
}
