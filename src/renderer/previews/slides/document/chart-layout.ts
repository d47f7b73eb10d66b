import type { PresentationData, SlideRendererOptions } from '@aiden0z/pptx-renderer';
import { type AxisLabelLayout, layOutAxisLabels } from './axis-labels.ts';
import { ChartParts, readLabelTexts, seriesName } from './chart-labels.ts';

type Charts = NonNullable<SlideRendererOptions['chartInstances']>;
type Chart = Charts extends Set<infer T> ? T : never;

interface Series {
  type: string;
  name?: string;
  data?: unknown[];
  center: [string, string];
  radius: string | [string, string];
}

/** Of the chart's options, which are returned as lists, only what matters here. */
interface Options {
  grid?: { top: unknown; bottom: unknown }[];
  title?: { text?: string; top?: unknown; textStyle: { fontSize: number } }[];
  series?: Series[];
  xAxis?: { type: string; data?: unknown[]; axisLabel: { show: boolean; fontSize: number; fontFamily?: string } }[];
}

const GAP_PX = 8;
const LINE_HEIGHT = 1.3;
/** The rest of a small chart's height is left to its plot. */
const MAX_SHARE = { titleAndLegend: 0.5, labels: 0.3 };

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
    if (source) showLabelTexts(chart, source);
    makeRoom(chart);
    separateLabels(chart);
    return super.add(chart);
  }
}

/** The renderer puts its own message into a chart that it can't draw. */
function translateFailure(chart: Chart): void {
  const { title } = chart.getOption() as Options;
  if (title?.[0]?.text?.startsWith('Unsupported chart')) chart.setOption({ title: { text: '无法显示该图表' } });
}

/** The renderer shows the values in place of labels that the author has written. */
function showLabelTexts(chart: Chart, source: Element): void {
  const sources = Array.from(source.querySelectorAll('ser'));
  const { series = [] } = chart.getOption() as Options;
  const changes = series.map(({ name = '', data = [] }) => {
    const index = sources.findIndex((each) => seriesName(each) === name);
    const [own] = index < 0 ? [] : sources.splice(index, 1);
    const texts = own && readLabelTexts(own);
    if (!texts?.size) return {};
    // A smooth line through a scatter chart has points between those of the file.
    const count = Number(own?.querySelector('xVal ptCount')?.getAttribute('val'));
    const step = count > 1 ? (data.length - 1) / (count - 1) : 1;
    return { data: data.map((point, at) => withLabel(point, texts.get(at / step))) };
  });
  if (changes.some((change) => 'data' in change)) chart.setOption({ series: changes });
}

function withLabel(point: unknown, text: string | undefined): unknown {
  if (!text) return point;
  const isItem = point instanceof Object && !Array.isArray(point);
  const item: { label?: object; value?: unknown } = isItem ? point : { value: point };
  return { ...item, label: { ...item.label, show: true, formatter: () => text } };
}

function makeRoom(chart: Chart): void {
  const { grid, title, series } = chart.getOption() as Options;
  const area = chart.getDom();
  const heading = title?.[0]?.text ? title[0] : undefined;
  const unit = String(heading?.top).endsWith('%') ? area.offsetHeight / 100 : 1;
  const offset = Number.parseFloat(String(heading?.top)) * unit || 0;
  let top = heading ? offset + heading.textStyle.fontSize * LINE_HEIGHT + GAP_PX : 0;
  let bottom = 0;
  const legend = area.parentElement!.querySelector<HTMLElement>('.pptx-chart-custom-legend');
  if (legend?.style.flexDirection === 'row') {
    if (legend.style.bottom) bottom = area.offsetHeight - legend.offsetTop + GAP_PX;
    else {
      legend.style.top = `${Math.max(top, legend.offsetTop)}px`;
      top = legend.offsetTop + legend.offsetHeight + GAP_PX;
    }
  }
  if (top + bottom > area.offsetHeight * MAX_SHARE.titleAndLegend) return;
  const [plot] = grid ?? [];
  const [pie] = series ?? [];
  if (pie?.type === 'pie') fitPie(chart, pie, top, bottom);
  // A plot that the author has placed has its edges in percent.
  else if (typeof plot?.top === 'number' && typeof plot.bottom === 'number') {
    chart.setOption({ grid: { top: Math.max(top, plot.top), bottom: Math.max(bottom, plot.bottom) } });
  }
}

function fitPie(chart: Chart, pie: NonNullable<Options['series']>[number], top: number, bottom: number): void {
  const height = chart.getHeight();
  const fullRadius = Math.min(chart.getWidth(), height) / 2;
  const radii = [pie.radius].flat().map((percent) => (fullRadius * Number.parseFloat(percent)) / 100);
  const radius = radii.at(-1)!;
  const middle = (height * Number.parseFloat(pie.center[1])) / 100;
  if (middle - radius >= top && middle + radius <= height - bottom) return;
  const room = (height - top - bottom) / 2;
  const scale = Math.min(1, room / radius);
  const [inner, outer] = radii.length > 1 ? radii : [0, radius];
  chart.setOption({ series: [{ center: [pie.center[0], top + room], radius: [inner! * scale, outer! * scale] }] });
}

function separateLabels(chart: Chart): void {
  const [axis] = (chart.getOption() as Options).xAxis ?? [];
  const texts = axis?.data?.map(String) ?? [];
  if (axis?.type !== 'category' || !axis.axisLabel.show || texts.length < 2) return;
  const [first, second] = [0, 1].map((index) => Number(chart.convertToPixel({ xAxisIndex: 0 }, index)));
  const { fontSize, fontFamily = 'sans-serif' } = axis.axisLabel;
  const context = document.createElement('canvas').getContext('2d')!;
  context.font = `${fontSize}px ${fontFamily}`;
  const axisLabel: AxisLabelLayout = layOutAxisLabels(texts, {
    room: Math.abs(second! - first!),
    lineHeight: fontSize * LINE_HEIGHT,
    maxHeight: chart.getHeight() * MAX_SHARE.labels,
    widthOf: (text) => context.measureText(text).width,
  });
  chart.setOption({ xAxis: { axisLabel } });
}
