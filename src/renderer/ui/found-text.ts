import type { ChatSearchHit } from '#shared/chat/search';

/** What a search has found. The letters around the match tell it from other places with the same words. */
export interface FoundText {
  before: string;
  match: string;
  after: string;
}

const HIGHLIGHT = 'found-text';

export function foundTextOf({ snippet, matchStart, matchLength }: ChatSearchHit): FoundText {
  const end = matchStart + matchLength;
  return {
    before: /[^\s…]{0,12}$/.exec(snippet.slice(0, matchStart))![0],
    match: snippet.slice(matchStart, end),
    after: /^[^\s…]{0,12}/.exec(snippet.slice(end))![0],
  };
}

/** Finds a text in the drawn elements. With `isAnywhere`, the letters around it may differ. */
export function findText(elements: Iterable<Element>, found: FoundText, isAnywhere: boolean): Range | undefined {
  const match = patternOf(found.match);
  const pattern = isAnywhere ? match : `(?<=${patternOf(found.before)})${match}(?=${patternOf(found.after)})`;
  for (const element of elements) {
    const nodes = textsIn(element);
    const place = new RegExp(pattern, 'i').exec(nodes.map(({ data }) => data).join(''));
    if (place) return rangeOf(nodes, place.index, place.index + place[0].length);
  }
  return undefined;
}

/** Marks the text until the user clicks somewhere. */
export function markFoundText(range: Range): void {
  CSS.highlights.set(HIGHLIGHT, new Highlight(range));
  document.addEventListener('pointerdown', () => CSS.highlights.delete(HIGHLIGHT), { once: true });
}

/**
 * The search folds white space, and the page has none between blocks. It also draws the numbers of list items without a
 * text.
 */
function patternOf(text: string): string {
  return text
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replace(/(?<!\S)\d+\\[.)] /g, '(?:$&)?')
    .replace(/\s+/g, '\\s*');
}

function textsIn(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: Text[] = [];
  while (walker.nextNode()) nodes.push(walker.currentNode as Text);
  return nodes;
}

function rangeOf(nodes: readonly Text[], start: number, end: number): Range {
  const range = document.createRange();
  let from = 0;
  for (const node of nodes) {
    const to = from + node.length;
    if (start >= from && start < to) range.setStart(node, start - from);
    if (end > from && end <= to) range.setEnd(node, end - from);
    from = to;
  }
  // The texts of a formula are beside what is drawn of it, and have no place on the page.
  const formulaOf = (node: Node) => node.parentElement?.closest('.katex');
  const [first, last] = [formulaOf(range.startContainer), formulaOf(range.endContainer)];
  if (first) range.setStartBefore(first);
  if (last) range.setEndAfter(last);
  return range;
}
