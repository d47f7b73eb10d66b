import type { SlideRendererOptions } from '@aiden0z/pptx-renderer';
import { safeNumberFormat } from '#shared/workbook/number-format';
import { type PointLabel, readLabels, seriesName } from './chart-labels.ts';

export type Chart = NonNullable<SlideRendererOptions['chartInstances']> extends Set<infer T> ? T : never;

/** A series as the renderer describes it. */
interface Series {
  type: string;
  name?: string;
  data?: unknown[];
  stack?: string;
  radius?: string | string[];
  areaStyle?: object;
  itemStyle?: object;
  showSymbol?: boolean;
  yAxisIndex?: number;
}

interface Item {
  value?: unknown;
  label?: object;
  itemStyle?: object;
  symbol?: string;
}

interface Axis {
  type: string;
  name?: string;
  nameRotate?: number;
  inverse?: boolean;
  axisLabel: { color?: string; fontSize?: number; margin: number };
}

interface Options {
  /** For whatever has no colour of its own. */
  color?: string[];
  grid?: { top: unknown }[];
  series?: Series[];
  xAxis?: Axis[];
  yAxis?: Axis[];
}

const INVISIBLE = { color: 'transparent', borderColor: 'transparent' };
const POINT_POSITIONS = new Map([
  ['l', 'left'],
  ['r', 'right'],
  ['t', 'top'],
  ['b', 'bottom'],
  ['ctr', 'inside'],
]);
const AXIS_LABEL_MARGIN = 8;
/** The title of an axis would stand on long numbers, and outside the chart if they are short. */
const BESIDE_LABELS = { nameGap: AXIS_LABEL_MARGIN, nameMoveOverlap: true };
const GRID_LEFT = 8;
/** Longer labels are wrapped, as a part of the chart's width. */
const MAX_LABEL_WIDTH = 0.2;

/** Corrects what the renderer doesn't take from the file: labels, areas without a fill, and the range of some axes. */
export function completeSeries(chart: Chart, source: Element): void {
  const { color = [], grid = [], series = [], xAxis = [], yAxis = [] } = chart.getOption() as Options;
  const isHorizontal = yAxis[0]?.type === 'category';
  const sources = Array.from(source.querySelectorAll('ser'));
  const owners = series.map((one) => {
    const index = sources.findIndex((each) => seriesName(each) === (one.name ?? ''));
    return index < 0 ? undefined : sources.splice(index, 1)[0];
  });
  const changes = series.map((one, place) => {
    const own = owners[place];
    if (!own || one.type === 'radar') return {};
    // Only series of one kind are stacked on each other.
    const stack = one.stack && `${one.stack} ${one.type} ${one.yAxisIndex ?? 0}`;
    const labels = readLabels(own);
    const numbers = pointNumbers(one, own);
    const labelAt = (at: number) => labels.get(numbers[at] ?? -1);
    const isFilled = !!one.areaStyle || one.type === 'bar' || one.type === 'pie';
    const gaps = new Set(isFilled ? Array.from(own.querySelectorAll('dPt')).filter(hasNoFill).map(indexOf) : []);
    return {
      stack,
      ...(isFilled && hasNoFill(own) && { itemStyle: INVISIBLE }),
      // An opaque area would hide those behind it.
      ...(one.areaStyle && { areaStyle: { ...one.areaStyle, opacity: opacityOf(own) } }),
      ...(labels.size > 0 && labelSettings(chart, one, yAxis[0], labelAt)),
      data: one.data?.map((point, at) => {
        const item = { ...itemOf(point) };
        const label = labelAt(at);
        const position = label && positionOf(label, one, isHorizontal, Number(item.value) < 0);
        item.label = label
          ? {
              ...item.label,
              show: true,
              overflow: 'break',
              formatter: () => label.text,
              position,
              mayBeInside: one.type === 'pie' && label.position !== 'outEnd',
            }
          : { show: false };
        if (numbers[at] === undefined) item.symbol = 'none';
        else if (gaps.has(numbers[at])) item.itemStyle = INVISIBLE;
        // The renderer would begin with the first colour at the first part that has none of its own.
        else if (one.type === 'pie') item.itemStyle = { color: color[at % color.length], ...item.itemStyle };
        return item;
      }),
    };
  });
  const formats = axisFormats(series, owners, isHorizontal);
  const completeAxis = (axis: Axis, place: string) =>
    axis.type === 'value' ? numberLabels(formats.get(place)) : categoryLabels(axis);
  chart.setOption({
    series: changes,
    xAxis: xAxis.map((axis, at) => ({ ...completeAxis(axis, `x${at}`), ...BESIDE_LABELS })),
    // The file and the renderer turn the title in opposite directions.
    yAxis: yAxis.map((axis, at) => ({
      ...completeAxis(axis, `y${at}`),
      ...BESIDE_LABELS,
      nameRotate: axis.nameRotate && -axis.nameRotate,
    })),
  });
  // A plot that the author has placed has its edges in percent.
  if (typeof grid[0]?.top === 'number' && xAxis.some(isLabelledAtZero)) {
    chart.setOption({ grid: { containLabel: true, left: GRID_LEFT } });
  }
  if (isHorizontal && !yAxis[0]?.inverse) turnClusters(chart);
  const stacked = series.filter(({ stack }) => stack);
  const hasSeveralStacks = new Set(stacked.map(({ type }) => type)).size > 1;
  if (hasSeveralStacks || stacked.some(({ data }) => data?.some((point) => Number(itemOf(point).value) < 0))) {
    widenValueAxis(chart, source, isHorizontal ? 'xAxis' : 'yAxis');
  }
}

/** The file begins a group of horizontal bars at the bottom, and the renderer at the top. */
function turnClusters(chart: Chart): void {
  const { series = [], color = [] } = chart.getOption() as Options;
  if (series.length < 2 || series.some(({ type, stack }) => type !== 'bar' || stack)) return;
  const colored = series.map((one, at) => ({
    ...one,
    itemStyle: { color: color[at % color.length], ...one.itemStyle },
  }));
  chart.setOption({ series: colored.toReversed() }, { replaceMerge: 'series' });
}

const hasNoFill = (element: Element) => !!element.querySelector(':scope > spPr > noFill');
const opacityOf = (series: Element) =>
  Number(series.querySelector(':scope > spPr > solidFill alpha')?.getAttribute('val') ?? 100_000) / 100_000;
const indexOf = (point: Element) => Number(point.querySelector('idx')?.getAttribute('val'));

/** The renderer writes the categories beside zero, where negative bars cover them, and leaves no room for them below. */
const isLabelledAtZero = ({ type, axisLabel }: Axis) => type === 'category' && axisLabel.margin < 0;

function categoryLabels(axis: Axis): object {
  return isLabelledAtZero(axis) ? { axisLabel: { margin: AXIS_LABEL_MARGIN } } : {};
}

/** Returns the number formats of the value axes by their place in the drawing, such as "y0". */
function axisFormats(series: Series[], owners: (Element | undefined)[], isHorizontal: boolean): Map<string, string> {
  const formats = new Map<string, string>();
  for (const [index, owner] of owners.entries()) {
    const group = owner?.parentElement;
    // The renderer labels shares itself.
    if (!group || valOf(group, 'grouping') === 'percentStacked') continue;
    const ids = Array.from(group.querySelectorAll(':scope > axId'), (id) => id.getAttribute('val'));
    const axes = Array.from(group.parentElement!.querySelectorAll(':scope > valAx')).filter(
      (axis) => ids.length === 0 || ids.includes(valOf(axis, 'axId')),
    );
    const note = (place: string, axis: Element | undefined, values: string) => {
      const own = axis?.querySelector(':scope > numFmt');
      const ofSeries = owner.querySelector(`:scope > ${values} formatCode`)?.textContent;
      const format = own?.getAttribute('sourceLinked') === '1' ? ofSeries : own?.getAttribute('formatCode');
      if (!formats.has(place)) formats.set(place, format || ofSeries || 'General');
    };
    const place = isHorizontal ? 'x0' : `y${series[index]!.yAxisIndex ?? 0}`;
    if (owner.querySelector(':scope > xVal')) {
      note('x0', axes[0], 'xVal');
      note(place, axes[1], 'yVal');
    } else note(place, axes[0], 'val');
  }
  return formats;
}

const valOf = (parent: Element, name: string) => parent.querySelector(`:scope > ${name}`)?.getAttribute('val') ?? null;

/** The renderer knows only simple formats: it takes 95 with a quoted "%" for 9500%, and thousands for ones. */
function numberLabels(format: string | undefined): object {
  if (!format) return {};
  return { axisLabel: { formatter: (value: number) => safeNumberFormat(format, value, false).trim() } };
}

/**
 * The renderer adds up all stacked values, so its axis is too short for positive and negative ones, and too long for
 * several stacks.
 */
function widenValueAxis(chart: Chart, source: Element, name: 'xAxis' | 'yAxis'): void {
  const limitOf = (side: string) => {
    const limit = source.querySelector('valAx')?.querySelector(`scaling > ${side}`)?.getAttribute('val');
    return limit ? Number(limit) : null;
  };
  chart.setOption({ [name]: { min: limitOf('min'), max: limitOf('max'), interval: null } });
}

const itemOf = (point: unknown): Item => (point instanceof Object && 'value' in point ? point : { value: point });

/** Returns which point of the file each one is: a smooth line through a scatter chart has others between them. */
function pointNumbers({ data = [] }: Series, source: Element): (number | undefined)[] {
  const points = Array.from(source.querySelectorAll('xVal pt'));
  if (points.length === 0 || data.length <= points.length) return data.map((_, at) => at);
  const rounded = (x: unknown) => Number(x).toFixed(4);
  const places = new Map(points.map((point) => [rounded(point.textContent), Number(point.getAttribute('idx'))]));
  return data.map((point) => places.get(rounded((itemOf(point).value as unknown[])[0])));
}

function labelSettings(
  chart: Chart,
  series: Series,
  axis: Axis | undefined,
  labelAt: (at: number) => PointLabel | undefined,
): object {
  return {
    // Without symbols there are no labels either.
    ...(series.showSymbol === false && { showSymbol: true, showAllSymbol: true, symbol: 'circle', symbolSize: 0 }),
    // The renderer prepares no labels for scatter charts, whose points are pairs.
    ...(Array.isArray(series.data?.[0]) && {
      label: { color: axis?.axisLabel.color, fontSize: axis?.axisLabel.fontSize },
    }),
    labelLayout: ({ dataIndex = -1, labelRect }: { dataIndex?: number; labelRect: { width: number } }) => {
      const { x, y } = labelAt(dataIndex)?.offset ?? { x: 0, y: 0 };
      const maxWidth = chart.getWidth() * MAX_LABEL_WIDTH;
      return {
        dx: x * chart.getWidth(),
        dy: y * chart.getHeight(),
        // A pie finds the room for its labels itself.
        ...(series.type !== 'pie' && labelRect.width > maxWidth && { width: maxWidth }),
      };
    },
  };
}

function positionOf({ position = '', offset }: PointLabel, series: Series, isHorizontal: boolean, isNegative: boolean) {
  if (series.type === 'pie') {
    const isRing = Array.isArray(series.radius);
    return isRing || ['ctr', 'inEnd', 'inBase'].includes(position) ? 'inside' : 'outside';
  }
  if (series.type !== 'bar') {
    // The file means the right, where a line would cross the text.
    const usual = series.areaStyle ? 'bottom' : series.type === 'line' && !offset ? 'top' : 'right';
    return POINT_POSITIONS.get(position) ?? usual;
  }
  if (position === 'inEnd' || position === 'inBase') {
    const isAtHigherValue = (position === 'inEnd') !== isNegative;
    if (isHorizontal) return isAtHigherValue ? 'insideRight' : 'insideLeft';
    return isAtHigherValue ? 'insideTop' : 'insideBottom';
  }
  return position === 'ctr' || (series.stack && !position) ? 'inside' : 'outside';
}
