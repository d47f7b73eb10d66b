import type { SlideRendererOptions } from '@aiden0z/pptx-renderer';
import { type AxisLabelLayout, layOutAxisLabels } from './axis-labels.ts';

type Charts = NonNullable<SlideRendererOptions['chartInstances']>;
type Chart = Charts extends Set<infer T> ? T : never;

/** Of the chart's options, which are returned as lists, only what matters here. */
interface Options {
  grid?: { top: unknown; bottom: unknown }[];
  title?: { text?: string; top?: unknown; textStyle: { fontSize: number } }[];
  xAxis?: { type: string; data?: unknown[]; axisLabel: { show: boolean; fontSize: number; fontFamily?: string } }[];
}

const GAP_PX = 8;
const LINE_HEIGHT = 1.3;
/** The rest of a small chart's height is left to its plot. */
const MAX_SHARE = { titleAndLegend: 0.5, labels: 0.3 };

/** The renderer adds each chart that it has drawn. It draws the title and the legend over the plot, so they get room. */
export class ArrangedCharts extends Set<Chart> {
  override add(chart: Chart): this {
    translateFailure(chart);
    const { title } = chart.getOption() as Options;
    if (title?.[0]?.text === 'Unsupported chart type') chart.setOption({ title: { text: '暂不支持显示这种图表' } });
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

function makeRoom(chart: Chart): void {
  const { grid, title } = chart.getOption() as Options;
  // A plot that the author has placed has its edges in percent.
  const [plot] = grid ?? [];
  if (typeof plot?.top !== 'number' || typeof plot.bottom !== 'number') return;
  let top = title?.[0]?.text ? title[0].textStyle.fontSize * LINE_HEIGHT + GAP_PX : 0;
  let bottom = 0;
  const area = chart.getDom();
  const legend = area.parentElement!.querySelector<HTMLElement>('.pptx-chart-custom-legend');
  if (legend?.style.flexDirection === 'row') {
    if (legend.style.bottom) bottom = area.offsetHeight - legend.offsetTop + GAP_PX;
    else {
      legend.style.top = `${Math.max(top, legend.offsetTop)}px`;
      top = legend.offsetTop + legend.offsetHeight + GAP_PX;
    }
  }
  if (top + bottom > area.offsetHeight * MAX_SHARE.titleAndLegend) return;
  chart.setOption({ grid: { top: Math.max(top, plot.top), bottom: Math.max(bottom, plot.bottom) } });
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
