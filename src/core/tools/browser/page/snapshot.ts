import type { ElementRules } from '#shared/browser/element-rules';
import type { FoundElements } from './find-elements.ts';
import type { Sight } from './sight.ts';

export interface SnapshotEntry {
  ref: string;
  tag: string;
  rect: { x: number; y: number; width: number; height: number };
  inViewport: boolean;
  selector: string;
  role?: string;
  name?: string;
  text?: string;
  value?: string;
  disabled?: true;
  checked?: boolean;
  /** Of an option, a tab or a page number. */
  selected?: boolean;
  /** Of a menu, a list or a section. */
  expanded?: boolean;
  /** What a list shows as its choice, where `value` is a code or empty. */
  shown?: string;
  /** In the viewport, but under something else. */
  covered?: true;
  /** Only holds other listed elements. */
  container?: true;
  /** Text around the element, if its name alone doesn't tell what it belongs to. */
  near?: string;
  /** What the picture of a button without a name is called in the page, such as "icon-delete". */
  icon?: string;
  focused?: true;
}

export interface BrowserSnapshot {
  url: string;
  title: string;
  generation: number;
  elements: SnapshotEntry[];
  truncated: boolean;
}

/** Describes what a user can read or use. It runs in web pages, so it may use only its arguments and its own body. */
export function snapshotMain(limit: number, rules: ElementRules, sight: Sight, found: FoundElements): BrowserSnapshot {
  const { NATIVE_CONTROLS, CONTROLS, TEXT_FIELDS, isScripted, isCell, isReachable } = found;
  const refs = ((window as Window & { __zarnRefs?: Map<string, Element> }).__zarnRefs = new Map<string, Element>());

  const flagOf = (element: Element, name: string) => {
    const value = element.getAttribute(name);
    return value === null ? undefined : value !== 'false';
  };

  /** What a field shows, if that isn't its value. */
  function shownBy(element: Element, value: string): string | undefined {
    if (element.matches('select')) {
      const chosen = [...(element as HTMLSelectElement).selectedOptions];
      return chosen.map((option) => rules.collapse(option.textContent)).join('、');
    }
    if (!element.matches('[role=combobox]') || value) {
      return element.getAttribute('aria-valuetext') ?? element.getAttribute('aria-valuenow') ?? undefined;
    }
    let box: Element | null = element;
    const hasOtherFields = (around: Element) =>
      [...around.querySelectorAll(NATIVE_CONTROLS)].some((field) => !element.contains(field));
    for (let level = 0; level < 3 && box && !rules.collapse(box.textContent); level += 1) {
      box = box.parentElement;
      if (box && hasOtherFields(box)) return undefined;
    }
    return rules.collapse(box?.textContent).slice(0, 100);
  }

  /** Says which icon a button without a text shows. Only the names of its classes or of its file tell that. */
  function iconOf(element: Element): string {
    const parts = [element, ...element.querySelectorAll('*')];
    const picture = parts.find((part) => part.matches('img[src]:not([src^="data:"]), use'));
    const source = ['src', 'href', 'xlink:href'].map((name) => picture?.getAttribute(name)).find(Boolean);
    const classes = parts.findLast((part) => part.classList.length > 0)?.getAttribute('class');
    return rules.collapse(source?.split(/[/#]/).at(-1) || classes).slice(0, 40);
  }

  function describe(element: Element, ref: string): SnapshotEntry {
    const tag = rules.tagOf(element);
    const owner = found.ownerOf(element);
    const field = element as HTMLInputElement;
    const value = element.matches('input, textarea, select') && !rules.isPassword(element) ? field.value : '';
    const toggle = element.matches('input:is([type=checkbox], [type=radio])') ? field : sight.toggleShownBy(element);
    const isField = toggle === field || element.matches(TEXT_FIELDS);
    const options = tag === 'select' && [...(element as HTMLSelectElement).options];
    const content = options ? options.map((option) => option.textContent).join(' ') : rules.contentOf(element);
    const text = element.matches('input, textarea') ? value : rules.collapse(content).slice(0, 100);
    const place = sight.placeOf(element);
    // A day of a calendar has its date there.
    const title = isScripted(element) && element.getAttribute('title');
    const name = title || rules.accessibleNameOf(element, isField ? '' : text);
    const isButton = !isField && !toggle && (isScripted(element) || element.matches(CONTROLS));
    return {
      ref,
      tag,
      ...place,
      selector: rules.selectorOf(element),
      role: rules.roleOf(toggle ?? owner),
      name,
      icon: (isButton && !name && iconOf(element)) || undefined,
      focused: element === focused || undefined,
      text: (tag !== 'input' && text) || undefined,
      value: value || undefined,
      disabled: element.matches(':disabled') || flagOf(owner, 'aria-disabled') || undefined,
      checked: flagOf(owner, 'aria-checked') ?? toggle?.checked ?? flagOf(owner, 'aria-pressed'),
      selected: flagOf(owner, 'aria-selected') ?? flagOf(owner, 'aria-current'),
      expanded: tag === 'summary' ? (element.parentElement as HTMLDetailsElement).open : flagOf(owner, 'aria-expanded'),
      shown: shownBy(element, value) || undefined,
      container: found.isContainer(element) || undefined,
      covered: (place.inViewport && !isReachable(element)) || undefined,
    };
  }

  function textBefore(element: Element): string {
    const walker = element.ownerDocument.createTreeWalker(element.getRootNode(), NodeFilter.SHOW_TEXT);
    walker.currentNode = element;
    while (walker.previousNode()) {
      const text = rules.collapse(walker.currentNode.textContent);
      const parent = walker.currentNode.parentElement;
      if (text && parent?.checkVisibility() && !parent.matches('option')) return text;
    }
    return '';
  }

  /** Returns the text of the row or card that an element belongs to, given how many of its kind each part contains. */
  function textAround(element: Element, counts: Map<Element, number>): string {
    let part = element;
    const textOf = () => rules.collapse((part as HTMLElement).innerText ?? part.textContent);
    const isAlone = (at: Element | null) => at && counts.get(at) === 1 && !at.matches('body, html');
    // The only one of its kind has no others that would show where its row ends.
    const isOnly = Math.max(...counts.values()) === 1;
    while (isAlone(sight.parentOf(part)) && !(isOnly && textOf())) part = sight.parentOf(part)!;
    // Icons side by side have no text between them, but are in the same row.
    for (let at: Element | null = part; at && !at.matches('body, html') && !textOf(); at = sight.parentOf(at))
      part = at;
    return textOf();
  }

  /** In older pages, the text of a tick box or radio button just follows it. */
  function textAfter(element: Element): string {
    let next = element.nextSibling;
    while (next && !rules.collapse(next.textContent)) next = next.nextSibling;
    return (next as Element | null)?.matches?.(CONTROLS) ? '' : rules.collapse(next?.textContent);
  }

  /** Fields without a label and elements of which there are several, as in rows, are told apart by the text near them. */
  function addSurroundings(entries: SnapshotEntry[]): void {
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
        // Some lists are named by their choice.
        const isNamed = element.matches('[aria-label], [aria-labelledby]') && entry.name !== entry.text;
        const isLabelled = (element as HTMLInputElement).labels?.length || isNamed;
        const isUnclear = element.matches(TEXT_FIELDS) ? !isLabelled : kind.length > 1 || !entry.name;
        if (!isUnclear || isCell(element) || entry.role === 'gridcell' || entry.container) continue;
        const near = element.matches(TEXT_FIELDS)
          ? textBefore(element)
          : textAround(element, counts) || (entry.checked === undefined ? '' : textAfter(element));
        entry.near = (near !== entry.name && near.slice(0, 30)) || undefined;
      }
    }
  }

  const focused = sight.focused();
  const listed = found.elements;
  const isTruncated = listed.length > limit;
  if (isTruncated) {
    const rankOf = (element: Element) =>
      !sight.placeOf(element).inViewport || !isReachable(element) ? 2 : isCell(element) ? 1 : 0;
    const ranks = new Map(listed.map((element) => [element, rankOf(element)]));
    listed.sort((a, b) => ranks.get(a)! - ranks.get(b)!);
  }
  const elements = listed.slice(0, limit).map((element, index) => {
    const ref = `e${index + 1}`;
    refs.set(ref, element);
    return describe(element, ref);
  });
  addSurroundings(elements);
  return { url: location.href, title: document.title, generation: 0, elements, truncated: isTruncated };
}
