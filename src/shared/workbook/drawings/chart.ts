import { isDateFormat, safeNumberFormat } from '../number-format.ts';
import { type XmlAttributes, isXmlFalse, isXmlTrue, streamXml } from '../package/xml.ts';
import { type ThemePalette, chartAccentColors, isHexColor } from '../theme.ts';
import { type CellSource, MAX_CHART_POINTS, type SeriesReferences, hydrateChartSeries } from './series.ts';
import type { ChartDataLabels, ChartPlot, ChartSeries, SheetChartModel } from './types.ts';

type Chart = Omit<SheetChartModel, 'id' | 'anchor'>;

/** The series between one pair of axes that are drawn alike. */
interface ParsedPlot extends ChartPlot {
  axes: string;
}

interface ParsedSeries {
  plot?: ParsedPlot;
  series: ChartSeries;
  references: SeriesReferences;
  hasFill: boolean;
}

const CHART_TYPES = new Map<string, Chart['type']>([
  ['barChart', 'column'],
  ['bar3DChart', 'column'],
  ['areaChart', 'area'],
  ['area3DChart', 'area'],
  ['scatterChart', 'scatter'],
  ['bubbleChart', 'scatter'],
  ['radarChart', 'radar'],
  ['pieChart', 'pie'],
  ['pie3DChart', 'pie'],
  ['ofPieChart', 'pie'],
  ['doughnutChart', 'pie'],
]);
const LABEL_FLAG_ELEMENTS = new Map<string, keyof ChartDataLabels>([
  ['showSerName', 'showSeriesName'],
  ['showCatName', 'showCategoryName'],
  ['showVal', 'showValue'],
  ['showPercent', 'showPercent'],
]);
const LEGEND_POSITIONS = new Map<string | undefined, Chart['legendPosition']>([
  ['b', 'bottom'],
  ['t', 'top'],
  ['l', 'left'],
  ['r', 'right'],
]);
/** What Excel shows for a title that the author has left as it was. */
const DEFAULT_TITLE = '图表标题';
/** Parts of a series that have texts and colours of their own. */
const DECORATIONS = ['dLbls', 'trendline', 'errBars', 'effectLst', 'extLst'];

export function parseChart(xml: string, palette: ThemePalette, source?: CellSource): Chart {
  const chart: Chart = { type: 'line', legendPosition: 'right', colors: chartAccentColors(palette), series: [] };
  const parsed: ParsedSeries[] = [];
  let plot: ParsedPlot | undefined;
  const openSeries = (parents: readonly string[]) =>
    parents.includes('ser') && !DECORATIONS.some((name) => parents.includes(name)) ? parsed.at(-1) : undefined;
  let point = 0;
  let categoryFormat = '';
  let isDate1904 = false;
  let valueAxes = 0;
  let hasAutomaticTitle = false;

  const categoryText = (text: string) =>
    isDateFormat(categoryFormat) && Number(text) ? safeNumberFormat(categoryFormat, Number(text), isDate1904) : text;

  streamXml(xml, {
    open(name, attributes, parents) {
      // Axes and legend entries can be deleted too.
      if (name !== 'delete' || parents.at(-1) === 'dLbls') readSetting(chart, name, attributes);
      if (name.endsWith('Chart')) {
        plot = { type: attributes.barDir === 'bar' ? 'bar' : (CHART_TYPES.get(name) ?? 'line'), axes: '' };
      } else if (plot && parents.at(-1)?.endsWith('Chart')) readPlotSetting(plot, name, attributes.val);
      if (name === 'ser') parsed.push({ plot, series: { categories: [], values: [] }, references: {}, hasFill: false });
      else if (name === 'cat') categoryFormat = '';
      else if (name === 'date1904') isDate1904 = !isXmlFalse(attributes.val);
      else if (name === 'valAx') valueAxes++;
      else if (name === 'title' && parents.at(-1) === 'chart') hasAutomaticTitle = true;
      else if (name === 'tx' && parents.at(-1) === 'title' && parents.at(-2) === 'chart') hasAutomaticTitle = false;
      else if (name === 'autoTitleDeleted' && isXmlTrue(attributes.val)) hasAutomaticTitle = false;
      else if (name === 'pt') point = Number(attributes.idx) || 0;
      else if (name === 'srgbClr' && parents.includes('spPr')) readColor(openSeries(parents), attributes.val, parents);
    },
    close(name, content, parents) {
      const text = content.trim();
      const isTitle = name !== 'f' && parents.includes('title');
      if (name === 'formatCode' && parents.includes('val') && text.endsWith('%'))
        parsed.at(-1)!.series.isPercent = true;
      if (name === 'formatCode' && parents.includes('cat')) categoryFormat = text;
      if (!['t', 'v', 'f'].includes(name) || !(isTitle ? content : text)) return;
      if (isTitle) {
        // A scatter chart has two value axes, and the first is the horizontal one.
        const isScatterX = plot?.type === 'scatter' && valueAxes === 1 && parents.includes('valAx');
        const isCategory = isScatterX || parents.includes('catAx') || parents.includes('dateAx');
        const valueTitle = valueAxes > 1 && plot?.type !== 'scatter' ? 'secondAxisTitle' : 'valueAxisTitle';
        const key = isCategory ? 'categoryAxisTitle' : parents.includes('valAx') ? valueTitle : 'title';
        // A title in several formats has a blank at the end of a piece.
        chart[key] = ((chart[key] ?? '') + content).trimStart() || undefined;
        return;
      }
      const current = openSeries(parents);
      const field = seriesField(parents);
      if (!current || !field) return;
      if (name === 'f') current.references[field] = text;
      else if (field === 'name') current.series.name = text;
      else if (point < 0 || point >= MAX_CHART_POINTS) return;
      // The names of grouped categories come before those of their groups.
      else if (field === 'categories') current.series.categories[point] ??= categoryText(text);
      else if (Number.isFinite(Number(text))) current.series.values[point] = Number(text);
    },
  });

  if (plot) Object.assign(chart, kindOf(plot));
  const isCombined = new Set(parsed.map((each) => each.plot)).size > 1 && chart.type !== 'scatter';
  for (const { plot: own, series } of isCombined ? parsed : []) {
    if (own) series.plot = { ...combinedKindOf(own), hasSecondAxis: own.axes !== parsed[0]!.plot?.axes };
  }
  chart.series = parsed.map(({ series, references }) => {
    try {
      return source ? hydrateChartSeries(series, references, source, chart.type === 'scatter') : series;
    } catch (error) {
      console.warn('[spreadsheet-preview] 图表数据补算失败，跳过该系列', error);
      return series;
    }
  });
  if (hasAutomaticTitle) chart.title = (chart.series.length === 1 && chart.series[0]!.name) || DEFAULT_TITLE;
  return chart;
}

const kindOf = ({ type, stacking }: ParsedPlot): ChartPlot => ({ type, ...(stacking && { stacking }) });

/** Combined series share the horizontal axis of categories. */
function combinedKindOf(plot: ParsedPlot): ChartPlot {
  return kindOf({ ...plot, type: plot.type === 'bar' ? 'column' : plot.type === 'scatter' ? 'line' : plot.type });
}

function readPlotSetting(plot: ParsedPlot, name: string, val: string | undefined): void {
  if (name === 'barDir' && val === 'bar') plot.type = 'bar';
  else if (name === 'grouping' && val === 'stacked') plot.stacking = 'values';
  else if (name === 'grouping' && val === 'percentStacked') plot.stacking = 'percent';
  else if (name === 'axId') plot.axes += ` ${val}`;
}

function readSetting(chart: Chart, name: string, { val }: XmlAttributes): void {
  const flag = LABEL_FLAG_ELEMENTS.get(name);
  if (name === 'legendPos') chart.legendPosition = LEGEND_POSITIONS.get(val) ?? 'none';
  else if (name === 'delete' && isXmlTrue(val)) delete chart.dataLabels;
  else if (flag && !isXmlFalse(val)) chart.dataLabels = { ...chart.dataLabels, [flag]: true };
}

/** An outline doesn't replace the fill: bars with a white outline would be invisible. */
function readColor(current: ParsedSeries | undefined, color: string | undefined, parents: readonly string[]): void {
  const isOutline = parents.includes('ln');
  if (!current || !isHexColor(color) || (isOutline && current.hasFill)) return;
  current.series.color = `#${color.toUpperCase()}`;
  current.hasFill ||= !isOutline;
}

function seriesField(parents: readonly string[]): keyof SeriesReferences | undefined {
  if (parents.includes('tx')) return 'name';
  if (parents.includes('cat') || parents.includes('xVal')) return 'categories';
  return parents.includes('val') || parents.includes('yVal') ? 'values' : undefined;
}
