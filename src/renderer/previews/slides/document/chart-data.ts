import type { PresentationData } from '@aiden0z/pptx-renderer';
import { groupedNames } from '#shared/workbook/drawings/grouped-names';
import { MAX_CHART_POINTS } from '#shared/workbook/drawings/series';
import { safeNumberFormat } from '#shared/workbook/number-format';
import { ChartParts } from './chart-labels.ts';

const POINTS_TO_PIXELS = 96 / 72;
/** What PowerPoint shows for a title that the author has left as it was. */
const DEFAULT_TITLE = '图表标题';
const ACCENTS = 6;
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main';

const valOf = (element: Element | null | undefined) => element?.getAttribute('val');
const childOf = (parent: Element | undefined, name: string) =>
  Array.from(parent?.children ?? []).find(({ localName }) => localName === name);

/** Supplies what the renderer needs to draw titles, sizes and scatter charts as PowerPoint does. */
export function completeCharts(model: PresentationData): void {
  model.charts = new ChartParts(model.charts);
  for (const { element } of model.charts.values()) {
    const chart = element && childOf(element, 'chart');
    if (!chart) continue;
    // The renderer takes these points for pixels.
    for (const text of chart.querySelectorAll('[sz]')) {
      text.setAttribute('sz', String(Math.round(Number(text.getAttribute('sz')) * POINTS_TO_PIXELS)));
    }
    for (const texts of chart.querySelectorAll('xVal > strRef')) texts.replaceWith(numbered(texts));
    for (const groups of chart.querySelectorAll('cat > multiLvlStrRef')) groups.replaceWith(ungrouped(groups));
    for (const numbers of chart.querySelectorAll('cat > numRef')) numbers.replaceWith(formatted(numbers));
    shareAxes(chart);
    colorSeries(chart);
    colorNegative(chart);
    const title = childOf(chart, 'title');
    if (title && !childOf(title, 'tx')) title.prepend(automaticTitle(chart));
  }
}

const isDeleted = (axis: Element) => {
  const mark = childOf(axis, 'delete');
  return !!mark && !['0', 'false'].includes(valOf(mark)!);
};

/** Lets series use the axes on which they are shown. Those of a deleted second value axis are measured on the first. */
function shareAxes(chart: Element): void {
  const categories = Array.from(chart.querySelectorAll('plotArea > :is(catAx, dateAx)'));
  const [first, second] = chart.querySelectorAll('plotArea > valAx');
  if (!categories.length || !second) return;
  if (isDeleted(second)) moveSeries(chart, second, first);
  // The renderer takes the names below the plot from the axis of the first kind of series.
  const shown = categories.find((axis) => !isDeleted(axis));
  for (const axis of categories) if (isDeleted(axis)) moveSeries(chart, axis, shown);
}

function moveSeries(chart: Element, from: Element, to: Element | undefined): void {
  const [old, id] = [from, to].map((axis) => valOf(childOf(axis, 'axId')));
  for (const reference of chart.querySelectorAll('plotArea > :has(> ser) > axId')) {
    if (id && valOf(reference) === old) reference.setAttribute('val', id);
  }
}

/** The renderer shows negative bars in white unless the file says that they have the colour of the others. */
function colorNegative(chart: Element): void {
  for (const series of chart.querySelectorAll(':is(barChart, bar3DChart) > ser')) {
    const inverted = childOf(series, 'invertIfNegative');
    const look = series.querySelector('invertSolidFillFmt > spPr');
    if (inverted && valOf(inverted) !== '0' && !look) continue;
    const create = (name: string) => chart.ownerDocument.createElementNS(chart.namespaceURI, name);
    const setting = inverted ?? series.appendChild(create('invertIfNegative'));
    if (!inverted) setting.setAttribute('val', '0');
    if (!look || valOf(setting) === '0') continue;
    for (const point of series.querySelectorAll('val pt')) {
      if (!(Number(point.textContent) < 0)) continue;
      const [own, index, properties] = [create('dPt'), create('idx'), create('spPr')];
      index.setAttribute('val', point.getAttribute('idx')!);
      properties.append(...Array.from(look.children, (child) => child.cloneNode(true)));
      own.append(index, properties);
      series.append(own);
    }
  }
}

/** After the theme's colours come darker and lighter ones: parts of their brightness, and what is added to it. */
const VARIATIONS = [[], [60], [60, 40], [80], [80, 20], [40]];

/** Without colours of their own, the renderer would begin again with the first one for each kind and each seventh series. */
function colorSeries(chart: Element): void {
  const series = Array.from(chart.querySelectorAll('ser'));
  const isCombined = new Set(series.map(({ parentElement }) => parentElement)).size > 1;
  if (!isCombined && series.length <= ACCENTS) return;
  for (const one of series) {
    if (childOf(one, 'spPr')) continue;
    const create = (space: string | null, name: string, val?: string) => {
      const element = chart.ownerDocument.createElementNS(space, name);
      if (val) element.setAttribute('val', val);
      return element;
    };
    const index = Number(valOf(childOf(one, 'idx')));
    const color = create(DRAWING, 'schemeClr', `accent${(index % ACCENTS) + 1}`);
    const variation = VARIATIONS[Math.floor(index / ACCENTS) % VARIATIONS.length] ?? [];
    const changes = variation.map((percent, at) => create(DRAWING, at ? 'lumOff' : 'lumMod', `${percent}000`));
    color.append(...changes);
    const fill = create(DRAWING, 'solidFill');
    const properties = create(chart.namespaceURI, 'spPr');
    fill.append(color);
    properties.append(fill);
    one.append(properties);
  }
}

/** Returns values in the place of `original`, with copies of `points`. */
function valuesOf(original: Element, kind: 'num' | 'str', points: Iterable<Element>): Element {
  const create = (name: string) => original.ownerDocument.createElementNS(original.namespaceURI, name);
  const [reference, cache] = [create(`${kind}Ref`), create(`${kind}Cache`)];
  cache.append(...Array.from(points, (point) => point.cloneNode(true)));
  reference.append(cache);
  return reference;
}

/** A scatter chart whose horizontal values are texts counts its points instead. */
function numbered(texts: Element): Element {
  const values = valuesOf(texts, 'num', texts.querySelectorAll('strCache > *'));
  for (const point of values.querySelectorAll('pt')) {
    childOf(point, 'v')!.textContent = String(Number(point.getAttribute('idx')) + 1);
  }
  return values;
}

/** The renderer can't label the groups of categories, so each category also names its groups. */
function ungrouped(groups: Element): Element {
  const levels = Array.from(groups.querySelectorAll('lvl'), (level) => {
    const names: string[] = [];
    for (const point of level.querySelectorAll('pt')) {
      const index = Number(point.getAttribute('idx'));
      if (index < MAX_CHART_POINTS) names[index] = point.textContent.trim();
    }
    return names;
  });
  const points = groupedNames(levels.toReversed()).flatMap((name, index) => {
    if (!name) return [];
    const point = groups.ownerDocument.createElementNS(groups.namespaceURI, 'pt');
    const value = groups.ownerDocument.createElementNS(groups.namespaceURI, 'v');
    point.setAttribute('idx', String(index));
    value.textContent = name;
    point.append(value);
    return point;
  });
  return valuesOf(groups, 'str', [...groups.querySelectorAll('ptCount'), ...points]);
}

/** Categories that are numbers, such as dates, are shown in the format of their axis. */
function formatted(numbers: Element): Element {
  const names = valuesOf(numbers, 'str', numbers.querySelectorAll('numCache > :not(formatCode)'));
  const axes = Array.from(numbers.closest('ser')!.parentElement!.querySelectorAll(':scope > axId'), valOf);
  const axis = Array.from(numbers.closest('plotArea')!.querySelectorAll(':scope > :is(catAx, dateAx)')).find((each) =>
    axes.includes(valOf(childOf(each, 'axId'))),
  );
  const ownFormat = childOf(axis, 'numFmt');
  const format =
    (ownFormat?.getAttribute('sourceLinked') !== '1' && ownFormat?.getAttribute('formatCode')) ||
    numbers.querySelector('formatCode')?.textContent ||
    'General';
  const isDate1904 = valOf(numbers.closest('chartSpace')?.querySelector(':scope > date1904')) === '1';
  for (const value of names.querySelectorAll('v')) {
    value.textContent = safeNumberFormat(format, Number(value.textContent), isDate1904);
  }
  return names;
}

function automaticTitle(chart: Element): Element {
  const series = chart.getElementsByTagNameNS(chart.namespaceURI, 'ser');
  const name = childOf(series[0], 'tx')?.getElementsByTagNameNS(chart.namespaceURI, 'v')[0]?.textContent;
  const create = (space: string | null, tag: string, ...children: (Element | string)[]) => {
    const element = chart.ownerDocument.createElementNS(space, tag);
    element.append(...children);
    return element;
  };
  const run = create(DRAWING, 'r', create(DRAWING, 't', (series.length === 1 && name) || DEFAULT_TITLE));
  return create(chart.namespaceURI, 'tx', create(chart.namespaceURI, 'rich', create(DRAWING, 'p', run)));
}
