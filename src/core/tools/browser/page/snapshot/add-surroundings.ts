import type { SnapshotEntry } from './describe-elements.ts';
import type { Found } from './find-elements.ts';
import type { PageTools } from './page-tools.ts';

/**
 * Fields without a label and elements of which there are several, as in rows, are told apart by the text near them. It
 * runs in web pages, so it may use only its arguments and its own body.
 */
export function addSurroundings(
  entries: SnapshotEntry[],
  refs: Map<string, Element>,
  { signs }: Found,
  { rules, sight, selectors }: PageTools,
): void {
  const { CONTROLS, TEXT_FIELDS } = selectors;

  function textBefore(element: Element, container = element.getRootNode()): string {
    const walker = element.ownerDocument.createTreeWalker(container, NodeFilter.SHOW_TEXT);
    walker.currentNode = element;
    while (walker.previousNode()) {
      const text = rules.collapse(walker.currentNode.textContent);
      const parent = walker.currentNode.parentElement;
      if (text && parent?.checkVisibility() && !parent.matches('option')) return text;
    }
    return '';
  }

  const textOf = (part: Element) => rules.collapse(sight.textOf(part));

  /** In a table, the text before a field may belong to another column, or to the row above. */
  function textAtField(element: Element): string {
    const cell = element.closest('td');
    const title = cell?.closest('table')?.rows[0]?.cells[cell.cellIndex];
    if (!cell || !title?.matches('th')) return textBefore(element);
    return `${textOf(title)} ${textBefore(element, cell.parentNode!)}`.trim();
  }

  /** Returns the row or card that an element belongs to, given how many of its kind each part contains. */
  function partAround(element: Element, counts: Map<Element, number>): Element {
    let part = element;
    const isAlone = (at: Element | null) => at && counts.get(at) === 1 && !at.matches('body, html');
    // The only one of its kind has no others that would show where its row ends.
    const isOnly = Math.max(...counts.values()) === 1;
    while (isAlone(sight.parentOf(part)) && !(isOnly && textOf(part))) part = sight.parentOf(part)!;
    // Icons side by side have no text between them, but are in the same row.
    for (let at: Element | null = part; at && !at.matches('body, html') && !textOf(part); at = sight.parentOf(at))
      part = at;
    return part;
  }

  /** In older pages, the text of a tick box or radio button just follows it. */
  function textAfter(element: Element): string {
    let next = element.nextSibling;
    while (next && !rules.collapse(next.textContent)) next = next.nextSibling;
    return (next as Element | null)?.matches?.(CONTROLS) ? '' : rules.collapse(next?.textContent);
  }

  /** `alike` is the number of entries with the same role and name. */
  function isClear(entry: SnapshotEntry, element: Element, alike: number): boolean {
    if (signs.get(element) === 'cell' || entry.role === 'gridcell' || entry.container) return true;
    if (!element.matches(TEXT_FIELDS)) return alike === 1 && Boolean(entry.name);
    // Some lists are named by their choice.
    const isNamed = element.matches('[aria-label], [aria-labelledby]') && entry.name !== entry.text;
    return isNamed || Boolean((element as HTMLInputElement).labels?.length);
  }

  const kinds = new Map<string, SnapshotEntry[]>();
  for (const entry of entries) {
    const kind = [entry.role ?? entry.tag, entry.name].join();
    kinds.set(kind, [...(kinds.get(kind) ?? []), entry]);
  }
  for (const kind of kinds.values()) {
    const counts = new Map<Element, number>();
    for (const { ref } of kind) {
      let at: Element | null = refs.get(ref)!;
      for (; at; at = sight.parentOf(at)) counts.set(at, (counts.get(at) ?? 0) + 1);
    }
    for (const entry of kind) {
      const element = refs.get(entry.ref)!;
      const title = rules.collapse(element.getAttribute('title'));
      entry.near = (title !== entry.name && title !== entry.text && title.slice(0, 100)) || undefined;
      if (isClear(entry, element, kind.length)) continue;
      const part = partAround(element, counts);
      // What is around an editor is its own text, which changes.
      const isCode = sight.isKeyReceiver(element);
      if (kind.length > 1 && !isCode && !(element as HTMLElement).isContentEditable)
        sight.refs.set(entry.ref, element, part);
      const after = entry.checked === undefined ? '' : textAfter(element);
      const isShared = counts.get(part)! > 1;
      const around = isCode ? sight.faceOf(element) : part;
      const isField = element.matches(TEXT_FIELDS) && !isCode;
      const near = isField ? textAtField(element) : (isShared && after) || textOf(around) || after;
      entry.near ??= (near !== entry.name && near.slice(0, 30)) || undefined;
    }
  }
}
