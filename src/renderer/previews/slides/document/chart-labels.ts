/*
 * Works out the text, position and offset of the labels beside a series' points from the chart's
 * XML. `readLabels` creates one store of points for the series and a `LabelText` for each point
 * that isn't marked as deleted. That object prefers what the author wrote and otherwise joins the
 * parts switched on by flags. Settings of a single label win over those shared by the series or
 * its group. Separately, `ChartParts` keeps a list of the charts that were looked up.
 */
import type { PresentationData } from '@aiden0z/pptx-renderer';
import { safeNumberFormat } from '#shared/workbook/number-format';

type XmlNode = PresentationData['charts'] extends Map<string, infer T> ? T : never;

/** Notes which charts are drawn, since a drawing doesn't say which chart it shows. */
export class ChartParts extends Map<string, XmlNode> {
  drawn: XmlNode[] = [];

  /**
   * Each successful lookup is noted, in order and with repeats. Going through `values()` doesn't
   * pass here, so charts can be prepared that way without counting as drawn.
   */
  override get(path: string): XmlNode | undefined {
    const chart = super.get(path);
    if (chart) this.drawn.push(chart);
    return chart;
  }
}

/** What stands beside a point of a series. */
export interface PointLabel {
  text: string;
  /** As the file names it, such as "outEnd". */
  position?: string;
  /** How far the author has moved it, in parts of the chart's size. */
  offset?: { x: number; y: number };
}

export const seriesName = (series: Element) => series.querySelector(':scope > tx v')?.textContent ?? '';

const childOf = (parent: Element | null | undefined, name: string) =>
  parent?.querySelector(`:scope > ${name}`) ?? undefined;
const valueOf = (parent: Element | undefined, name: string) => childOf(parent, name)?.getAttribute('val') ?? undefined;
const isOn = (value: string | undefined) => value === '1' || value === 'true';

/** Returns the labels by the number of their point. */
export function readLabels(series: Element): Map<number, PointLabel> {
  // Labels set on the series replace those of its group as a whole; the two are not merged.
  const shared = childOf(series, 'dLbls') ?? childOf(series.parentElement, 'dLbls');
  if (!shared) return new Map();
  const own = new Map(Array.from(shared.querySelectorAll(':scope > dLbl'), (label) => [valueOf(label, 'idx'), label]));
  const points = new SeriesPoints(series);
  // Scatter series keep their values in `yVal` rather than `val`. A point that has no stored value
  // in either gets no label.
  const indexes = [...points.of('val').keys(), ...points.of('yVal').keys()];
  return new Map(
    indexes.flatMap((index) => {
      const label = own.get(String(index));
      // A deleted label gives an empty text, which leaves the point out of the map just like a
      // label with nothing to show.
      const text = isOn(valueOf(label, 'delete')) ? '' : new LabelText(points, index, shared, label).read();
      if (!text) return [];
      const position = valueOf(label, 'dLblPos') ?? valueOf(shared, 'dLblPos');
      const layout = label?.querySelector(':scope > layout > manualLayout') ?? undefined;
      const [x, y] = ['x', 'y'].map((side) => Number(valueOf(layout, side) ?? 0)) as [number, number];
      return [[index, { text, position, ...((x || y) && { offset: { x, y } }) }] as const];
    }),
  );
}

/** The values, categories and cells of a series, by the number of their point. */
class SeriesPoints {
  /**
   * Filled on first use, so all labels of a series share one reading of the XML. Later changes to
   * the elements are not seen.
   */
  readonly #parts = new Map<string, Map<number, string>>();

  constructor(readonly series: Element) {}

  of(part: string): ReadonlyMap<number, string> {
    let points = this.#parts.get(part);
    if (!points) {
      points = new Map(
        Array.from(this.series.querySelectorAll(`${part} pt`), (point) => [
          Number(point.getAttribute('idx')),
          childOf(point, 'v')?.textContent ?? '',
        ]),
      );
      this.#parts.set(part, points);
    }
    return points;
  }

  total(): number {
    // Negative values count by their size: -1 and 3 make 4, so their shares are 25% and 75%.
    return [...this.of('val').values()].reduce((sum, value) => sum + Math.abs(Number(value)), 0);
  }
}

class LabelText {
  constructor(
    readonly points: SeriesPoints,
    readonly index: number,
    readonly shared: Element,
    readonly own: Element | undefined,
  ) {}

  read(): string {
    const written = this.#written();
    if (written) return written;
    // The order here is the order in the label. Flags that are off and missing values are both
    // dropped before joining, so no stray separators remain.
    const parts = [
      this.#shows('showSerName') && seriesName(this.points.series),
      this.#shows('showCatName') && (this.#pointOf('cat') || this.#number('xVal')),
      this.#shows('showVal') && (this.#number('val') || this.#number('yVal')),
      this.#shows('showPercent') && this.#percentage(),
      this.#shows('showBubbleSize') && this.#number('bubbleSize'),
    ];
    const separator = childOf(this.own, 'separator') ?? childOf(this.shared, 'separator');
    // Without a separator in the file, a series name "A" and a value "12" give "A 12"; with
    // percentages on, each part gets its own line.
    return parts.filter(Boolean).join(separator?.textContent || (this.#shows('showPercent') ? '\n' : ' '));
  }

  /** Returns the text that the author has written or taken from cells. */
  #written(): string | undefined {
    const lines = Array.from(this.own?.querySelectorAll('rich > p') ?? [], (paragraph) =>
      Array.from(paragraph.children, (run) => this.#textOf(run)).join(''),
    );
    // Blank written text counts as none, so the text of a referenced cell is tried next and then
    // the flags decide.
    return lines.join('\n').trim() || this.own?.querySelector(':scope > tx > strRef v')?.textContent;
  }

  #shows(flag: string): boolean {
    // Only a flag that is absent falls back to the shared one, so a label's own "0" switches off a
    // shared "1".
    return isOn(valueOf(this.own, flag) ?? valueOf(this.shared, flag));
  }

  #pointOf(part: string): string {
    return this.points.of(part).get(this.index) ?? '';
  }

  #ownFormat(): string | undefined {
    const formats = [this.own, this.shared].map((label) => childOf(label, 'numFmt'));
    // A format linked to the source is passed over, even on the label itself. If neither
    // qualifies, `#number` takes the format stored with the values.
    const format = formats.find((each) => each && !isOn(each.getAttribute('sourceLinked') ?? undefined));
    return format?.getAttribute('formatCode') ?? undefined;
  }

  #number(part: string): string {
    const value = this.#pointOf(part);
    // The value is still text here, so "0" passes and only a missing or empty one stops.
    if (!value) return '';
    const format = this.#ownFormat() ?? this.points.series.querySelector(`${part} formatCode`)?.textContent;
    return safeNumberFormat(format || 'General', Number(value), false).trim();
  }

  #percentage(): string {
    const format = this.#ownFormat();
    const share = Math.abs(Number(this.#pointOf('val'))) / this.points.total();
    // A format without a percent sign would show the bare fraction, such as 0.25, so "0%" replaces
    // it. When all values are zero, 0 / 0 gives NaN, which becomes 0.
    return safeNumberFormat(format?.includes('%') ? format : '0%', share || 0, false);
  }

  /** A label may hold fields, which the file stores as placeholders such as "[值]". */
  #textOf(run: Element): string {
    if (run.localName === 'br') return '\n';
    // An ordinary run yields false, which matches no case, so it ends at the default with its
    // stored text. Fields of other types do the same.
    switch (run.localName === 'fld' && run.getAttribute('type')) {
      case 'CELLRANGE':
        return this.#pointOf('datalabelsRange');
      case 'CELLREF':
        return this.own?.querySelector('dlblFieldTableCache v')?.textContent ?? '';
      case 'SERIESNAME':
        return seriesName(this.points.series);
      case 'CATEGORYNAME':
        return this.#pointOf('cat');
      case 'XVALUE':
        return this.#number('xVal');
      case 'YVALUE':
        return this.#number('yVal');
      case 'VALUE':
        return this.#number('val');
      case 'PERCENTAGE':
        return this.#percentage();
      default:
        return childOf(run, 't')?.textContent ?? '';
    }
  }
}
