/*
 * Draws a chart with two axes as SVG. All measuring comes first, in buildFrame: it places the
 * points, builds the value axes, reserves room for labels and titles, and returns the plot area,
 * the ticks and the functions that turn values and categories into pixels. AxisPlot then draws
 * grid lines, ticks and titles, followed by two layers, all series and then all labels. Both
 * layers take their positions from placeMarks, so a label stays with its mark.
 */
import type { SVGProps } from 'react';
import type { AxisLimits } from '#shared/workbook/drawings/types';
import { isDateFormat, safeNumberFormat } from '#shared/workbook/number-format';
import { categoryCenter, categoryPoint, clusteredCategoryBand, linearPosition, plainNumber } from './geometry.ts';
import {
  type Box,
  type ChartPart,
  type PreviewChart,
  chartParts,
  fitLines,
  fitText,
  hasLabels,
  isBars,
  isPlottable,
  isStacked,
  placedPoints,
  pointLabel,
  readableOn,
  seriesColor,
  textWidth,
  valueAxis,
} from './plot.ts';

type Point = ReturnType<typeof placedPoints>[number][number];
/**
 * `points` runs parallel to the part's series: `points[place]` belongs to `chart.series[place]`,
 * and `indexes[place]` is that series' number in the whole chart.
 */
type PlacedPart = ChartPart & { points: Point[][] };
type Frame = ReturnType<typeof buildFrame>;
type FramePart = Frame['parts'][number];

/** More labels than this in one series can't be read. */
const MAX_DATA_LABELS = 100;

const LINE_HEIGHT = 13;
const MAX_NAME_LINES = 3;

/** Draws every kind of chart with two axes, also several kinds in one. */
export function AxisPlot({ chart, box }: { chart: PreviewChart; box: Box }) {
  const frame = buildFrame(chart, box);
  const { area, isHorizontal, leftTicks, rightTicks, bottomTicks, leftTitle, bottomTitle } = frame;
  // The grid follows the value axis, which lies at the bottom when the bars are horizontal.
  const gridLines = isHorizontal
    ? bottomTicks.map(({ at }) => `M${at} ${area.top}V${area.bottom}`)
    : leftTicks.map(({ at }) => `M${area.left} ${at}H${area.right}`);
  return (
    <>
      <path d={gridLines.join('')} stroke="#e3e3e3" />
      <path
        d={isHorizontal ? `M${frame.zero} ${area.top}V${area.bottom}` : `M${area.left} ${frame.zero}H${area.right}`}
        stroke="#b5b5b5"
      />
      {leftTicks.map(({ at, label }) => (
        <text key={at} x={area.left - 6} y={at + 4} textAnchor="end">
          {label}
        </text>
      ))}
      {rightTicks.map(({ at, label }) => (
        <text key={at} x={area.right + 6} y={at + 4}>
          {label}
        </text>
      ))}
      {bottomTicks.map(({ at, label }) => (
        <text key={at} x={at} y={area.bottom + 15} textAnchor="middle">
          {label.split('\n').map((line, index) => (
            <tspan key={index} x={at} dy={index && LINE_HEIGHT}>
              {line}
            </tspan>
          ))}
        </text>
      ))}
      {leftTitle && (
        <text transform={`translate(${box.left + 10} ${(area.top + area.bottom) / 2}) rotate(-90)`} textAnchor="middle">
          {fitText(leftTitle, area.bottom - area.top)}
        </text>
      )}
      {chart.secondAxisTitle && (
        <text transform={`translate(${box.right - 16} ${(area.top + area.bottom) / 2}) rotate(90)`} textAnchor="middle">
          {fitText(chart.secondAxisTitle, area.bottom - area.top)}
        </text>
      )}
      {bottomTitle && (
        <text x={(area.left + area.right) / 2} y={box.bottom - 2} textAnchor="middle">
          {fitText(bottomTitle, area.right - area.left)}
        </text>
      )}
      {[Series, Labels].map((Layer) =>
        frame.parts.map((part) =>
          part.indexes.map((index, place) => (
            <Layer key={index} frame={frame} part={part} place={place} color={seriesColor(chart, index)} />
          )),
        ),
      )}
    </>
  );
}

function buildFrame(chart: PreviewChart, box: Box) {
  const parts = chartParts(chart).map((part) => ({ ...part, points: placedPoints(part.chart) }));
  // Several kinds in one chart are laid out as columns, so only a chart with a single part can be
  // horizontal or have a numeric x axis.
  const type = parts.length > 1 ? 'column' : chart.type;
  const isHorizontal = type === 'bar';
  // At least 1, because the width of a category is divided by it even when the chart is empty.
  const count = Math.max(1, ...chart.series.flatMap(({ values, categories }) => [values.length, categories.length]));
  // The first series that has categories names them for all. Names it lacks stay blank, and
  // without any such series the categories are numbered from 1.
  const named = chart.series.find(({ categories }) => categories.length)?.categories;
  const names = Array.from({ length: count }, (_, index) => (named ? (named[index] ?? '') : String(index + 1)));
  const widest = (labels: { label: string }[]) =>
    labels.reduce((width, { label }) => Math.max(width, textWidth(label)), 0);
  const { valueAxisFormat, valueAxisLimits, secondAxisFormat, secondAxisLimits } = chart;
  const firstParts = parts.filter(({ hasSecondAxis }) => !hasSecondAxis);
  const secondParts = parts.filter(({ hasSecondAxis }) => hasSecondAxis);
  const values = axisFor(firstParts, valueAxisFormat, valueAxisLimits);
  const secondValues = secondParts.length > 0 ? axisFor(secondParts, secondAxisFormat, secondAxisLimits) : undefined;
  // A category that can't be plotted as a number falls back to its place, so index 2 stands at x =
  // 3.
  const xOf = ({ category, index }: Point) => (isPlottable(Number(category)) ? Number(category) : index + 1);
  const xValues =
    type === 'scatter'
      ? valueAxis(
          parts.flatMap(({ points }) => points.flat().map(xOf)),
          false,
          formatter(chart.categoryAxisFormat),
          chart.categoryAxisLimits,
        )
      : undefined;

  const titles = [chart.valueAxisTitle, chart.categoryAxisTitle];
  // The value axis lies at the bottom of a horizontal chart, so the two titles change places.
  const [leftTitle, bottomTitle] = isHorizontal ? titles.toReversed() : titles;
  const widestName = widest(names.map((label) => ({ label })));
  // Labels on the left take at most a third of the box. Longer names of horizontal bars are cut to
  // this width below.
  const labelWidth = Math.min(isHorizontal ? widestName : widest(values.ticks), (box.right - box.left) / 3);
  const left = box.left + labelWidth + (leftTitle ? 26 : 8);
  // Stays right of `left` by at least a pixel, so a tiny box can't turn the plot area inside out.
  // `lowest` does the same for the height.
  const right = Math.max(left + 1, box.right - (chart.secondAxisTitle ? 34 : 16) - widest(secondValues?.ticks ?? []));
  const top = box.top + 10;
  const lowest = Math.max(top + 1, box.bottom - (bottomTitle ? 36 : 18));

  // When the names don't fit side by side, only every nth is shown.
  const band = (isHorizontal ? lowest - top : right - left) / count;
  const widestWord = widest(names.flatMap((name) => name.split(' ')).map((label) => ({ label })));
  // How many bands a name needs. With 20 names across 400 pixels a band is 20 wide; a widest word
  // of 50 gives 54 / 20, rounded up to 3, so names 0, 3, 6 and so on are shown. The cap of 64
  // keeps one long word from pushing out most names.
  const every = Math.ceil((isHorizontal ? 14 : Math.min(widestWord, 64) + 4) / band);
  // Names may take up to a quarter of the height: 120 pixels leave 30, which holds 2 lines.
  const maxLines = Math.min(MAX_NAME_LINES, Math.floor((lowest - top) / 4 / LINE_HEIGHT));
  const shownNames = names.flatMap((name, index) => {
    if (index % every) return [];
    return { index, lines: isHorizontal ? [fitText(name, labelWidth)] : fitLines(name, band * every - 4, maxLines) };
  });
  const lineCount = type === 'scatter' ? 1 : shownNames.reduce((most, { lines }) => Math.max(most, lines.length), 1);
  // Each line after the first raises the bottom of the plot by 13 pixels. Names of horizontal bars
  // have one line each, so the band measured from `lowest` still holds for them.
  const area = { left, top, right, bottom: lowest - (lineCount - 1) * LINE_HEIGHT };
  const across = [area.left, area.right] as const;
  // From bottom to top, because y grows downwards in SVG while values grow upwards.
  const upwards = [area.bottom, area.top] as const;
  const [forwards, valueRange] = isHorizontal ? [upwards, across] : [across, upwards];
  // Swapping the ends reverses the categories only; the values keep their direction.
  const categoryRange = chart.isReversed ? ([forwards[1], forwards[0]] as const) : forwards;
  // A bar can begin before its axis.
  const positionOn =
    ({ minimum, maximum }: typeof values) =>
    (value: number) =>
      linearPosition(Math.min(Math.max(value, minimum), maximum), minimum, maximum, ...valueRange);
  // Values are held within the axis. If it runs from 20 to 100, 0 lands where 20 does, and so does
  // the axis line drawn at `zero`.
  const valueAt = positionOn(values);
  // The fallback only keeps this callable: without a second axis, no part uses it.
  const secondValueAt = positionOn(secondValues ?? values);
  // To be called for scatter charts only, as the others have no `xValues`.
  const xAt = (value: number) => linearPosition(value, xValues!.minimum, xValues!.maximum, ...across);
  const categoryAt = (index: number) =>
    (type === 'area' ? categoryPoint : categoryCenter)(index, count, ...categoryRange);

  // Wrapped names are joined with line breaks here, and AxisPlot splits them again into one tspan
  // per line.
  const categoryTicks =
    xValues?.ticks.map(({ value, label }) => ({ at: xAt(value), label })) ??
    shownNames.map(({ index, lines }) => ({ at: categoryAt(index), label: lines.join('\n') }));
  const valueTicks = values.ticks.map(({ value, label }) => ({ at: valueAt(value), label }));
  let barCount = 0;
  const placedParts = parts.map((part) => {
    // Slots are handed out across the parts. Two clustered series take slots 0 and 1, and a
    // stacked part after them takes slot 2 alone, however many series it has. `bandAt` runs only
    // while drawing, when `barCount` is final.
    const firstBar = barCount;
    if (isBars(part.chart)) barCount += isStacked(part.chart) ? 1 : part.indexes.length;
    return { ...part, firstBar, valueAt: part.hasSecondAxis ? secondValueAt : valueAt };
  });
  return {
    area,
    isHorizontal,
    leftTitle,
    bottomTitle,
    leftTicks: isHorizontal ? categoryTicks : valueTicks,
    rightTicks: secondValues?.ticks.map(({ value, label }) => ({ at: secondValueAt(value), label })) ?? [],
    bottomTicks: isHorizontal ? valueTicks : categoryTicks,
    zero: valueAt(0),
    parts: placedParts,
    // Numeric x for scatter charts, otherwise the position of the category.
    pointAt: (point: Point) => (xValues ? xAt(xOf(point)) : categoryAt(point.index)),
    /** The bars of a category stand side by side, also those of different parts. */
    bandAt: (point: Point, bar: number) => clusteredCategoryBand(point.index, count, bar, barCount, ...categoryRange),
  };
}

interface SeriesProps {
  frame: Frame;
  part: FramePart;
  /** Its place among the series of the part. */
  place: number;
  color: string;
}

/** Returns where the points of a series stand. A bar is a path from its base. */
function placeMarks({ frame, part, place }: Omit<SeriesProps, 'color'>) {
  const hasStacks = isStacked(part.chart);
  return part.points[place]!.map((point) => {
    const [base, end] = [part.valueAt(point.from), part.valueAt(point.to)];
    // Marks other than bars need no path of their own, but keep `base`, along which an area is
    // closed.
    if (!isBars(part.chart)) return { point, x: frame.pointAt(point), y: end, base, path: '' };
    // Stacked series share the part's first slot. Clustered ones stand side by side: the second
    // series of a part that begins at slot 2 gets slot 3.
    const { start, size } = frame.bandAt(point, part.firstBar + (hasStacks ? 0 : place));
    // A label stands at the end of its bar, or inside it if another one follows.
    const label = hasStacks ? (base + end) / 2 : end;
    // The path runs from the base to the end, across the bar's thickness and back. A negative
    // value needs no special case, since its end merely lies on the other side of the base.
    return frame.isHorizontal
      ? { point, x: label, y: start + size / 2, base, path: `M${base} ${start}H${end}v${size}H${base}Z` }
      : { point, x: start + size / 2, y: label, base, path: `M${start} ${base}V${end}h${size}V${base}Z` };
  });
}

function Series({ frame, part, place, color }: SeriesProps) {
  const { type, joinsGaps } = part.chart;
  const { hidden, pointColors } = part.chart.series[place]!;
  const marks = placeMarks({ frame, part, place });
  // A line breaks where a category is missing: with points at 0, 1 and 3, the third starts anew
  // unless gaps are joined.
  const joins = (at: number) => joinsGaps || marks[at - 1]?.point.index === marks[at]!.point.index - 1;
  const hasLine = !hidden?.line && (type === 'line' || type === 'scatter');
  // A line with more than 50 points gets no dots.
  const hasDots = (type === 'scatter' || (type === 'line' && marks.length <= 50)) && !(hidden?.line && hidden.points);
  // Goes along the ends from first to last and back along the bases, so the closed outline also
  // fits an area that stands on another one.
  const outline = marks.map(({ x, y }) => `${x} ${y}`).concat(marks.map(({ x, base }) => `${x} ${base}`).toReversed());
  const fillOf = (index: number) => pointColors?.[index] ?? color;
  // Bars of one colour share one path, however many there are. For other kinds the set is empty
  // and no bar path is drawn.
  const fills = new Set(isBars(part.chart) ? marks.map(({ point }) => fillOf(point.index)) : []);

  return (
    <g>
      {[...fills].map((fill) => (
        <path
          key={fill}
          d={marks.map(({ point, path }) => (fillOf(point.index) === fill ? path : '')).join('')}
          fill={fill}
        />
      ))}
      {type === 'area' && marks.length > 0 && <path d={`M${outline.join('L')}Z`} fill={color} fillOpacity={0.8} />}
      {hasLine && (
        <path
          d={marks.map(({ x, y }, at) => `${at > 0 && joins(at) ? 'L' : 'M'}${x} ${y}`).join('')}
          fill="none"
          stroke={color}
          strokeWidth={2}
        />
      )}
      {hasDots && (
        <path
          d={marks.map(({ x, y }) => `M${x} ${y}h0`).join('')}
          stroke={color}
          strokeWidth={6}
          strokeLinecap="round"
        />
      )}
    </g>
  );
}

/** Drawn after all series, which would cover each other's labels. */
function Labels({ frame, part, place, color }: SeriesProps) {
  const { chart } = part;
  const series = chart.series[place]!;
  const points = part.points[place]!;
  if (!hasLabels(chart) || points.length > MAX_DATA_LABELS) return null;
  const total = points.reduce((sum, { value }) => sum + value, 0);
  const isInside = isBars(chart) && isStacked(chart);
  return placeMarks({ frame, part, place }).map(({ point, x, y }) => {
    const isBelow = point.value < 0 && isBars(chart);
    // Later cases replace earlier ones: above or below the mark by default, beside the end of a
    // horizontal bar, and centred within a stacked bar in either direction.
    let position: SVGProps<SVGTextElement> = { x, y: y + (isBelow ? 13 : -5), textAnchor: 'middle' };
    if (frame.isHorizontal) position = { x: x + (isBelow ? -4 : 4), y: y + 4, textAnchor: isBelow ? 'end' : undefined };
    if (isInside) position = { x, y: y + 4, textAnchor: 'middle' };
    // Text inside a bar takes a colour that is readable on that point's own fill. Other text gets
    // a white edge, painted beneath its fill, to stand out from lines behind it.
    const look: SVGProps<SVGTextElement> = isInside
      ? { fill: readableOn(series.pointColors?.[point.index] ?? color) }
      : { stroke: '#fff', strokeWidth: 3, strokeLinejoin: 'round', paintOrder: 'stroke' };
    // A point can be placed where its series has no value. It gets no label.
    const text = series.values[point.index] === undefined ? '' : pointLabel(chart, series, point, total);
    return (
      text && (
        <text key={point.index} {...position} {...look}>
          {text}
        </text>
      )
    );
  });
}

/** Returns the axis on which the series of these parts are measured. */
function axisFor(parts: PlacedPart[], ownFormat: string | undefined, limits: AxisLimits | undefined) {
  const seriesFormat = parts[0]?.chart.series[0]?.format;
  // Without a format of its own, the axis takes over the first series' format only if that is a
  // date format.
  const format = ownFormat ?? (isDateFormat(seriesFormat) ? seriesFormat : undefined);
  // The axis is fitted to where the points end, which for stacks is the running total and not the
  // single value. The chart's own limits are ignored if a part shows shares.
  return valueAxis(
    parts.flatMap(({ points }) => points.flat().map(({ to }) => to)),
    !isDateFormat(format),
    tickFormat(parts, format),
    parts.some(showsShares) ? undefined : limits,
  );
}

const showsShares = ({ chart }: ChartPart) => isStacked(chart) && chart.stacking === 'percent';

const formatter = (format?: string) =>
  format ? (value: number) => safeNumberFormat(format, value, false).trim() : undefined;

/** Returns how the ticks of an axis are written. */
function tickFormat(parts: ChartPart[], format?: string): ((value: number) => string) | undefined {
  // Shares are already in percent, so the sign is only appended, and this wins over the axis's own
  // format.
  if (parts.some(showsShares)) return (value) => `${plainNumber(value)}%`;
  if (format) return formatter(format);
  const formats = parts.flatMap(({ chart }) => chart.series.map((series) => series.format));
  // One series without a percent format is enough to make this false, and the ticks are then plain
  // numbers.
  const hasFractions = formats.every((each) => each?.endsWith('%'));
  // This style multiplies by 100, so 0.25 becomes 25%. Twelve digits hide rounding errors such as
  // 0.30000000000000004.
  const percentage = { style: 'percent', maximumSignificantDigits: 12 } as const;
  return hasFractions
    ? (value) => value.toLocaleString('zh-CN', percentage)
    : (value) =>
        plainNumber(
          value,
          formats.some((each) => each?.includes(',')),
        );
}
