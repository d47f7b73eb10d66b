/**
 * The renderer numbers each use of a list from the start. In Word, uses of one list go on counting unless one of them
 * says where it starts. Changes the list definitions, and returns the ids that stand for the same numbering.
 */
export function joinLists(xml: Document): Map<string, string> {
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
