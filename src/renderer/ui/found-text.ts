import { type ChatSearchHit, anyForm, wordPatterns } from '#shared/chat/search';

/** What a search has found. The letters around the match tell it from other places with the same words. */
export interface FoundText {
  before: string;
  match: string;
  after: string;
  /** Matches each word of the query, if the match isn't the whole query. */
  words?: RegExp;
}

const HIGHLIGHT = 'found-text';
/** A short word may be in a long answer thousands of times. */
const MAX_MARKED_WORDS = 200;

export function foundTextOf({ snippet, matchStart, matchLength }: ChatSearchHit, query: string): FoundText {
  const end = matchStart + matchLength;
  const match = snippet.slice(matchStart, end);
  const words = wordPatterns(query);
  return {
    before: /[^\s…]{0,12}$/.exec(snippet.slice(0, matchStart))![0],
    match,
    after: /^[^\s…]{0,12}/.exec(snippet.slice(end))![0],
    ...(!words.every((word) => word.test(match)) && {
      words: new RegExp(words.map(({ source }) => source).join('|'), 'gi'),
    }),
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

/** Marks the found place, and the words of the query in the elements, until the user clicks somewhere. */
export function markFoundText(range: Range, elements: Iterable<Element>, { words }: FoundText): void {
  const others = words ? [...elements].flatMap((element) => placesOf(words, element)) : [];
  CSS.highlights.set(HIGHLIGHT, new Highlight(range, ...others));
  document.addEventListener('pointerdown', () => CSS.highlights.delete(HIGHLIGHT), { once: true });
}

/**
 * The search folds white space, and the page has none between blocks. It also draws the numbers of list items without a
 * text, and raises the ordinary digits of exponents, also without the marks that the source of a formula has for it.
 */
function patternOf(text: string): string {
  return text
    .replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
    .replace(/(?<!\S)\d+\\[.)] /g, '(?:$&)?')
    .replace(/\s+/g, '\\s*')
    .replace(/_|\\[\^{}]/g, '$&?')
    .replace(/[²³¹\u2070-\u208b]/g, anyForm);
}

function placesOf(words: RegExp, element: Element): Range[] {
  const nodes = textsIn(element);
  const text = nodes.map(({ data }) => data).join('');
  const places = [...text.matchAll(words)].slice(0, MAX_MARKED_WORDS);
  return places.map(({ 0: word, index }) => rangeOf(nodes, index, index + word.length));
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
