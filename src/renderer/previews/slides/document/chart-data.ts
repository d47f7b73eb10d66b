import type { PresentationData } from '@aiden0z/pptx-renderer';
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
    colorCombined(chart);
    const title = childOf(chart, 'title');
    if (title && !childOf(title, 'tx')) title.prepend(automaticTitle(chart));
  }
}

/** Without colours of their own, the series of a combined chart would begin with the same one for each kind. */
function colorCombined(chart: Element): void {
  const series = Array.from(chart.querySelectorAll('ser'));
  if (new Set(series.map(({ parentElement }) => parentElement)).size < 2) return;
  for (const one of series) {
    if (childOf(one, 'spPr')) continue;
    const create = (space: string | null, name: string) => chart.ownerDocument.createElementNS(space, name);
    const color = create(DRAWING, 'schemeClr');
    color.setAttribute('val', `accent${(Number(valOf(childOf(one, 'idx'))) % ACCENTS) + 1}`);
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

/** Of grouped categories, which the renderer can't label, only the innermost names are shown. */
function ungrouped(groups: Element): Element {
  const names = groups.querySelector('lvl')?.children ?? [];
  return valuesOf(groups, 'str', [...groups.querySelectorAll('ptCount'), ...names]);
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
