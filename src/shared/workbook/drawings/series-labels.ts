import { type XmlAttributes, isXmlFalse, isXmlTrue } from '../../files/xml-stream.ts';
import type { ChartDataLabels, SeriesLabels } from './types.ts';

const FLAG_ELEMENTS = new Map<string, keyof ChartDataLabels>([
  ['showSerName', 'showSeriesName'],
  ['showCatName', 'showCategoryName'],
  ['showVal', 'showValue'],
  ['showPercent', 'showPercent'],
]);

/** Returns the flag that an element switches on, if it does. */
export function labelFlag(name: string, { val }: XmlAttributes): ChartDataLabels {
  const flag = FLAG_ELEMENTS.get(name);
  return flag && !isXmlFalse(val) ? { [flag]: true } : {};
}

/** Collects the labels of one series while its XML is parsed. */
export class SeriesLabelReader {
  labels: SeriesLabels | undefined;
  #point = { index: 0, flags: {} as ChartDataLabels, text: '', hasFields: false };

  /** Called for every element in the labels of the series, and for the element that holds them. */
  open(name: string, attributes: XmlAttributes, parents: readonly string[]): void {
    const labels = (this.labels ??= { flags: {}, points: {} });
    if (name === 'dLbl') this.#point = { index: 0, flags: {}, text: '', hasFields: false };
    else if (parents.includes('dLbl')) {
      if (name === 'idx') this.#point.index = Number(attributes.val);
      else if (name === 'fld') this.#point.hasFields = true;
      Object.assign(this.#point.flags, labelFlag(name, attributes));
    } else if (name === 'delete' && isXmlTrue(attributes.val)) labels.flags = {};
    else if (name === 'numFmt' && !isXmlTrue(attributes.sourceLinked)) labels.format = attributes.formatCode;
    else Object.assign(labels.flags, labelFlag(name, attributes));
  }

  close(name: string, text: string, parents: readonly string[]): void {
    if ((name === 't' || name === 'v') && parents.includes('tx')) this.#point.text += text;
    if (name !== 'dLbl') return;
    const { index, flags, text: own, hasFields } = this.#point;
    // The file stores a field as a placeholder such as "[值]".
    this.labels!.points[index] = own && !hasFields ? own : flags;
  }
}
