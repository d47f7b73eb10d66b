import type { WorkbookCell } from '#shared/workbook/model';
import { formatText, safeNumberFormat } from '#shared/workbook/number-format';
import type { PreviewCell } from '#shared/workbook/preview-model';
import type { ParseContext } from './context.ts';

type DisplayedValue = number | string | boolean | null | undefined;

export function buildCellData(context: ParseContext, cell: WorkbookCell): PreviewCell {
  const value = displayedValue(context, cell);
  const data: PreviewCell = {
    row: cell.row,
    column: cell.column,
    text: formatCellValue(value, cell.numberFormat, context.workbook.date1904),
    alignRight: typeof value === 'number',
    styleId: context.registry.addCellStyle(cell.style),
  };
  if (cell.formula) data.formula = cell.formula;
  if (cell.hyperlink && /^\s*(?:https?|mailto|tel):/i.test(cell.hyperlink)) data.hyperlink = cell.hyperlink.trim();
  return data;
}

function displayedValue({ evaluator }: ParseContext, cell: WorkbookCell): DisplayedValue {
  if (typeof cell.value === 'object') return cell.value.error;
  if (cell.value !== undefined || !cell.formula) return cell.value;
  const result = evaluator?.evaluateCell(cell, cell.formula);
  return result === undefined ? (cell.fallback ?? `=${cell.formula}`) : result;
}

export function formatCellValue(value: DisplayedValue, format: string | undefined, date1904: boolean): string {
  if (typeof value === 'number') return safeNumberFormat(format || 'General', value, date1904);
  if (typeof value === 'string') return formatText(format, value);
  return typeof value === 'boolean' ? String(value).toUpperCase() : '';
}
