export type Refs = ReturnType<typeof createRefs>;

/**
 * Knows the elements that the agent can name. Pages that number their rows show another record in the same elements
 * after a list has changed, so a ref also remembers what tells its row from the others. It runs in web pages, so it may
 * use only its own body.
 */
export function createRefs() {
  interface Entry {
    element: Element;
    row: Element | null;
    signs: string[];
  }
  const page = window as Window & { __zarnRefs?: Map<string, Entry> };
  const isFirst = !page.__zarnRefs;
  const known = (page.__zarnRefs ??= new Map());
  /** Their own text is what was entered, or what the next click does, such as "展开" and then "收起". */
  const CHANGING =
    'input, textarea, select, [contenteditable], [role=textbox], [role=combobox], [role=listbox], iframe, ' +
    'button, [role=button], a:not([href])';
  const PICKED = 'u';
  /** For each list, in how many of its rows a word is. */
  const lists = new Map<Element, Map<string, number>>();

  /** Leaves out the seconds of a time that runs. */
  function textsOf(row: Element | null): string[] {
    const texts: string[] = [];
    const walker = row?.ownerDocument.createTreeWalker(row, NodeFilter.SHOW_TEXT);
    while (walker?.nextNode()) texts.push((walker.currentNode.textContent ?? '').replace(/\s+/g, ' ').trim());
    return texts.filter(Boolean).map((text) => text.replace(/\d+:\d\d:\d\d|\d+(?= ?(?:秒|s\b))/g, '…'));
  }

  const wordsOf = (texts: string[]) => new Set(texts.map((text) => text.replace(/\P{L}+/gu, '')).filter(Boolean));

  function countWords(list: Element): Map<string, number> {
    const counts = lists.get(list) ?? new Map<string, number>();
    if (!lists.has(list)) {
      lists.set(list, counts);
      for (const row of list.children)
        for (const word of wordsOf(textsOf(row))) counts.set(word, (counts.get(word) ?? 0) + 1);
    }
    return counts;
  }

  /** The words that no other row has, because a price or a counter may change. Without such words, all texts. */
  function signsOf(row: Element | null): string[] {
    const texts = textsOf(row);
    const list = row?.parentElement;
    if (!list || list.children.length === 1) return texts;
    const counts = countWords(list);
    const own = [...wordsOf(texts)].filter((word) => counts.get(word) === 1);
    return own.length > 0 ? own : texts;
  }

  const refs = {
    /** What the user has picked keeps its ref until the document is replaced. */
    clear(): void {
      for (const ref of known.keys()) if (!ref.startsWith(PICKED)) known.delete(ref);
    },

    /** `around` is the part of the page that tells what the element belongs to, if it isn't in a row. */
    set(ref: string, element: Element, around?: Element): void {
      const label = (element as HTMLInputElement).labels?.[0];
      const own = element.matches(CHANGING) ? null : element;
      const row = element.closest('tr, li, [role=row], [role=listitem]') ?? around ?? label ?? own;
      known.set(ref, { element, row, signs: signsOf(row) });
    },

    /** The time in the ref tells it from those of an earlier document. */
    setPicked(element: Element): string {
      const ref = PICKED + Date.now().toString(36);
      refs.set(ref, element);
      return ref;
    },

    /** Returns undefined if the element is gone. */
    get(ref: string): Element | undefined {
      const element = known.get(ref)?.element;
      return element?.isConnected ? element : undefined;
    },

    /** Returns the new text of the element's row if it shows another record. */
    changeOf(ref: string): string | undefined {
      const { row = null, signs = [] } = known.get(ref) ?? {};
      const texts = textsOf(row);
      const now = new Set([...texts, ...wordsOf(texts)]);
      return signs.every((sign: string) => now.has(sign)) ? undefined : texts.join(' ').slice(0, 60);
    },

    /** Call after the agent has filled in a field, which may change a total in the same row. */
    keepRowOf(ref: string): void {
      const row = known.get(ref)?.row;
      for (const entry of known.values()) if (row && entry.row === row) entry.signs = signsOf(row);
    },
  };
  // The browser may bring the document back when the agent already knows another one by the same refs.
  if (isFirst) addEventListener('pagehide', refs.clear);
  return refs;
}
