import type { PresentationData } from '@aiden0z/pptx-renderer';
import { safeNumberFormat } from '#shared/workbook/number-format';

type XmlNode = PresentationData['charts'] extends Map<string, infer T> ? T : never;

/** Notes which charts are drawn, since a drawing doesn't say which chart it shows. */
export class ChartParts extends Map<string, XmlNode> {
  drawn: XmlNode[] = [];

  override get(path: string): XmlNode | undefined {
    const chart = super.get(path);
    if (chart) this.drawn.push(chart);
    return chart;
  }
}

export const seriesName = (series: Element) => series.querySelector(':scope > tx v')?.textContent ?? '';

/** Returns the labels that the author has written or taken from cells, by the number of their point. */
export function readLabelTexts(series: Element): Map<number, string> {
  const labels = Array.from(series.querySelectorAll(':scope > dLbls > dLbl'), (label) => {
    const index = Number(label.querySelector('idx')?.getAttribute('val'));
    const lines = Array.from(label.querySelectorAll('rich > p'), (paragraph) =>
      Array.from(paragraph.children, (run) => textOf(run, { series, label, index })).join(''),
    );
    return [index, lines.join('\n').trim()] as const;
  });
  return new Map(labels.filter(([, text]) => text));
}

interface Place {
  series: Element;
  label: Element;
  index: number;
}

/** A label may hold fields, which the file stores as placeholders such as "[值]". */
function textOf(run: Element, { series, label, index }: Place): string {
  if (run.localName === 'br') return '\n';
  const pointOf = (part: string) => series.querySelector(`${part} pt[idx="${index}"] > v`)?.textContent ?? '';
  const numberOf = (part: string) => {
    const ownFormat = label.querySelector('numFmt:not([sourceLinked="1"])')?.getAttribute('formatCode');
    const format = ownFormat ?? series.querySelector(`${part} formatCode`)?.textContent;
    return pointOf(part) && safeNumberFormat(format || 'General', Number(pointOf(part)), false);
  };
  const percentage = () => {
    const total = Array.from(series.querySelectorAll('val pt > v'), (value) => Number(value.textContent));
    return `${Math.round((Number(pointOf('val')) / total.reduce((sum, value) => sum + value, 0)) * 100)}%`;
  };
  switch (run.localName === 'fld' && run.getAttribute('type')) {
    case 'CELLRANGE':
      return pointOf('datalabelsRange');
    case 'CELLREF':
      return label.querySelector('dlblFieldTableCache v')?.textContent ?? '';
    case 'SERIESNAME':
      return seriesName(series);
    case 'CATEGORYNAME':
      return pointOf('cat');
    case 'XVALUE':
      return numberOf('xVal');
    case 'YVALUE':
      return numberOf('yVal');
    case 'VALUE':
      return numberOf('val');
    case 'PERCENTAGE':
      return percentage();
    default:
      return run.querySelector(':scope > t')?.textContent ?? '';
  }
}
