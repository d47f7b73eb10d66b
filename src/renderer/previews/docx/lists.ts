import { writeListNumber } from './list-numbers.ts';

interface ListLevel {
  start: number;
  /** The level begins anew after an item of one of this many outer levels. */
  outerLevels: number;
  format: string;
  /** Such as "%1.%2". */
  text: string;
  /** Writes the numbers of all levels as 1, 2, 3. */
  isPlain: boolean;
  after: string;
}

/** One use of a list. All uses of a list go on counting unless one of them says where a level starts. */
interface ListUse {
  listId: string;
  levels: Map<number, ListLevel>;
  /** The levels that begin anew with their first item in this use. */
  restarts: Set<number>;
}

/** Reads the uses of lists by their ids. Writes the levels that a use changes where the renderer finds their looks. */
export function readLists(xml: Document): Map<string, ListUse> {
  const lists = new Map(
    Array.from(xml.getElementsByTagName('w:abstractNum'), (list) => [list.getAttribute('w:abstractNumId'), list]),
  );
  const uses = new Map<string, ListUse>();
  for (const use of xml.getElementsByTagName('w:num')) {
    const id = use.getAttribute('w:numId') ?? '';
    const link = use.getElementsByTagName('w:abstractNumId')[0];
    const listId = link?.getAttribute('w:val') ?? '';
    let list = lists.get(listId);
    if (!link || !list) continue;
    const starts = new Map<number, number>();
    const overrides = Array.from(use.getElementsByTagName('w:lvlOverride'));
    if (overrides.length > 0) {
      const own = list.cloneNode(true) as Element;
      for (const override of overrides) {
        const level = numberIn(override, 'w:ilvl');
        const replacement = override.getElementsByTagName('w:lvl')[0]?.cloneNode(true) as Element | undefined;
        if (replacement) levelsOf(own).get(level)?.replaceWith(replacement);
        const start = override.getElementsByTagName('w:startOverride')[0];
        if (start) starts.set(level, numberIn(start, 'w:val'));
      }
      const ownId = `${listId}-${id}`;
      own.setAttributeNS(own.namespaceURI, 'w:abstractNumId', ownId);
      link.setAttributeNS(link.namespaceURI, 'w:val', ownId);
      list.after(own);
      list = own;
    }
    const levels = new Map(Array.from(levelsOf(list), ([index, level]) => [index, readLevel(level, index)]));
    for (const [index, start] of starts) Object.assign(levels.get(index) ?? {}, { start });
    uses.set(id, { listId, levels, restarts: new Set(starts.keys()) });
  }
  return uses;
}

const numberIn = (element: Element, name: string) => Number(element.getAttribute(name) ?? 0);
const levelsOf = (list: Element) =>
  new Map(Array.from(list.getElementsByTagName('w:lvl'), (level) => [numberIn(level, 'w:ilvl'), level]));

function readLevel(level: Element, index: number): ListLevel {
  const value = (name: string) => level.getElementsByTagName(name)[0]?.getAttribute('w:val') ?? undefined;
  const isPlain = level.getElementsByTagName('w:isLgl').length > 0 && !/^(?:0|false)$/.test(value('w:isLgl') ?? '');
  return {
    start: Number(value('w:start') ?? 0),
    outerLevels: Number(value('w:lvlRestart') ?? index),
    format: value('w:numFmt') ?? 'decimal',
    text: value('w:lvlText') ?? '',
    isPlain,
    after: value('w:suff') === 'nothing' ? '' : ' ',
  };
}

/** What the renderer knows of a level. */
export interface DrawnLevel {
  id: string;
  level: number;
  levelText?: string;
  format?: string;
  /** A picture in place of a number. */
  bullet?: unknown;
  rStyle: Record<string, string>;
}

/**
 * Writes the numbers of lists into the text. The renderer would leave them to a style sheet: they couldn't be copied, and
 * the browser counts wrongly where it skips pages. Call `hideNumbers` before rendering.
 */
export function writeNumbers(element: Element, uses: Map<string, ListUse>, drawn: readonly DrawnLevel[]): void {
  const reached = new Map<string, Map<number, number>>();
  for (const paragraph of element.querySelectorAll('p[class*="docx-num-"]')) {
    const [, id = '', digits] = /docx-num-(\S+)-(\d+)/.exec(paragraph.className) ?? [];
    const index = Number(digits);
    const use = uses.get(id);
    const level = use?.levels.get(index);
    if (!use || !level) continue;
    const counts = reached.get(use.listId) ?? new Map<number, number>();
    reached.set(use.listId, counts);
    if (use.restarts.delete(index)) counts.delete(index);
    counts.set(index, (counts.get(index) ?? level.start - 1) + 1);
    for (const at of counts.keys())
      if (at > index && index < (use.levels.get(at)?.outerLevels ?? at)) counts.delete(at);

    const look = drawn.find((each) => each.id === id && each.level === index);
    if (look?.bullet) continue;
    const text = level.text.replace(/%(\d)/g, (_, place: string) => {
      const outer = use.levels.get(Number(place) - 1);
      const count = counts.get(Number(place) - 1) ?? outer?.start ?? 1;
      return writeListNumber(count, level.isPlain ? 'decimal' : (outer?.format ?? 'decimal'));
    });
    if (!text) continue;
    const number = document.createElement('span');
    number.textContent = text + level.after;
    for (const [name, value] of Object.entries(look?.rStyle ?? {})) number.style.setProperty(name, value);
    paragraph.prepend(number);
  }
}

export function hideNumbers(uses: Map<string, ListUse>, drawn: readonly DrawnLevel[]): void {
  for (const level of drawn) if (uses.has(level.id)) Object.assign(level, { levelText: undefined, format: 'none' });
}
