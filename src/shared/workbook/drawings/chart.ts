/*
 * Turns the XML of one chart into the model that the preview draws. While the XML streams by,
 * local variables of `parseChart` hold the plot, series and point being read, and the two handlers
 * fill them. The steps after the stream depend on their order: group names are joined, old points
 * refreshed from the cells, the kind of the chart and its series settled, dates formatted, then
 * missing data is read from the cells and hidden points are dropped. The automatic title comes
 * last because it may need a name from the cells.
 */
import { type XmlAttributes, isXmlFalse, isXmlTrue, streamXml } from '../../files/xml-stream.ts';
import type { Workbook } from '../model.ts';
import { isDateFormat, safeNumberFormat } from '../number-format.ts';
import { DrawingColorReader, type ThemePalette, chartAccentColors } from '../theme.ts';
import { groupedNames } from './grouped-names.ts';
import { SeriesLabelReader, labelFlag } from './series-labels.ts';
import {
  MAX_CHART_POINTS,
  type SeriesReferences,
  hydrateChartSeries,
  readName,
  refreshSeries,
  withoutHiddenPoints,
} from './series.ts';
import type { ChartDataLabels, ChartPlot, ChartSeries, SheetChartModel } from './types.ts';

/**
 * Both are known only from the drawing, so the caller adds them.
 */
type Chart = Omit<SheetChartModel, 'id' | 'anchor'>;

/** The series between one pair of axes that are drawn alike. */
interface ParsedPlot extends ChartPlot {
  /**
   * The ids of its axes, by which `describeSeries` finds out whether it is measured on the second
   * one.
   */
  axes: string[];
  /** The points of a scatter chart may be joined. */
  hasLines?: boolean;
  /**
   * Labels set for the whole plot, which count for a series without its own.
   */
  labels?: ChartDataLabels;
}

/**
 * A series with the notes that are needed until the model is complete. The model takes over
 * `series` alone.
 */
interface ParsedSeries {
  plot?: ParsedPlot;
  series: ChartSeries;
  references: SeriesReferences;
  labels: SeriesLabelReader;
  /**
   * Once it is set, an outline no longer changes the colour.
   */
  hasFill: boolean;
  /** The colour is that of the points, since the line has none. */
  hasPointColor?: boolean;
  /**
   * It comes from `cat` and not from the `xVal` of a scatter chart, whose dates therefore stay
   * numbers.
   */
  categoryFormat?: string;
  /** The names of grouped categories and of their groups, outermost first. */
  levels: (string | undefined)[][];
  /** The number of the point whose own look is being read. */
  point: number;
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
const LEGEND_POSITIONS = new Map<string | undefined, Chart['legendPosition']>([
  ['b', 'bottom'],
  ['t', 'top'],
  ['l', 'left'],
  ['r', 'right'],
]);
/** What Excel shows for a title that the author has left as it was. */
const DEFAULT_TITLE = '图表标题';
/** Parts of a series that have texts and colours of their own. */
const DECORATIONS = ['dLbls', 'dPt', 'trendline', 'errBars', 'effectLst', 'extLst'];

/**
 * Without a workbook the cached points are all there is: links aren't followed and hidden rows
 * aren't left out.
 */
export function parseChart(xml: string, palette: ThemePalette, workbook?: Workbook): Chart {
  const chart: Chart = { type: 'line', legendPosition: 'right', colors: chartAccentColors(palette), series: [] };
  const parsed: ParsedSeries[] = [];
  /** The cells that titles are linked to. */
  const titleCells = new Map<'title' | `${'categoryAxis' | 'valueAxis' | 'secondAxis'}Title`, string>();
  // It isn't cleared at the end of a plot, so the axes that follow can look at it, and the last
  // one gives the chart its kind.
  let plot: ParsedPlot | undefined;
  // Gives the series only for elements of its own. Otherwise the text of a label or the colour of
  // a trendline would replace that of the series.
  const openSeries = (parents: readonly string[]) =>
    parents.includes('ser') && !DECORATIONS.some((name) => parents.includes(name)) ? parsed.at(-1) : undefined;
  const colors = new DrawingColorReader(palette);
  let legendEntry = 0;
  let secondAxis: string | undefined;
  // The index stands at `pt`, but the text comes with the `v` inside it, so it is kept until then.
  let point = 0;
  let isDate1904 = false;
  // Counts the value axes opened so far, so it is 1 within the first and 2 within the second.
  let valueAxes = 0;
  let hasAutomaticTitle = false;
  let showsHiddenCells = false;

  // Tells the axis from the enclosing elements and the count of value axes. It is undefined
  // outside the axes, which means the chart itself for a title. The plots have to come before the
  // axes in the XML, or a scatter chart wouldn't be recognised.
  const axisOf = (parents: readonly string[]) => {
    if (parents.includes('catAx') || parents.includes('dateAx')) return 'categoryAxis';
    if (!parents.includes('valAx')) return undefined;
    // A scatter chart has two value axes, and the first is the horizontal one.
    if (plot?.type === 'scatter') return valueAxes === 1 ? 'categoryAxis' : 'valueAxis';
    return valueAxes > 1 ? 'secondAxis' : 'valueAxis';
  };

  streamXml(xml, {
    open(name, attributes, parents) {
      // Axes and legend entries can be deleted too.
      if (name !== 'delete' || parents.at(-1) === 'dLbls') readSetting(chart, name, attributes);
      if (name === 'doughnutChart') chart.isDoughnut = true;
      if (name.endsWith('Chart')) {
        // A kind that isn't in the table, such as `lineChart`, becomes a line. A `barChart` starts
        // as columns until its `barDir` says otherwise.
        plot = { type: attributes.barDir === 'bar' ? 'bar' : (CHART_TYPES.get(name) ?? 'line'), axes: [] };
        if (name === 'bubbleChart') plot.hasLines = false;
      } else if (plot && parents.at(-1)?.endsWith('Chart')) readPlotSetting(plot, name, attributes.val);
      // Labels inside a series go to the reader of that series, and those directly in a plot are
      // kept with the plot.
      const isLabel = parents.includes('ser') && (name === 'dLbls' || parents.includes('dLbls'));
      if (isLabel) parsed.at(-1)!.labels.open(name, attributes, parents);
      else if (plot && parents.at(-1) === 'dLbls') plot.labels = { ...plot.labels, ...labelFlag(name, attributes) };
      if (name === 'ser') {
        const series: ChartSeries = { categories: [], values: [] };
        // The series starts without a line if `scatterStyle`, read before it, asks for points
        // alone.
        if (plot?.hasLines === false) series.hidden = { line: true };
        parsed.push({
          plot,
          series,
          references: {},
          labels: new SeriesLabelReader(),
          hasFill: false,
          levels: [],
          point: 0,
        });
      } else if (name === 'date1904') isDate1904 = !isXmlFalse(attributes.val);
      else if (name === 'valAx') valueAxes++;
      else if (name === 'numFmt') {
        const { formatCode, sourceLinked } = attributes;
        const axis = axisOf(parents);
        // A format linked to the cells is not the axis's own and is left out, unless it is a date
        // format.
        const isOwn = !isXmlTrue(sourceLinked) || isDateFormat(formatCode);
        if (axis && isOwn && formatCode !== 'General') chart[`${axis}Format`] = formatCode;
      } else if ((name === 'min' || name === 'max') && parents.at(-1) === 'scaling') {
        // `min` and `max` come as separate elements, so each is added to what the other has set.
        const axis = axisOf(parents);
        if (axis) chart[`${axis}Limits`] = { ...chart[`${axis}Limits`], [name]: Number(attributes.val) };
      } else if (name === 'orientation' && attributes.val === 'maxMin' && !parents.includes('valAx'))
        chart.isReversed = true;
      else if (name === 'title' && parents.at(-1) === 'chart') hasAutomaticTitle = true;
      else if (name === 'tx' && parents.at(-1) === 'title' && parents.at(-2) === 'chart') hasAutomaticTitle = false;
      else if (name === 'autoTitleDeleted' && isXmlTrue(attributes.val)) hasAutomaticTitle = false;
      else if (name === 'idx' && parents.at(-1) === 'legendEntry') legendEntry = Number(attributes.val);
      else if (name === 'delete' && parents.at(-1) === 'legendEntry' && !isXmlFalse(attributes.val))
        chart.unlisted = [...(chart.unlisted ?? []), legendEntry];
      else if (valueAxes === 2 && parents.at(-1) === 'valAx' && name === 'axId') secondAxis = attributes.val;
      // Its series are measured on the first one then.
      else if (valueAxes === 2 && parents.at(-1) === 'valAx' && name === 'delete' && !isXmlFalse(attributes.val))
        secondAxis = undefined;
      else if (name === 'plotVisOnly') showsHiddenCells = isXmlFalse(attributes.val);
      else if (name === 'lvl') parsed.at(-1)?.levels.unshift([]);
      else if (name === 'pt') point = Number(attributes.idx) || 0;
      else if (parents.includes('dPt')) readPointLook(parsed.at(-1)!, name, attributes.val, parents, colors);
      else readLook(openSeries(parents), name, attributes.val, parents, colors);
    },
    close(name, content, parents) {
      const text = content.trim();
      const isTitle = parents.includes('title');
      if (parents.includes('ser') && parents.includes('dLbls')) parsed.at(-1)!.labels.close(name, content, parents);
      // "General" is not stored, so that the format of the cells can still take its place.
      if (name === 'formatCode' && (parents.includes('val') || parents.includes('yVal')) && text !== 'General') {
        parsed.at(-1)!.series.format = text;
      }
      if (name === 'formatCode' && parents.includes('cat')) parsed.at(-1)!.categoryFormat = text;
      // A piece of a title may be just a blank and still counts, while elsewhere a blank text is
      // dropped.
      if (!['t', 'v', 'f'].includes(name) || !(isTitle ? content : text)) return;
      if (isTitle) {
        const axis = axisOf(parents);
        const key = axis ? (`${axis}Title` as const) : 'title';
        if (name === 'f') titleCells.set(key, text);
        // A title in several formats has a blank at the end of a piece.
        else chart[key] = ((chart[key] ?? '') + content).trimStart() || undefined;
        return;
      }
      // Each `lvl` puts a new list at the front of `levels`, so the first is the one being read.
      // The file has the innermost level first, which leaves the outermost in front.
      const current = openSeries(parents);
      // A point keeps its index, and one that is no number leaves a hole: 3, x, 5 becomes 3,
      // undefined, 5. An index from `MAX_CHART_POINTS` on is dropped.
      const field = seriesField(parents);
      if (!current || !field) return;
      if (name === 'f') current.references[field] = text;
      else if (field === 'name') current.series.name = text;
      else if (point < 0 || point >= MAX_CHART_POINTS) return;
      else if (field === 'categories') (current.levels[0] ?? current.series.categories)[point] = text;
      else if (Number.isFinite(Number(text))) current.series.values[point] = Number(text);
    },
  });

  for (const { series, levels } of parsed) if (levels.length > 0) series.categories = groupedNames(levels);
  // The cached points may be old here. An error isn't caught, so the caller names the chart as
  // omitted instead of showing old numbers.
  if (workbook?.needsCalculation) {
    for (const { plot: kind, series, references, categoryFormat } of parsed)
      refreshSeries(series, references, workbook, kind?.type === 'scatter' || !!categoryFormat);
  }
  for (const [key, cells] of titleCells) {
    // The cached text stays if it is up to date or if the cell can't be read, as with a link to
    // another file.
    if (workbook && (workbook.needsCalculation || !chart[key])) chart[key] = readName(cells, workbook) ?? chart[key];
  }
  // This must come before `describeSeries`, which looks at the kind of the chart.
  if (plot) Object.assign(chart, kindOf(plot));
  describeSeries(chart, parsed, secondAxis);
  showDates(chart, parsed, isDate1904);
  chart.series = parsed.map(({ series, references }) => {
    // A series that fails here keeps its cached points, and the others are not affected.
    try {
      if (!workbook) return series;
      const complete = hydrateChartSeries(series, references, workbook, chart.type === 'scatter');
      return showsHiddenCells ? complete : withoutHiddenPoints(complete, references, workbook);
    } catch (error) {
      console.warn('[spreadsheet-preview] 图表数据补算失败，跳过该系列', error);
      return series;
    }
  });
  // It has to wait for the series above, whose name may have come from a cell just now.
  if (hasAutomaticTitle) chart.title = (chart.series.length === 1 && chart.series[0]!.name) || DEFAULT_TITLE;
  return chart;
}

/** Notes at each series how it is drawn and labelled, unless they are all alike. */
function describeSeries(chart: Chart, parsed: ParsedSeries[], secondAxis: string | undefined): void {
  // Plots are compared as objects, so two bar plots count as two.
  const hasSeveralPlots = new Set(parsed.map(({ plot }) => plot)).size > 1;
  const isCombined = hasSeveralPlots && chart.type !== 'scatter';
  const hasOwnLabels = hasSeveralPlots || parsed.some(({ labels }) => labels.labels);
  for (const { plot, series, labels } of parsed) {
    // `secondAxis` is undefined if that axis was deleted, and the series then belongs to the first
    // one.
    if (isCombined && plot)
      series.plot = { ...combinedKindOf(plot), hasSecondAxis: !!secondAxis && plot.axes.includes(secondAxis) };
    // As soon as one series has labels of its own, all of them get a record, with the flags of
    // their plot or none.
    if (hasOwnLabels) series.labels = labels.labels ?? { flags: plot?.labels ?? {}, points: {} };
  }
}

/** The file has dates among the categories as numbers. */
function showDates(chart: Chart, parsed: ParsedSeries[], isDate1904: boolean): void {
  for (const { series, categoryFormat } of parsed) {
    // The format of the axis wins over that of the cache: 46027 with `yyyy/m/d` in the cache and
    // `yyyy-mm` on the axis reads 2026-01.
    const format = categoryFormat && (chart.categoryAxisFormat ?? categoryFormat);
    if (!format || !isDateFormat(format)) continue;
    // A text that is no number, or is 0, stays as it is.
    series.categories = series.categories.map((text) =>
      Number(text) ? safeNumberFormat(format, Number(text), isDate1904) : text,
    );
  }
}

/**
 * Leaves out the axes, labels and lines, which are of use only during parsing.
 */
const kindOf = ({ type, stacking }: ParsedPlot): ChartPlot => ({ type, ...(stacking && { stacking }) });

/** Combined series share the horizontal axis of categories. */
function combinedKindOf(plot: ParsedPlot): ChartPlot {
  // Horizontal bars therefore become columns, and a scatter plot becomes lines.
  return kindOf({ ...plot, type: plot.type === 'bar' ? 'column' : plot.type === 'scatter' ? 'line' : plot.type });
}

/**
 * Gets only direct children of the plot element. Other values of `grouping` leave the series
 * unstacked.
 */
function readPlotSetting(plot: ParsedPlot, name: string, val: string | undefined): void {
  if (name === 'barDir' && val === 'bar') plot.type = 'bar';
  else if (name === 'grouping' && val === 'stacked') plot.stacking = 'values';
  else if (name === 'grouping' && val === 'percentStacked') plot.stacking = 'percent';
  else if (name === 'axId') plot.axes.push(val ?? '');
  else if (name === 'scatterStyle') plot.hasLines = val !== 'marker' && val !== 'none';
}

/**
 * Sees nearly all opening tags of the chart, so a name that means nothing here must change
 * nothing: `labelFlag` then gives an empty record.
 */
function readSetting(chart: Chart, name: string, attributes: XmlAttributes): void {
  const { val } = attributes;
  const flags = labelFlag(name, attributes);
  // A place that isn't in the table, such as the corner `tr`, gives "none".
  if (name === 'legendPos') chart.legendPosition = LEGEND_POSITIONS.get(val) ?? 'none';
  else if (name === 'delete' && isXmlTrue(val)) delete chart.dataLabels;
  else if (name === 'dispBlanksAs' && val === 'span') chart.joinsGaps = true;
  else if (Object.keys(flags).length > 0) chart.dataLabels = { ...chart.dataLabels, ...flags };
}

const isLineKind = (plot: ParsedPlot | undefined) => plot?.type === 'line' || plot?.type === 'scatter';

function readLook(
  current: ParsedSeries | undefined,
  name: string,
  val: string | undefined,
  parents: readonly string[],
  colors: DrawingColorReader,
): void {
  if (!current) return;
  const { series, plot } = current;
  const [holder, owner] = [parents.at(-1), parents.at(-2)];
  // The reader keeps a colour between tags, because a `lumMod` inside `schemeClr` changes it. So
  // it gets each tag of the series, and not just those that name a colour.
  const color = colors.open(name, val);
  // Outside `spPr` a colour belongs to something else, such as a text.
  if (color && parents.includes('spPr')) readColor(current, color, parents);
  else if (isLineKind(plot)) {
    if (name === 'noFill' && holder === 'ln' && !parents.includes('marker'))
      series.hidden = { ...series.hidden, line: true };
    if (name === 'symbol' && val === 'none') series.hidden = { ...series.hidden, points: true };
  } else if (name === 'noFill' && holder === 'spPr' && owner === 'ser') {
    // `hasFill` is set too, so that the outline of a radar series doesn't bring a colour back.
    series.color = 'none';
    current.hasFill = true;
  }
}

/** Only lines have the colour of their outline: bars with a white one would be invisible. */
function readColor(current: ParsedSeries, color: string, parents: readonly string[]): void {
  const isOutline = parents.includes('ln');
  const isDrawnAsLine = isLineKind(current.plot) || current.plot?.type === 'radar';
  // A pattern is shown in the colour of its lines.
  if (parents.includes('bgClr')) return;
  // The line comes before its points in the file, so a colour that is already there is its own and
  // stays.
  if (parents.includes('marker')) {
    // Points can be white inside, so their outline counts, which comes last.
    current.hasPointColor ||= !current.series.color;
    if (current.hasPointColor) current.series.color = color;
    return;
  }
  // A fill beats an outline in a radar series, whichever comes first.
  if (isOutline && (current.hasFill || !isDrawnAsLine)) return;
  // It is set again when the same colour returns with its change applied, so an earlier value must
  // not block it.
  current.series.color = color;
  current.hasFill ||= !isOutline;
}

function readPointLook(
  current: ParsedSeries,
  name: string,
  val: string | undefined,
  parents: readonly string[],
  colors: DrawingColorReader,
): void {
  // `idx` comes before the look of the point, which is then stored under this number.
  if (name === 'idx') current.point = Number(val);
  // The reader gets the tag before the return below, so that it doesn't miss part of a colour.
  const read = colors.open(name, val);
  if (!parents.includes('spPr') || ['ln', 'marker', 'bgClr'].some((part) => parents.includes(part))) return;
  const color = name === 'noFill' ? 'none' : read;
  if (color) current.series.pointColors = { ...current.series.pointColors, [current.point]: color };
}

/**
 * The horizontal values of a scatter chart count as categories. Anything else, such as the size of
 * bubbles, has no field and is skipped.
 */
function seriesField(parents: readonly string[]): keyof SeriesReferences | undefined {
  if (parents.includes('tx')) return 'name';
  if (parents.includes('cat') || parents.includes('xVal')) return 'categories';
  return parents.includes('val') || parents.includes('yVal') ? 'values' : undefined;
}
