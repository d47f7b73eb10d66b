import { decodeCellAddress } from '../address.ts';
import { serialToUtcDate } from '../dates.ts';
import type { FormulaEvaluator } from '../formulas/evaluator.ts';
import { type Workbook, type WorkbookCell, findCell, findWorksheet } from '../model.ts';
import { isDateFormat } from '../number-format.ts';
import type { ChartSeries } from './types.ts';

export const MAX_CHART_POINTS = 100_000;

export type SeriesReferences = Partial<Record<'name' | 'categories' | 'values', string>>;

export interface CellSource {
  workbook: Workbook;
  evaluator?: FormulaEvaluator;
}

type PointValue = number | string | undefined;

const RANGE_REFERENCE = /^(?:'((?:[^']|'')+)'|([^'!]+))!(\$?[a-z]+\$?\d+)(?::(\$?[a-z]+\$?\d+))?$/i;

/** Fills from the cells whatever the chart has not cached. Blank cells leave holes, so the points stay aligned. */
export function hydrateChartSeries(
  series: ChartSeries,
  references: SeriesReferences,
  source: CellSource,
  isScatter = false,
): ChartSeries {
  const read = (reference: string | undefined, valueOf = chartCellValue) =>
    reference ? resolveChartRange(reference, source, valueOf) : [];
  const toNumber = (value: PointValue) =>
    String(value).trim() && Number.isFinite(Number(value)) ? Number(value) : undefined;
  // Some programs cache dates as plain numbers. A scatter chart needs them as such.
  const mayBeDates = !isScatter && series.categories.every((text) => !text || Number.isFinite(Number(text)));
  const cells = mayBeDates ? read(references.categories) : [];
  const keepsCache = series.categories.length > 0 && typeof cells[0] !== 'string';
  return {
    ...series,
    name: series.name ?? (read(references.name).join('') || undefined),
    categories: keepsCache
      ? series.categories
      : (isScatter ? read(references.categories, cellValue) : cells).map((value) => value?.toString()),
    values: series.values.length ? series.values : read(references.values, cellValue).map(toNumber),
    format: series.format ?? rangeFormat(references.values, source),
  };
}

function findRange(reference: string, { workbook }: CellSource) {
  const match = RANGE_REFERENCE.exec(reference.trim());
  const sheet = match && findWorksheet(workbook, match[1]?.replaceAll("''", "'") ?? match[2]!);
  if (!sheet) return undefined;
  return { sheet, first: decodeCellAddress(match[3]!), last: decodeCellAddress(match[4] ?? match[3]!) };
}

/** Scripts and our own editor leave the numbers and their format to the cells. */
function rangeFormat(reference: string | undefined, source: CellSource): string | undefined {
  const range = reference ? findRange(reference, source) : undefined;
  return range && findCell(range.sheet, range.first.row, range.first.column)?.numberFormat;
}

function resolveChartRange(reference: string, source: CellSource, valueOf: typeof chartCellValue): PointValue[] {
  const range = findRange(reference, source);
  if (!range) return [];
  const { sheet, first, last } = range;
  const bottom = Math.min(last.row, sheet.rowCount);
  const right = Math.min(last.column, sheet.columnCount);
  const values: PointValue[] = [];
  for (let row = first.row; row <= bottom && values.length < MAX_CHART_POINTS; row++) {
    for (let column = first.column; column <= right; column++) {
      values.push(valueOf(findCell(sheet, row, column), source));
    }
  }
  return values.slice(0, values.findLastIndex((value) => value !== undefined) + 1);
}

/** Returns the cell's number or text. A date is a number. */
export function cellValue(cell: WorkbookCell | undefined, { evaluator }: Omit<CellSource, 'workbook'>): PointValue {
  if (!cell) return undefined;
  const value = cell.value ?? evaluator?.evaluateCell(cell, cell.formula);
  if (typeof value === 'string') return cell.value === undefined && value.startsWith('#') ? undefined : value;
  return typeof value === 'number' ? value : undefined;
}

/** Returns dates as text. */
function chartCellValue(cell: WorkbookCell | undefined, source: CellSource): PointValue {
  const value = cellValue(cell, source);
  if (typeof value !== 'number' || !isDateFormat(cell?.numberFormat)) return value;
  return serialToUtcDate(value, source.workbook.date1904).toLocaleDateString(undefined, { timeZone: 'UTC' });
}
