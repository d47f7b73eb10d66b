export type Refs = ReturnType<typeof createRefs>;

/**
 * Knows the elements that the agent can name. Pages that number their rows show another record in the same elements
 * after a list has changed, so a ref also remembers the text of its row. It runs in web pages, so it may use only its own
 * body.
 */
export function createRefs() {
  interface Entry {
    element: Element;
    row: Element | null;
    text: string;
  }
  const page = window as Window & { __zarnRefs?: Map<string, Entry> };
  const known = (page.__zarnRefs ??= new Map());
  /** Their own text is what was entered. */
  const FIELDS = 'input, textarea, select, [contenteditable], [role=textbox], [role=combobox], [role=listbox], iframe';
  const textOf = (row: Element | null) => (row?.textContent ?? '').replace(/\s+/g, ' ').trim();

  return {
    clear: () => known.clear(),

    /** `around` is the part of the page that tells what the element belongs to, if it isn't in a row. */
    set(ref: string, element: Element, around?: Element): void {
      const label = (element as HTMLInputElement).labels?.[0];
      const own = element.matches(FIELDS) ? null : element;
      const row = element.closest('tr, li, [role=row], [role=listitem]') ?? around ?? label ?? own;
      known.set(ref, { element, row, text: textOf(row) });
    },

    /** Returns undefined if the element is gone. */
    get(ref: string): Element | undefined {
      const element = known.get(ref)?.element;
      return element?.isConnected ? element : undefined;
    },

    /** Returns the new text of the element's row if it has changed. */
    changeOf(ref: string): string | undefined {
      const { row = null, text = '' } = known.get(ref) ?? {};
      const now = textOf(row);
      return now === text ? undefined : now.slice(0, 60);
    },

    /** Call after the agent has filled in a field, which may change a total in the same row. */
    keepRowOf(ref: string): void {
      const row = known.get(ref)?.row;
      for (const entry of known.values()) if (row && entry.row === row) entry.text = textOf(row);
    },
  };
}
