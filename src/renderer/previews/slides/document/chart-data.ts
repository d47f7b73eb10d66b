import type { PresentationData } from '@aiden0z/pptx-renderer';

const POINTS_TO_PIXELS = 96 / 72;
/** What PowerPoint shows for a title that the author has left as it was. */
const DEFAULT_TITLE = '图表标题';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main';

const childOf = (parent: Element | undefined, name: string) =>
  Array.from(parent?.children ?? []).find(({ localName }) => localName === name);

/** Supplies what the renderer needs to draw titles, sizes and scatter charts as PowerPoint does. */
export function completeCharts({ charts }: PresentationData): void {
  for (const { element } of charts.values()) {
    const chart = element && childOf(element, 'chart');
    if (!chart) continue;
    // The renderer takes these points for pixels.
    for (const text of chart.querySelectorAll('[sz]')) {
      text.setAttribute('sz', String(Math.round(Number(text.getAttribute('sz')) * POINTS_TO_PIXELS)));
    }
    for (const texts of chart.querySelectorAll('xVal > strRef')) texts.replaceWith(numbered(texts));
    const title = childOf(chart, 'title');
    if (title && !childOf(title, 'tx')) title.prepend(automaticTitle(chart));
  }
}

/** A scatter chart whose horizontal values are texts counts its points instead. */
function numbered(texts: Element): Element {
  const create = (name: string) => texts.ownerDocument.createElementNS(texts.namespaceURI, name);
  const [reference, cache] = [create('numRef'), create('numCache')];
  cache.append(...(childOf(texts, 'strCache')?.cloneNode(true).childNodes ?? []));
  for (const point of cache.querySelectorAll('pt')) {
    childOf(point, 'v')!.textContent = String(Number(point.getAttribute('idx')) + 1);
  }
  reference.append(cache);
  return reference;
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
