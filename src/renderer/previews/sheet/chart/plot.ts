// What the kinds of chart have in common.
import type { AxisLimits, ChartSeries, SheetChartModel } from '#shared/workbook/drawings/types';
import { applyTint } from '#shared/workbook/theme';
import { wrapText } from '../../wrap-text.ts';
import { ensureNonZeroAxisSpan, formatChartDataLabel, plainNumber } from './geometry.ts';

export type PreviewChart = SheetChartModel;

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const FONT_SIZE = 11;
/** Beyond this, adding and rounding values could overflow. */
const LARGEST_VALUE = 1e150;

const characterWidth = (character: string) => (character > '\u2e80' ? 1 : 0.58) * FONT_SIZE;

export function textWidth(text: string): number {
  return Array.from(text, characterWidth).reduce((a, b) => a + b, 0);
}

export function fitText(text: string, width: number): string {
  if (textWidth(text) <= width) return text;
  let kept = '';
  for (const character of text) {
    if (textWidth(`${kept}${character}…`) > width) break;
    kept += character;
  }
  return `${kept}…`;
}

/** Cuts off what is too long for its line. */
export const fitLines = (text: string, width: number, maxLines: number): string[] =>
  wrapText(text, width, textWidth, maxLines).map((line) => fitText(line, width));

/** After the theme's colours come darker and lighter ones, so that many series can be told apart. */
const TINTS = [0, -0.4, 0.4, -0.2, 0.2, -0.6];

export function paletteColor({ colors }: PreviewChart, index: number): string {
  const color = colors[index % colors.length] ?? '#4472C4';
  const tint = TINTS[Math.floor(index / colors.length) % TINTS.length];
  return tint ? `#${applyTint(color.slice(1), tint)}` : color;
}

/** The colour of a part of a pie. */
export const sectorColor = (chart: PreviewChart, index: number, series = chart.series[0]) =>
  series?.pointColors?.[index] ?? paletteColor(chart, index);
export const seriesColor = (chart: PreviewChart, index: number) =>
  chart.series[index]?.color ?? paletteColor(chart, index);
export const isPlottable = (value: number | undefined): value is number => Math.abs(value ?? Infinity) < LARGEST_VALUE;

export function seriesPoints({ values, categories }: ChartSeries) {
  return values.flatMap((value, index) =>
    isPlottable(value) ? { index, value, category: categories[index] ?? String(index + 1) } : [],
  );
}

/** An area falls to zero where a value is missing. */
function areaPoints(series: ChartSeries) {
  const count = Math.max(series.values.length, series.categories.length);
  return seriesPoints({ ...series, values: Array.from({ length: count }, (_, index) => series.values[index] ?? 0) });
}

/** Returns the colour of a text on a coloured area, if the usual one can't be read there. */
export function readableOn(color: string): string | undefined {
  const [red = 255, green = 255, blue = 255] = (color.match(/[\da-f]{2}/gi) ?? []).map((part) =>
    Number.parseInt(part, 16),
  );
  return red * 0.299 + green * 0.587 + blue * 0.114 < 150 ? '#fff' : '#333';
}

export const hasLabels = ({ dataLabels, series }: PreviewChart) => !!dataLabels || series.some(({ labels }) => labels);

export function pointLabel(chart: PreviewChart, series: ChartSeries, point: Point, total: number): string {
  const { flags, points, format = series.format } = series.labels ?? { flags: chart.dataLabels ?? {}, points: {} };
  const own = points[point.index] ?? flags;
  return typeof own === 'string'
    ? own
    : formatChartDataLabel(own, { ...point, seriesName: series.name, format, total });
}

export const isBars = ({ type }: PreviewChart) => type === 'bar' || type === 'column';
export const isStacked = (chart: PreviewChart) =>
  !!chart.stacking && (isBars(chart) || chart.type === 'line' || chart.type === 'area');

export interface ChartPart {
  chart: PreviewChart;
  hasSecondAxis: boolean;
  /** The places of the series in the whole chart. */
  indexes: number[];
}

/** Splits a combined chart into charts of one kind each. */
export function chartParts(chart: PreviewChart): ChartPart[] {
  const parts: ChartPart[] = [];
  for (const [index, series] of chart.series.entries()) {
    const { type, stacking, hasSecondAxis } = series.plot ?? { ...chart, hasSecondAxis: false };
    const isSame = (part: ChartPart) =>
      part.chart.type === type && part.chart.stacking === stacking && part.hasSecondAxis === hasSecondAxis;
    let part = parts.find(isSame);
    if (!part) parts.push((part = { chart: { ...chart, type, stacking, series: [] }, hasSecondAxis, indexes: [] }));
    part.chart.series.push(series);
    part.indexes.push(index);
  }
  return parts;
}

type Point = ReturnType<typeof seriesPoints>[number];

/** Returns the points of each series, with the two values between which its bar is drawn. */
export function placedPoints(chart: PreviewChart): (Point & { from: number; to: number })[][] {
  const all = chart.series.map(chart.type === 'area' ? areaPoints : seriesPoints);
  if (!isStacked(chart)) {
    return all.map((points) => points.map((point) => ({ ...point, from: 0, to: point.value })));
  }
  const totals = new Map<number, number>();
  for (const { index, value } of all.flat()) totals.set(index, (totals.get(index) ?? 0) + Math.abs(value));
  // Negative bars are stacked downwards. Lines and areas show the sum.
  const ends = new Map<string, number>();
  return all.map((points) =>
    points.map((point) => {
      const stack = `${point.index}:${isBars(chart) && point.value < 0}`;
      const from = ends.get(stack) ?? 0;
      const size = chart.stacking === 'percent' ? (point.value / (totals.get(point.index) || 1)) * 100 : point.value;
      // A sum of 100.00000000000001% would add a tick to the axis.
      const to = Number((from + size).toPrecision(12));
      ends.set(stack, to);
      return { ...point, from, to };
    }),
  );
}

/** Returns an axis with round ticks that covers the values and the author's limits or, if asked, zero. */
export function valueAxis(
  values: number[],
  includeZero: boolean,
  format: (value: number) => string = plainNumber,
  { min, max }: AxisLimits = {},
) {
  const start = includeZero ? 0 : (values[0] ?? 0);
  const low = values.reduce((a, b) => Math.min(a, b), isPlottable(min) ? min : start);
  const high = values.reduce((a, b) => Math.max(a, b), isPlottable(max) ? max : Math.max(low, start));
  const rough = Math.max((high - low || Math.abs(high) || 1) / 6, Math.abs(high) * 1e-9, 1e-100);
  const magnitude = 10 ** Math.floor(Math.log10(rough));
  const step = ([1, 2, 5].find((factor) => factor * magnitude >= rough) ?? 10) * magnitude;
  const span = ensureNonZeroAxisSpan(Math.floor(low / step) * step, Math.ceil(high / step) * step, step);
  const ticks = Array.from({ length: Math.round((span.maximum - span.minimum) / step) + 1 }, (_, index) => {
    const value = (Math.round(span.minimum / step) + index) * step;
    return { value, label: format(value) };
  });
  return { ...span, ticks };
}
