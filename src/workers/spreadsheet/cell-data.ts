/*
 * Turns a cell of the workbook model into a cell of the preview. The value to display is chosen
 * first, because the text, the alignment and the colour all depend on it. The style goes into the
 * registry shared through the context, and the cell carries only its id.
 */
import { withRaisedParts } from '#shared/lib/raised-text';
import type { WorkbookCell } from '#shared/workbook/model';
import { formatText, isDateFormat, numberFormatColor, safeNumberFormat } from '#shared/workbook/number-format';
import type { PreviewCell } from '#shared/workbook/preview-model';
import { resolveColor } from './colors.ts';
import type { ParseContext } from './context.ts';

type DisplayedValue = number | string | boolean | undefined;

export function buildCellData(context: ParseContext, cell: WorkbookCell): PreviewCell {
  const value = displayedValue(cell);
  const data: PreviewCell = {
    row: cell.row,
    column: cell.column,
    text: formatCellValue(value, cell.numberFormat, context.workbook.date1904),
    alignRight: typeof value === 'number',
    styleId: cellStyleId(context, cell, value),
  };
  // The exact number is added only if the text loses it: 1234.5 shown as "1,235" needs it, shown
  // as "1,234.50" it does not.
  if (typeof value === 'number' && !tellsNumber(data.text, value, cell.numberFormat))
    data.number = { value, format: cell.numberFormat ?? 'General' };
  if (cell.formula) data.formula = cell.formula;
  // Links with another scheme, or with none, are dropped.
  if (cell.hyperlink && /^\s*(?:https?|mailto|tel):/i.test(cell.hyperlink)) data.hyperlink = cell.hyperlink.trim();
  return data;
}

/** Whether a spreadsheet program reads the number from the text. It also reads dates and times. */
function tellsNumber(text: string, value: number, format: string | undefined): boolean {
  // Most cells are as simple as that.
  if (Number(text) === value) return true;
  // Strips currency signs, separators and the like: "$1,234.50" gives 1234.5, and "50%" gives 50 /
  // 100 = 0.5.
  const shown = Number(text.replace(/[^\d.E+-]/g, '')) / (text.includes('%') ? 100 : 1);
  return shown === value || isDateFormat(format);
}

/**
 * A colour that the number format sets for this value, such as [Red] for negatives, is laid over
 * the cell's own style.
 */
function cellStyleId({ registry, palette }: ParseContext, cell: WorkbookCell, value: DisplayedValue): number {
  const styleId = registry.addCellStyle(cell.style);
  const indexed = typeof value === 'number' ? numberFormatColor(cell.numberFormat ?? '', value) : undefined;
  const color = resolveColor({ indexed }, palette);
  return color ? registry.overlay(styleId, { color }) : styleId;
}

/**
 * An error shows its code, and a formula without a stored value shows itself, as "=A1+B1".
 */
function displayedValue({ value, raised, formula }: WorkbookCell): DisplayedValue {
  if (typeof value === 'string') return withRaisedParts(value, raised);
  if (typeof value === 'object') return value.error;
  return value ?? (formula && `=${formula}`);
}

export function formatCellValue(value: DisplayedValue, format: string | undefined, date1904: boolean): string {
  if (typeof value === 'number') return safeNumberFormat(format || 'General', value, date1904);
  if (typeof value === 'string') return formatText(format, value);
  return typeof value === 'boolean' ? String(value).toUpperCase() : '';
}
