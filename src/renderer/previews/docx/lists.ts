/**
 * The renderer numbers each use of a list from the start. In Word, uses of one list go on counting unless one of them
 * says where it starts. Changes the list definitions, and returns the ids that stand for the same numbering.
 */
export function joinLists(xml: Document): Map<string, string> {
  markPlainNumbers(xml);
  const joined = new Map<string, string>();
  const firstUses = new Map<string, string>();
  const lists = Array.from(xml.getElementsByTagName('w:abstractNum'));
  for (const use of xml.getElementsByTagName('w:num')) {
    const id = use.getAttribute('w:numId') ?? '';
    const link = use.getElementsByTagName('w:abstractNumId')[0];
    const listId = link?.getAttribute('w:val') ?? '';
    const overrides = Array.from(use.getElementsByTagName('w:lvlOverride'));
    if (overrides.length === 0) {
      const first = firstUses.get(listId);
      if (first) joined.set(id, first);
      else firstUses.set(listId, id);
      continue;
    }
    const list = lists.find((each) => each.getAttribute('w:abstractNumId') === listId);
    if (!link || !list) continue;
    const own = list.cloneNode(true) as Element;
    for (const override of overrides) overrideLevel(own, override);
    const ownId = `${listId}-${id}`;
    own.setAttributeNS(own.namespaceURI, 'w:abstractNumId', ownId);
    link.setAttributeNS(link.namespaceURI, 'w:val', ownId);
    list.after(own);
  }
  return joined;
}

function overrideLevel(list: Element, override: Element): void {
  const index = override.getAttribute('w:ilvl');
  const level = Array.from(list.getElementsByTagName('w:lvl')).find((each) => each.getAttribute('w:ilvl') === index);
  const replacement = override.getElementsByTagName('w:lvl')[0]?.cloneNode(true) as Element | undefined;
  if (replacement) level?.replaceWith(replacement);
  const start = override.getElementsByTagName('w:startOverride')[0]?.getAttribute('w:val');
  const shown = (replacement ?? level)?.getElementsByTagName('w:start')[0];
  if (start) shown?.setAttributeNS(shown.namespaceURI, 'w:val', start);
}

export function applyJoinedLists(xml: Document, joined: Map<string, string>): void {
  if (joined.size === 0) return;
  for (const use of xml.getElementsByTagName('w:numId')) {
    const id = joined.get(use.getAttribute('w:val') ?? '');
    if (id) use.setAttributeNS(use.namespaceURI, 'w:val', id);
  }
}

/** Begins the text of a level that shows all its numbers as 1, 2, 3. It is invisible. */
const PLAIN_NUMBERS = '\u2060';

function markPlainNumbers(xml: Document): void {
  for (const mark of xml.getElementsByTagName('w:isLgl')) {
    if (['0', 'false'].includes(mark.getAttribute('w:val') ?? '')) continue;
    const [format, text] = ['w:numFmt', 'w:lvlText'].map((name) => mark.parentElement?.getElementsByTagName(name)[0]);
    format?.setAttributeNS(format.namespaceURI, 'w:val', 'decimal');
    text?.setAttributeNS(text.namespaceURI, 'w:val', PLAIN_NUMBERS + text.getAttribute('w:val'));
  }
}

const LEVEL_RULE = /p\.(docx-num-[^\s:]+):before \{[^}]*\}/g;
const NUMBER = /counter\(([^\s,]+), ([\w-]+)\)/g;

/** In "A.1", the renderer would write the number of the level above like that of the level itself, as "1.1". */
export function formatOuterNumbers(css: string): string {
  const formats = new Map<string, string>();
  for (const [rule, name] of css.matchAll(LEVEL_RULE)) {
    for (const [, counter, format] of rule.matchAll(NUMBER)) if (counter === name) formats.set(name!, format!);
  }
  return css.replace(LEVEL_RULE, (rule) =>
    rule.includes(PLAIN_NUMBERS)
      ? rule
      : rule.replace(NUMBER, (_, name: string, format: string) => `counter(${name}, ${formats.get(name) ?? format})`),
  );
}
