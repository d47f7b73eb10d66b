import {
  categoryCenter,
  categoryPoint,
  clusteredCategoryBand,
  formatChartDataLabel,
  linearPosition,
} from './geometry.ts';
import {
  type Box,
  type PreviewChart,
  fitText,
  isPlottable,
  isStacked,
  placedPoints,
  seriesColor,
  textWidth,
  valueAxis,
} from './plot.ts';

type Point = ReturnType<typeof placedPoints>[number][number];
type Frame = ReturnType<typeof buildFrame>;

/** More labels than this in one series can't be read. */
const MAX_DATA_LABELS = 100;

/** Draws a column, bar, line or scatter chart. */
export function AxisPlot({ chart, box }: { chart: PreviewChart; box: Box }) {
  const frame = buildFrame(chart, box);
  const { area, isHorizontal, leftTicks, bottomTicks, leftTitle, bottomTitle } = frame;
  const gridLines = isHorizontal
    ? bottomTicks.map(({ at }) => `M${at} ${area.top}V${area.bottom}`)
    : leftTicks.map(({ at }) => `M${area.left} ${at}H${area.right}`);
  const zero = frame.valueAt(0);
  return (
    <>
      <path d={gridLines.join('')} stroke="#e3e3e3" />
      <path
        d={isHorizontal ? `M${zero} ${area.top}V${area.bottom}` : `M${area.left} ${zero}H${area.right}`}
        stroke="#b5b5b5"
      />
      {leftTicks.map(({ at, label }) => (
        <text key={at} x={area.left - 6} y={at + 4} textAnchor="end">
          {label}
        </text>
      ))}
      {bottomTicks.map(({ at, label }) => (
        <text key={at} x={at} y={area.bottom + 15} textAnchor="middle">
          {label}
        </text>
      ))}
      {leftTitle && (
        <text transform={`translate(${box.left + 10} ${(area.top + area.bottom) / 2}) rotate(-90)`} textAnchor="middle">
          {fitText(leftTitle, area.bottom - area.top)}
        </text>
      )}
      {bottomTitle && (
        <text x={(area.left + area.right) / 2} y={box.bottom - 2} textAnchor="middle">
          {fitText(bottomTitle, area.right - area.left)}
        </text>
      )}
      {frame.points.map((_, index) => (
        <Series key={index} chart={chart} frame={frame} index={index} />
      ))}
    </>
  );
}

function buildFrame(chart: PreviewChart, box: Box) {
  const isHorizontal = chart.type === 'bar';
  const points = placedPoints(chart);
  const hasStacks = isStacked(chart);
  const count = Math.max(1, ...chart.series.flatMap(({ values, categories }) => [values.length, categories.length]));
  const named = chart.series.find(({ categories }) => categories.length)?.categories;
  const names = Array.from({ length: count }, (_, index) => (named ? (named[index] ?? '') : String(index + 1)));
  const widest = (labels: string[]) => labels.reduce((width, label) => Math.max(width, textWidth(label)), 0);
  const values = valueAxis(
    points.flat().map(({ to }) => to),
    true,
  );
  const xOf = ({ category, index }: Point) => (isPlottable(Number(category)) ? Number(category) : index + 1);
  const xValues = chart.type === 'scatter' ? valueAxis(points.flat().map(xOf), false) : undefined;

  const titles = [chart.valueAxisTitle, chart.categoryAxisTitle];
  const [leftTitle, bottomTitle] = isHorizontal ? titles.toReversed() : titles;
  const labelWidth = Math.min(
    widest(isHorizontal ? names : values.ticks.map(({ label }) => label)),
    (box.right - box.left) / 3,
  );
  const left = box.left + labelWidth + (leftTitle ? 26 : 8);
  const top = box.top + 10;
  const area = {
    left,
    top,
    right: Math.max(left + 1, box.right - 16),
    bottom: Math.max(top + 1, box.bottom - (bottomTitle ? 36 : 18)),
  };
  const across = [area.left, area.right] as const;
  const upwards = [area.bottom, area.top] as const;
  const [categoryRange, valueRange] = isHorizontal ? [upwards, across] : [across, upwards];
  const valueAt = (value: number) => linearPosition(value, values.minimum, values.maximum, ...valueRange);
  const xAt = (value: number) => linearPosition(value, xValues!.minimum, xValues!.maximum, ...across);
  const categoryAt = (index: number) =>
    (chart.type === 'line' ? categoryPoint : categoryCenter)(index, count, ...categoryRange);

  // When the names don't fit side by side, only every nth is shown.
  const band = Math.abs(categoryRange[1] - categoryRange[0]) / count;
  const every = Math.ceil((isHorizontal ? 14 : Math.min(widest(names), 64) + 4) / band);
  const categoryTicks =
    xValues?.ticks.map(({ value, label }) => ({ at: xAt(value), label })) ??
    names.flatMap((name, index) =>
      index % every
        ? []
        : { at: categoryAt(index), label: fitText(name, isHorizontal ? labelWidth : band * every - 4) },
    );
  const unit = hasStacks && chart.stacking === 'percent' ? '%' : '';
  const valueTicks = values.ticks.map(({ value, label }) => ({ at: valueAt(value), label: label + unit }));
  return {
    area,
    isHorizontal,
    points,
    leftTitle,
    bottomTitle,
    leftTicks: isHorizontal ? categoryTicks : valueTicks,
    bottomTicks: isHorizontal ? valueTicks : categoryTicks,
    valueAt,
    pointAt: (point: Point) => (xValues ? xAt(xOf(point)) : categoryAt(point.index)),
    bandAt: (point: Point, series: number) =>
      clusteredCategoryBand(
        point.index,
        count,
        hasStacks ? 0 : series,
        hasStacks ? 1 : points.length,
        ...categoryRange,
      ),
  };
}

function Series({ chart, frame, index }: { chart: PreviewChart; frame: Frame; index: number }) {
  const points = frame.points[index]!;
  const color = seriesColor(chart, index);
  const hasBars = chart.type === 'bar' || chart.type === 'column';
  const marks = points.map((point) => {
    const [base, end] = [frame.valueAt(point.from), frame.valueAt(point.to)];
    if (!hasBars) return { point, x: frame.pointAt(point), y: end, path: '' };
    const { start, size } = frame.bandAt(point, index);
    // A label stands at the end of its bar, or inside it if another one follows.
    const label = isStacked(chart) ? (base + end) / 2 : end;
    return frame.isHorizontal
      ? { point, x: label, y: start + size / 2, path: `M${base} ${start}H${end}v${size}H${base}Z` }
      : { point, x: start + size / 2, y: label, path: `M${start} ${base}V${end}h${size}V${base}Z` };
  });
  const { dataLabels } = chart;
  const total = points.reduce((sum, { value }) => sum + value, 0);
  const joins = (at: number) => marks[at - 1]?.point.index === marks[at]!.point.index - 1;
  const hasDots = chart.type === 'scatter' || (chart.type === 'line' && marks.length <= 50);

  return (
    <g>
      {hasBars && <path d={marks.map(({ path }) => path).join('')} fill={color} />}
      {chart.type === 'line' && (
        <path
          d={marks.map(({ x, y }, at) => `${joins(at) ? 'L' : 'M'}${x} ${y}`).join('')}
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
      {dataLabels &&
        marks.length <= MAX_DATA_LABELS &&
        marks.map(({ point, x, y }) => (
          <text
            key={point.index}
            {...(frame.isHorizontal
              ? { x: x + 4, y: y + 4 }
              : { x, y: y + (point.value < 0 ? 13 : -5), textAnchor: 'middle' })}
          >
            {formatChartDataLabel(dataLabels, { ...point, seriesName: chart.series[index]!.name, total })}
          </text>
        ))}
    </g>
  );
}
