/*
 * Turns chart values into positions, SVG sector paths and label texts, without any state. The
 * category functions turn an index into a value and leave the scaling to linearPosition. The
 * position functions throw on numbers that aren't finite and on indexes out of range, so callers
 * must filter their values first.
 */
import type { ChartDataLabels } from '#shared/workbook/drawings/types';
import { safeNumberFormat } from '#shared/workbook/number-format';

function checkCoordinates(...values: number[]): void {
  if (!values.every(Number.isFinite)) throw new TypeError('Chart coordinates must be finite');
}

function checkIndex(index: number, count: number): void {
  if (!Number.isInteger(index) || !Number.isInteger(count) || index < 0 || index >= count) {
    throw new RangeError(`Chart index ${index} is outside a count of ${count}`);
  }
}

/**
 * Equal ends are moved apart by one step, as linearPosition throws on an empty domain: 5 to 5 with
 * step 1 becomes 5 to 6.
 */
export function ensureNonZeroAxisSpan(minimum: number, maximum: number, step: number) {
  if (![minimum, maximum, step].every(Number.isFinite)) throw new TypeError('Chart axis values must be finite');
  if (maximum < minimum) throw new RangeError('Chart axis maximum must not be less than its minimum');
  if (step <= 0) throw new RangeError('Chart axis step must be positive');
  return { minimum, maximum: maximum === minimum ? minimum + step : maximum };
}

/**
 * Values outside the domain are extrapolated, not clamped. The end may be smaller than the start,
 * as on a vertical axis: 25 in 0 to 100, drawn from 200 to 0, lands at 150.
 */
export function linearPosition(value: number, domainStart: number, domainEnd: number, start: number, end: number) {
  checkCoordinates(value, domainStart, domainEnd, start, end);
  if (domainStart === domainEnd) throw new RangeError('Chart domain must have a non-zero span');
  return start + ((value - domainStart) / (domainEnd - domainStart)) * (end - start);
}

/** Returns the middle of one of `count` equal bands. */
export function categoryCenter(index: number, count: number, start: number, end: number): number {
  checkIndex(index, count);
  return linearPosition(index + 0.5, 0, count, start, end);
}

/** Spreads the categories from edge to edge. */
export function categoryPoint(index: number, count: number, start: number, end: number): number {
  checkIndex(index, count);
  // A single category would give a domain from 0 to 0, so it takes the middle instead.
  return count === 1 ? categoryCenter(0, 1, start, end) : linearPosition(index, 0, count - 1, start, end);
}

/**
 * Splits a category's band among its series and leaves equal gaps at both sides. With 2 categories
 * and 2 series on 0 to 200, a band is 100, its cluster 72 and a bar 36, so the last bar starts at
 * 100 + 14 + 36 = 150.
 */
export function clusteredCategoryBand(
  category: number,
  categoryCount: number,
  series: number,
  seriesCount: number,
  start: number,
  end: number,
  occupiedRatio = 0.72,
) {
  checkIndex(category, categoryCount);
  checkIndex(series, seriesCount);
  checkCoordinates(start, end);
  // Written as a negation so that NaN is refused too.
  if (!(occupiedRatio > 0 && occupiedRatio <= 1)) throw new RangeError('Occupied ratio must be in the interval (0, 1]');
  const categorySize = (end - start) / categoryCount;
  const clusterSize = categorySize * occupiedRatio;
  const size = clusterSize / seriesCount;
  return { start: start + category * categorySize + (categorySize - clusterSize) / 2 + series * size, size };
}

interface DataPoint {
  seriesName?: string;
  category?: string | number;
  value: number;
  format?: string;
  total: number;
}

/**
 * Parts that are off or empty drop out, and the rest are joined by spaces. Percentages keep one
 * decimal: 1 of 3 gives 33.3%. A total of zero or less counts as 1, which avoids a division by
 * zero.
 */
export function formatChartDataLabel(
  flags: ChartDataLabels,
  { seriesName, category, value, format, total }: DataPoint,
): string {
  return [
    flags.showSeriesName && seriesName,
    flags.showCategoryName && String(category ?? ''),
    flags.showValue && valueText(value, format),
    flags.showPercent && `${Math.round((value / (total > 0 ? total : 1)) * 1000) / 10}%`,
  ]
    .filter(Boolean)
    .join(' ');
}

/**
 * Without a format of its own, 1234 becomes 1,234 but 1234.5 stays ungrouped.
 */
function valueText(value: number, format?: string): string {
  if (format && format !== 'General') return safeNumberFormat(format, value, false).trim();
  return Number.isInteger(value) ? value.toLocaleString('zh-CN') : plainNumber(value);
}

/** As office programs write the numbers of an axis without a number format. */
export const plainNumber = (value: number, useGrouping = false) =>
  value.toLocaleString('zh-CN', { maximumSignificantDigits: 12, useGrouping });

/** Angles are in radians, clockwise from the positive x axis. */
export function sectorPath(x: number, y: number, radius: number, start: number, end: number): string {
  // The large-arc flag is needed beyond half a turn, or the shorter way round would be drawn. A
  // full circle can't be drawn like this, since SVG omits an arc whose ends coincide.
  const point = (angle: number) => `${x + radius * Math.cos(angle)} ${y + radius * Math.sin(angle)}`;
  return `M ${x} ${y} L ${point(start)} A ${radius} ${radius} 0 ${end - start > Math.PI ? 1 : 0} 1 ${point(end)} Z`;
}
