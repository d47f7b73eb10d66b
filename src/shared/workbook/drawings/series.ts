import { withRaisedParts } from '../../lib/raised-text.ts';
import { type CellAddress, decodeCellAddress } from '../address.ts';
import { type Workbook, type WorkbookCell, type Worksheet, findCell, findWorksheet } from '../model.ts';
import { isDateFormat, safeNumberFormat } from '../number-format.ts';
import { groupedNames } from './grouped-names.ts';
import type { ChartSeries } from './types.ts';

export const MAX_CHART_POINTS = 100_000;
const MAX_GROUP_LEVELS = 8;

export type SeriesReferences = Partial<Record<'name' | 'categories' | 'values', string>>;

type PointValue = number | string | undefined;

const RANGE_REFERENCE = /^(?:'((?:[^']|'')+)'|([^'!]+))!(\$?[a-z]+\$?\d+)(?::(\$?[a-z]+\$?\d+))?$/i;

/**
 * Replaces what the chart has cached by what the cells hold now. Throws if the numbers can't be found, since the cached ones
 * may be old. `hasDates` tells whether the chart has a format of its own for categories that are dates.
 */
export function refreshSeries(
  series: ChartSeries,
  references: SeriesReferences,
  workbook: Workbook,
  hasDates: boolean,
): void {
  const [name, categories, values] = [references.name, references.categories, references.values].map((reference) =>
    findRange(reference, workbook),
  );
  // The file's copies of other workbooks are as old as the chart.
  if (references.values && !values && !/\[[1-9]/.test(references.values)) throw new Error('The numbers may be old');
  if (name) series.name = undefined;
  if (values) series.values = [];
  if (!categories) return;
  const { first, last } = categories;
  const isGrouped = first.row !== last.row && first.column !== last.column;
  const texts = isGrouped ? [] : readRange(categories, workbook, hasDates ? cellValue : shownValue);
  series.categories = texts.map((value) => value?.toString());
}

/** Returns the text of the cells that a name or title is linked to. */
export const readName = (reference: string | undefined, workbook: Workbook): string | undefined =>
  readRange(findRange(reference, workbook), workbook, shownValue).join('') || undefined;

/** Fills from the cells whatever the chart has not cached. Blank cells leave holes, so the points stay aligned. */
export function hydrateChartSeries(
  series: ChartSeries,
  references: SeriesReferences,
  workbook: Workbook,
  isScatter = false,
): ChartSeries {
  const read = (reference: string | undefined) => readRange(findRange(reference, workbook), workbook, cellValue);
  const toNumber = (value: PointValue) =>
    String(value).trim() && Number.isFinite(Number(value)) ? Number(value) : undefined;
  // Some programs cache dates as plain numbers. A scatter chart needs them as such.
  const mayBeDates = !isScatter && series.categories.every((text) => !text || Number.isFinite(Number(text)));
  const cells = mayBeDates ? readCategories(findRange(references.categories, workbook), workbook) : [];
  const keepsCache = series.categories.length > 0 && typeof cells[0] !== 'string';
  return {
    ...series,
    name: series.name ?? readName(references.name, workbook),
    categories: keepsCache
      ? series.categories
      : (isScatter ? read(references.categories) : cells).map((value) => value?.toString()),
    values: series.values.length ? series.values : read(references.values).map(toNumber),
    format: series.format ?? rangeFormat(references.values, workbook),
  };
}

/** Charts leave out filtered and hidden cells. A spreadsheet program has already left them out of what it cached. */
export function withoutHiddenPoints(
  series: ChartSeries,
  references: SeriesReferences,
  workbook: Workbook,
): ChartSeries {
  const range = findRange(references.values, workbook);
  if (!range) return series;
  const { sheet, first, last } = range;
  const isColumn = first.column === last.column;
  const [start, end] = isColumn ? [first.row, Math.min(last.row, sheet.rowCount)] : [first.column, last.column];
  const hiddenLines = isColumn ? sheet.rows.values() : sheet.columns;
  const hidden = new Set<number>();
  for (const line of hiddenLines) {
    if (line.hidden && line.index >= start && line.index <= end) hidden.add(line.index - start);
  }
  const visibleCount = end - start + 1 - hidden.size;
  if (hidden.size === 0 || series.values.length <= visibleCount) return series;
  const isVisible = (_: unknown, index: number) => !hidden.has(index);
  // Copies, since filtering a list leaves out its holes.
  return {
    ...series,
    categories: Array.from(series.categories).filter(isVisible),
    values: Array.from(series.values).filter(isVisible),
  };
}

interface SheetRange {
  sheet: Worksheet;
  first: CellAddress;
  last: CellAddress;
}

function findRange(reference: string | undefined, workbook: Workbook): SheetRange | undefined {
  const named = workbook.names.find(({ name }) => reference?.endsWith(`!${name}`))?.formula;
  const match = RANGE_REFERENCE.exec(named ?? reference?.trim() ?? '');
  const sheet = match && findWorksheet(workbook, match[1]?.replaceAll("''", "'") ?? match[2]!);
  if (!sheet) return undefined;
  return { sheet, first: decodeCellAddress(match[3]!), last: decodeCellAddress(match[4] ?? match[3]!) };
}

/** Scripts and our own editor leave the numbers and their format to the cells. */
function rangeFormat(reference: string | undefined, workbook: Workbook): string | undefined {
  const range = findRange(reference, workbook);
  return range && findCell(range.sheet, range.first.row, range.first.column)?.numberFormat;
}

/** Grouped categories fill several columns or rows, the last of which has their own names. */
function readCategories(range: SheetRange | undefined, workbook: Workbook): PointValue[] {
  if (!range) return [];
  const { first, last } = range;
  const line = last.row - first.row >= last.column - first.column ? 'column' : 'row';
  const levels: PointValue[][] = [];
  for (let at = Math.max(first[line], last[line] - MAX_GROUP_LEVELS); at <= last[line]; at++) {
    const names = { ...range, first: { ...first, [line]: at }, last: { ...last, [line]: at } };
    levels.push(readRange(names, workbook, shownValue));
  }
  return levels.length > 1 ? groupedNames(levels.map((names) => names.map((name) => name?.toString()))) : levels[0]!;
}

function readRange(range: SheetRange | undefined, workbook: Workbook, valueOf: typeof shownValue): PointValue[] {
  if (!range) return [];
  const { sheet, first, last } = range;
  const bottom = Math.min(last.row, sheet.rowCount);
  const right = Math.min(last.column, sheet.columnCount);
  const values: PointValue[] = [];
  for (let row = first.row; row <= bottom && values.length < MAX_CHART_POINTS; row++) {
    for (let column = first.column; column <= right; column++) {
      values.push(valueOf(findCell(sheet, row, column), workbook));
    }
  }
  return values.slice(0, values.findLastIndex((value) => value !== undefined) + 1);
}

/** Returns the cell's number or text. A date is a number. */
export function cellValue(cell: WorkbookCell | undefined): PointValue {
  const value = cell?.value;
  return typeof value === 'string' || typeof value === 'number' ? value : undefined;
}

/** Returns dates as the cell shows them. */
function shownValue(cell: WorkbookCell | undefined, { date1904 }: Workbook): PointValue {
  const value = cellValue(cell);
  if (typeof value === 'string') return withRaisedParts(value, cell?.raised);
  const isDate = value !== undefined && isDateFormat(cell?.numberFormat);
  return isDate ? safeNumberFormat(cell!.numberFormat!, value, date1904) : value;
}
