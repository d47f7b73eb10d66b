import type { PresentationData } from '@aiden0z/pptx-renderer';
import { ChartParts } from './chart-labels.ts';

const POINTS_TO_PIXELS = 96 / 72;
/** What PowerPoint shows for a title that the author has left as it was. */
const DEFAULT_TITLE = '图表标题';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main';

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
    const title = childOf(chart, 'title');
    if (title && !childOf(title, 'tx')) title.prepend(automaticTitle(chart));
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
