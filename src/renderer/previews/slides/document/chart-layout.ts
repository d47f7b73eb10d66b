import type { PresentationData } from '@aiden0z/pptx-renderer';
import { wrapText } from '../../wrap-text.ts';
import { type AxisLabelLayout, layOutAxisLabels } from './axis-labels.ts';
import { ChartParts, seriesName } from './chart-labels.ts';
import { type Chart, completeSeries } from './chart-series.ts';
import './chart-layout.css';

interface Series {
  type: string;
  center: [string, string];
  radius: string | [string, string];
  label?: { fontSize?: number; fontFamily?: string };
  data?: { name?: string; value?: unknown; itemStyle?: { color?: unknown }; label?: PieLabel }[];
}

interface PieLabel {
  show?: boolean;
  position?: string;
  formatter?(): string;
  /** Whether it stands inside its part if there is room. */
  mayBeInside?: boolean;
}

interface Title {
  text?: string;
  top?: unknown;
  left?: unknown;
  textStyle: {
    fontSize: number;
    fontFamily?: string;
    fontWeight?: string;
    rich?: Record<string, { fontSize?: number }>;
  };
}

interface Radar {
  center: [string, string] | [number, number];
  radius: string | number;
}

/** Of the chart's options, which are returned as lists, only what matters here. */
interface Options {
  grid?: { top: unknown; bottom: unknown; left: unknown; right: unknown }[];
  title?: Title[];
  series?: Series[];
  radar?: Radar[];
  xAxis?: {
    type: string;
    name?: string;
    nameTextStyle?: { fontSize?: number };
    data?: unknown[];
    axisLabel: { show: boolean; fontSize: number; fontFamily?: string };
  }[];
  yAxis?: { name?: string; nameRotate?: number; nameTextStyle?: { fontSize?: number; fontFamily?: string } }[];
}

const GAP_PX = 8;
/** The names around a radar stand outside its radius. */
const RADAR_LABEL_PX = 32;
const LINE_HEIGHT = 1.3;
const DEFAULT_FONT_PX = 12;
/** Where a label inside a pie stands, as a part of the radius. */
const INSIDE_LABEL = 0.5;
/** The rest of a small chart's height is left to its plot. */
const MAX_SHARE = { titleAndLegend: 0.5, labels: 0.3, sideTitle: 0.2 };

/** The area of a chart in a drawn slide. */
const CHART_AREA = 'div[style*="flex: 1 1 0%"]';

/** The renderer adds each chart that it has drawn. It draws the title and the legend over the plot, so they get room. */
export class ArrangedCharts extends Set<Chart> {
  readonly #drawn: ChartParts['drawn'] = [];
  #areas: Element[] = [];

  constructor(parts: PresentationData['charts']) {
    super();
    if (parts instanceof ChartParts) parts.drawn = this.#drawn;
  }

  /** Called with the drawn slide, before its charts are added. */
  findAreas(slide: Element): void {
    this.#areas = [...slide.querySelectorAll(CHART_AREA)];
  }

  override add(chart: Chart): this {
    const source = this.#drawn[this.#areas.indexOf(chart.getDom())]?.element;
    translateFailure(chart);
    if (source) {
      completeSeries(chart, source);
      shortenLegend(chart, source);
    }
    makeRoomBeside(chart);
    makeRoom(chart);
    separateLabels(chart);
    makeRoomBehindBars(chart);
    return super.add(chart);
  }
}

/** The renderer puts its own message into a chart that it can't draw. */
function translateFailure(chart: Chart): void {
  const { title } = chart.getOption() as Options;
  if (title?.[0]?.text?.startsWith('Unsupported chart')) chart.setOption({ title: { text: '无法显示该图表' } });
}

const legendOf = (chart: Chart) =>
  chart.getDom().parentElement!.querySelector<HTMLElement>('.pptx-chart-custom-legend');

/** The renderer also shows the entries that the author has removed. */
function shortenLegend(chart: Chart, source: Element): void {
  const isPie = !!source.querySelector('pieChart, doughnutChart');
  const names = isPie
    ? Array.from(source.querySelector('cat')?.querySelectorAll('pt') ?? [], ({ textContent }) => textContent.trim())
    : Array.from(source.querySelectorAll('ser'), seriesName);
  for (const entry of source.querySelectorAll('legendEntry:has(> delete:not([val="0"]))')) {
    const name = names[Number(entry.querySelector('idx')?.getAttribute('val'))];
    Array.from(legendOf(chart)?.children ?? [])
      .find(({ textContent }) => textContent === name)
      ?.remove();
  }
}

/** Returns the width that a legend takes at the left and at the right. */
function legendBeside(chart: Chart): [number, number] {
  const legend = legendOf(chart);
  if (legend?.style.flexDirection !== 'column') return [0, 0];
  const { offsetLeft, offsetWidth } = legend;
  const width = chart.getWidth();
  return offsetLeft + offsetWidth / 2 < width / 2
    ? [offsetLeft + offsetWidth + GAP_PX, 0]
    : [0, width - offsetLeft + GAP_PX];
}

/** The titles of the vertical axes stand beside the plot, and the legend may stand beside them. */
function makeRoomBeside(chart: Chart): void {
  const { grid, yAxis = [] } = chart.getOption() as Options;
  const [plot] = grid ?? [];
  // A plot that the author has placed has its edges in percent.
  if (typeof plot?.top !== 'number') return;
  const width = chart.getWidth();
  const legendRoom = legendBeside(chart);
  const maxWidth = width * MAX_SHARE.sideTitle;
  const [left, right] = [plot.left, plot.right].map((edge, at) => {
    const { name, nameRotate, nameTextStyle } = yAxis[at] ?? {};
    const { fontSize = DEFAULT_FONT_PX, fontFamily } = nameTextStyle ?? {};
    // Without an angle the title runs along the axis.
    const ownWidth = nameRotate === 0 ? Math.min(maxWidth, textMeasure(fontSize, fontFamily)(name ?? '')) : fontSize;
    return Math.max(Number(edge) || 0, legendRoom[at]! + (name ? ownWidth + GAP_PX : 0));
  });
  const titles = yAxis.map(({ nameRotate }) => (nameRotate === 0 ? { nameTruncate: { maxWidth } } : {}));
  chart.setOption({ grid: { left, right }, yAxis: titles });
}

function makeRoom(chart: Chart): void {
  const { grid, title, series, radar, xAxis } = chart.getOption() as Options;
  const area = chart.getDom();
  const heading = title?.[0]?.text ? title[0] : undefined;
  const unit = String(heading?.top).endsWith('%') ? area.offsetHeight / 100 : 1;
  const offset = Number.parseFloat(String(heading?.top)) * unit || 0;
  let top = heading ? offset + wrapTitle(chart, heading) + GAP_PX : 0;
  // The title of the axis stands below the plot.
  const axisTitle = xAxis?.[0]?.name ? (xAxis[0].nameTextStyle?.fontSize ?? DEFAULT_FONT_PX) * LINE_HEIGHT : 0;
  let bottom = axisTitle && axisTitle + GAP_PX;
  const legend = legendOf(chart);
  if (legend?.style.flexDirection === 'row') {
    if (legend.style.bottom) {
      bottom = area.offsetHeight - legend.offsetTop + GAP_PX + axisTitle;
    } else {
      legend.style.top = `${Math.max(top, legend.offsetTop)}px`;
      top = legend.offsetTop + legend.offsetHeight + GAP_PX;
    }
  }
  const [pie] = series ?? [];
  if (legend && pie?.type === 'pie') colorPieLegend(legend, pie);
  if (top + bottom > area.offsetHeight * MAX_SHARE.titleAndLegend) return;
  const [plot] = grid ?? [];
  if (radar?.[0]) fitRadar(chart, radar[0], top, bottom);
  if (pie?.type === 'pie') fitPie(chart, pie, top, bottom);
  // A plot that the author has placed has its edges in percent.
  else if (typeof plot?.top === 'number' && typeof plot.bottom === 'number') {
    chart.setOption({ grid: { top: Math.max(top, plot.top), bottom: Math.max(bottom, plot.bottom) } });
  }
}

/** Lets a title that is too long continue on the next line. Returns its height. */
function wrapTitle(chart: Chart, { text, left, textStyle }: Title): number {
  const { rich = {}, fontFamily, fontWeight } = textStyle;
  const indent = String(left).endsWith('%') ? Number.parseFloat(String(left)) / 100 : 0;
  const width = chart.getWidth() * (1 - indent) - 2 * GAP_PX;
  chart.setOption({ title: { textStyle: { width, overflow: 'break' } } });
  // Text with a format of its own stands as "{r0|text}".
  const lines = text!.replace(/\{\w+\|([^}]*)\}/g, '$1').split('\n');
  const fontSize = Math.max(0, ...Object.values(rich).map((style) => style.fontSize ?? 0)) || textStyle.fontSize;
  const widthOf = textMeasure(fontSize, fontFamily, fontWeight);
  return lines.flatMap((line) => wrapText(line, width, widthOf)).length * fontSize * LINE_HEIGHT;
}

/** The renderer shows the theme's colours there, also if the parts of the pie have others. */
function colorPieLegend(legend: HTMLElement, { data = [] }: Series): void {
  for (const entry of legend.children) {
    const color = data.find(({ name }) => name === entry.textContent)?.itemStyle?.color;
    if (typeof color !== 'string') continue;
    for (const mark of entry.querySelectorAll('svg [fill]')) mark.setAttribute('fill', color);
  }
}

/** Keeps the pie and the labels around it clear of the title and the legend. */
function fitPie(chart: Chart, pie: Series, top: number, bottom: number): void {
  const [width, height] = [chart.getWidth(), chart.getHeight()];
  const [left, right] = legendBeside(chart);
  const radii = [pie.radius].flat().map((percent) => (Math.min(width, height) / 200) * Number.parseFloat(percent));
  const { fontSize = DEFAULT_FONT_PX, fontFamily } = pie.label ?? {};
  const widthOf = textMeasure(fontSize, fontFamily);
  const texts = (pie.data ?? []).map(({ label }) =>
    label?.show && label.formatter ? label.formatter().split('\n') : [],
  );
  const labels = texts.map((lines) => Math.max(0, ...lines.map(widthOf)));
  const shares = partsOf(pie);

  /** Half the height of a label, which is centred on the end of its line. */
  const lineLength = (fontSize * LINE_HEIGHT * Math.max(1, ...texts.map((lines) => lines.length))) / 2;

  /** What the pie looks like if the given labels stand around it. */
  function arrange(outside: number[]) {
    const labelWidth = outside.length > 0 ? Math.max(...outside) + lineLength + GAP_PX / 2 : 0;
    const labelHeight = outside.length > 0 ? 2 * lineLength + GAP_PX / 2 : 0;
    const edges = [left + labelWidth, width - right - labelWidth, top + labelHeight, height - bottom - labelHeight];
    const [start, end, upper, lower] = edges as [number, number, number, number];
    const radius = Math.max(fontSize, Math.min(radii.at(-1)!, (end - start) / 2, (lower - upper) / 2));
    const [x, y] = [
      (width * Number.parseFloat(pie.center[0])) / 100,
      (height * Number.parseFloat(pie.center[1])) / 100,
    ];
    const clamp = (value: number, from: number, to: number) => Math.max(from + radius, Math.min(to - radius, value));
    return { radius, center: [clamp(x, start, end), clamp(y, upper, lower)] };
  }

  let { radius, center } = arrange([]);
  const fitsInside = (index: number) => {
    const room = 2 * radius * INSIDE_LABEL * Math.sin(Math.min(Math.PI / 2, shares[index]! * Math.PI));
    return labels[index]! <= room;
  };
  const positions = (pie.data ?? []).map(({ label }, index) =>
    label?.mayBeInside && fitsInside(index) ? 'inside' : label?.position,
  );
  ({ radius, center } = arrange(labels.filter((label, index) => label > 0 && positions[index] === 'outside')));
  const inner = radii.length > 1 ? (radii[0]! * radius) / radii[1]! : 0;
  const data = pie.data?.map((part, index) => ({ ...part, label: { ...part.label, position: positions[index] } }));
  const label = { distanceToLabelLine: 2 };
  const labelLine = { length: lineLength, length2: 0 };
  chart.setOption({ series: [{ center, radius: [inner, radius], data, label, labelLine }] });
}

/** Returns the parts of the whole. */
function partsOf({ data = [] }: Series): number[] {
  const values = data.map(({ value }) => Math.abs(Number(value)) || 0);
  const total = values.reduce((sum, value) => sum + value, 0);
  return values.map((value) => value / (total || 1));
}

function fitRadar(chart: Chart, { center, radius }: Radar, top: number, bottom: number): void {
  const height = chart.getHeight();
  // A radar that the author has placed is measured in pixels. It stays in its place.
  if (typeof radius === 'number') {
    const middle = Number(center[1]);
    const fitting = Math.min(middle - top, height - bottom - middle) - RADAR_LABEL_PX;
    if (fitting > 0 && fitting < radius) chart.setOption({ radar: { radius: fitting } });
    return;
  }
  const room = (height - top - bottom) / 2;
  const fullRadius = (Math.min(chart.getWidth(), chart.getHeight()) / 2) * (Number.parseFloat(radius) / 100);
  const fitting = Math.min(fullRadius, room - RADAR_LABEL_PX);
  chart.setOption({ radar: { center: [center[0], top + room], radius: fitting } });
}

function textMeasure(fontSize: number, fontFamily = 'sans-serif', fontWeight = 'normal'): (text: string) => number {
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = `${fontWeight} ${fontSize}px ${fontFamily}`;
  return (text) => context.measureText(text).width;
}

function separateLabels(chart: Chart): void {
  const [axis] = (chart.getOption() as Options).xAxis ?? [];
  const texts = axis?.data?.map(String) ?? [];
  if (axis?.type !== 'category' || !axis.axisLabel.show || texts.length < 2) return;
  const [first, second] = [0, 1].map((index) => Number(chart.convertToPixel({ xAxisIndex: 0 }, index)));
  const { fontSize, fontFamily } = axis.axisLabel;
  const widthOf = textMeasure(fontSize, fontFamily);
  const lineHeight = fontSize * LINE_HEIGHT;
  const axisLabel: AxisLabelLayout = layOutAxisLabels(texts, {
    room: Math.abs(second! - first!),
    lineHeight,
    maxHeight: chart.getHeight() * MAX_SHARE.labels,
    widthOf,
  });
  const widest = Math.max(1, ...texts.map(widthOf));
  const height = axisLabel.rotate
    ? widest * Math.SQRT1_2
    : Math.ceil(widest / (axisLabel.width ?? widest)) * lineHeight;
  // The title of the axis stands below its labels.
  chart.setOption({ xAxis: { axisLabel, nameGap: height + GAP_PX } });
}

/** A number behind a long bar would lose its last digits at the edge of the chart. */
function makeRoomBehindBars(chart: Chart): void {
  const { grid, series = [], xAxis } = chart.getOption() as Options;
  const [plot] = grid ?? [];
  if (xAxis?.[0]?.type !== 'value' || typeof plot?.right !== 'number') return;
  const width = chart.getWidth();
  const pixelOf = (value: number) => Number(chart.convertToPixel({ xAxisIndex: 0 }, value));
  const [start, plotEnd] = [pixelOf(0), width - plot.right];
  const missing = series.flatMap(({ type, label, data = [] }) => {
    const widthOf = textMeasure(label?.fontSize ?? DEFAULT_FONT_PX, label?.fontFamily);
    return data.map(({ value, label: own }) => {
      const end = pixelOf(Number(value));
      if (type !== 'bar' || own?.position !== 'outside' || !own.formatter || !(end > start)) return 0;
      const overhang = end + GAP_PX + widthOf(own.formatter()) - width;
      // The bar becomes shorter with the plot, but by less.
      return (overhang * (plotEnd - start)) / (end - start);
    });
  });
  const room = Math.min(Math.max(0, ...missing), width * MAX_SHARE.labels);
  if (room > 0) chart.setOption({ grid: { right: plot.right + room } });
}
