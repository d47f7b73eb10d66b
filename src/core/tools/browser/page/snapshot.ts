import type { ElementRules } from '#shared/browser/element-rules';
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

/** Lists what a user can read or use. It runs in web pages, so it may use only its arguments and its own body. */
export function snapshotMain(limit: number, rules: ElementRules, sight: Sight): BrowserSnapshot {
  const LISTED =
    'a[href], button, input, select, textarea, summary, label, h1, h2, h3, h4, [role], [onclick], [contenteditable], [tabindex]';
  const NATIVE_CONTROLS = 'input, select, textarea, button';
  // Only these stand for their content. A container such as a landmark must not hide the controls inside it.
  const LEAVES = `button, a[href], summary, [role=button], [role=link], [role=tab], [role=option], [role^=menuitem],
    [role=checkbox], [role=radio], [role=switch]`;
  const CONTROLS = `${NATIVE_CONTROLS}, ${LEAVES}, a, [role=treeitem], [role=combobox], [onclick], [contenteditable]`;
  const TEXT_FIELDS = `textarea, select, [role=combobox], input:not([type=checkbox], [type=radio], [type=file],
    [type=button], [type=submit], [type=reset], [type=hidden])`;
  const MESSAGES = '[role=alert], [role=status], [role=presentation], [role=none]';
  const ENTRIES = '[role^=menuitem], [role=treeitem]';
  const SUBENTRIES = `${ENTRIES}, [role=menu], [role=group]`;
  const refs = ((window as Window & { __zarnRefs?: Map<string, Element> }).__zarnRefs = new Map<string, Element>());

  const hidden = new Map<Element, boolean>();
  function isHidden(element: Element | null): boolean {
    if (!element) return false;
    if (!hidden.has(element)) {
      const { display, visibility } = getComputedStyle(element);
      const isOff = display === 'none' || visibility === 'hidden' || element.getAttribute('aria-hidden') === 'true';
      hidden.set(element, isOff || isHidden(sight.parentOf(element)));
    }
    return hidden.get(element)!;
  }

  function hasSize(element: Element): boolean {
    const { width, height } = element.getBoundingClientRect();
    return width >= 1 && height >= 1;
  }

  function isVisible(element: Element): boolean {
    if (isHidden(element)) return false;
    if (element.matches(sight.DRAWN_FIELDS)) return hasSize(sight.faceOf(element));
    return hasSize(element) && getComputedStyle(element).opacity !== '0';
  }

  const handCursors = new Map<Element, boolean>();
  function hasHandCursor(element: Element | null): boolean {
    if (!element) return false;
    if (!handCursors.has(element)) handCursors.set(element, getComputedStyle(element).cursor === 'pointer');
    return handCursors.get(element)!;
  }

  const popups = new Map<Element, Element | null>();
  /** The box around an element that lies over the rest of the page, such as an opened list. */
  function popupAround(element: Element | null): Element | null {
    if (!element) return null;
    if (!popups.has(element)) {
      const { position, zIndex } = getComputedStyle(element);
      const isOnTop = /absolute|fixed/.test(position) && Number(zIndex) > 0;
      popups.set(element, isOnTop ? element : popupAround(sight.parentOf(element)));
    }
    return popups.get(element)!;
  }

  const hasOwnText = (element: Element) =>
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && rules.collapse(node.textContent));

  const leaves = new Set<Element>();
  /** Search dialogs and cards that have the role of a button, but contain fields. */
  const boxes = new Set<Element>();
  /** Elements that are clickable only by the page's script, which shows in nothing but the cursor. */
  const scripted = new Set<Element>();
  /** The headings of submenus and branches, with the element that has their role and state. */
  const headings = new Map<Element, Element>();
  const cells = new Set<Element>();
  /** Texts in a pop-up. Those of an older system's list show by nothing that they can be clicked. */
  const popupTexts = new Set<Element>();
  /** Whatever contains a listed element. */
  const around = new Set<Element>();

  /** Whether an element that is listed already stands for this one. */
  function isRepresented(element: Element): boolean {
    const isControl = element.matches(CONTROLS);
    const isNative = element.matches(NATIVE_CONTROLS);
    for (let at = sight.parentOf(element); at; at = sight.parentOf(at)) {
      if ((leaves.has(at) && !isNative) || (scripted.has(at) && !isControl)) return true;
    }
    return false;
  }

  /** What is under something else, or scrolled out of its box, can't be used as it is. */
  const isReachable = (element: Element) => 'x' in sight.reach(element);

  function findElements(): Element[] {
    const found: Element[] = [];
    const aroundFields = new Set<Element>();
    const drawn = new Set<Element | null>();
    for (const element of sight.elements()) {
      // The content of a closed <details> has a size, but fails this check.
      if (!element.checkVisibility()) continue;
      const isListed = element.matches(LISTED) || headings.has(element);
      const isScripted = !isListed && hasHandCursor(element) && !hasHandCursor(sight.parentOf(element));
      const isCell = !isListed && !isScripted && element.matches('td, th');
      const isPopupText = !(isListed || isScripted || isCell) && hasOwnText(element) && popupAround(element) !== null;
      const isFound = isListed || isScripted || isCell || isPopupText;
      if (!isFound || !isVisible(element) || isRepresented(element)) continue;
      if (element.matches(MESSAGES) && !element.textContent.trim()) continue;
      if (isPopupText) {
        popupTexts.add(element);
        found.push(element);
        continue;
      }
      if (element.matches(ENTRIES) && element.querySelector(SUBENTRIES)) {
        const heading = [...element.children].find(
          (child) => !child.matches(SUBENTRIES) && !child.querySelector(SUBENTRIES),
        );
        if (heading) {
          headings.set(heading, element);
          continue;
        }
      } else if (element.matches(LEAVES)) (element.querySelector(TEXT_FIELDS) ? boxes : leaves).add(element);
      if (isScripted || headings.has(element)) scripted.add(element);
      if (isCell) cells.add(element);
      found.push(element);
      const isField = element.matches(TEXT_FIELDS);
      if (element.matches(sight.DRAWN_FIELDS)) drawn.add(element.parentElement);
      for (let at = sight.parentOf(element); at && !isCell; at = sight.parentOf(at)) {
        around.add(at);
        if (isField) aroundFields.add(at);
      }
    }
    // A page number, for example, is often a button in a clickable item.
    const doubled = new Set<Element>();
    for (const element of found) {
      if (!element.matches(CONTROLS)) continue;
      let at = element.parentElement;
      for (; at?.childElementCount === 1 && at.textContent === element.textContent; at = at.parentElement) {
        if (scripted.has(at) || at.matches('[tabindex]:not([role])')) doubled.add(at);
      }
    }
    const all = new Set(found);
    /** Whether a pop-up has nothing else to use, and nothing listed in it contains this text. */
    function isNeeded(text: Element): boolean {
      const popup = popupAround(text);
      if (!popup || around.has(popup)) return false;
      let at: Element | null = text;
      while (at && at !== popup) {
        at = sight.parentOf(at);
        if (at && all.has(at)) return false;
      }
      return true;
    }
    return found.filter((element) => {
      if (popupTexts.has(element)) return isNeeded(element);
      if (doubled.has(element) && element.textContent.trim()) return false;
      if (cells.has(element)) return !around.has(element) && sight.placeOf(element).inViewport && isReachable(element);
      const isPartOfField = aroundFields.has(element) || drawn.has(element) || drawn.has(element.parentElement);
      return !scripted.has(element) || headings.has(element) || !isPartOfField;
    });
  }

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
    const owner = headings.get(element) ?? element;
    const field = element as HTMLInputElement;
    const value = element.matches('input, textarea, select') && !rules.isPassword(element) ? field.value : '';
    const toggle = element.matches('input:is([type=checkbox], [type=radio])') ? field : sight.toggleShownBy(element);
    const isField = toggle === field || element.matches(TEXT_FIELDS);
    const options = tag === 'select' && [...(element as HTMLSelectElement).options];
    const content = options ? options.map((option) => option.textContent).join(' ') : rules.contentOf(element);
    const text = element.matches('input, textarea') ? value : rules.collapse(content).slice(0, 100);
    const place = sight.placeOf(element);
    // A day of a calendar has its date there.
    const title = scripted.has(element) && element.getAttribute('title');
    const name = title || rules.accessibleNameOf(element, isField ? '' : text);
    const isButton = !isField && !toggle && (scripted.has(element) || element.matches(CONTROLS));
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
      container:
        (around.has(element) && !scripted.has(element) && (boxes.has(element) || !element.matches(CONTROLS))) ||
        undefined,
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
        if (!isUnclear || cells.has(element) || entry.role === 'gridcell' || entry.container) continue;
        const near = element.matches(TEXT_FIELDS)
          ? textBefore(element)
          : textAround(element, counts) || (entry.checked === undefined ? '' : textAfter(element));
        entry.near = (near !== entry.name && near.slice(0, 30)) || undefined;
      }
    }
  }

  const focused = sight.focused();
  const found = findElements();
  const isTruncated = found.length > limit;
  if (isTruncated) {
    const rankOf = (element: Element) =>
      !sight.placeOf(element).inViewport || !isReachable(element) ? 2 : cells.has(element) ? 1 : 0;
    const ranks = new Map(found.map((element) => [element, rankOf(element)]));
    found.sort((a, b) => ranks.get(a)! - ranks.get(b)!);
  }
  const elements = found.slice(0, limit).map((element, index) => {
    const ref = `e${index + 1}`;
    refs.set(ref, element);
    return describe(element, ref);
  });
  addSurroundings(elements);
  return { url: location.href, title: document.title, generation: 0, elements, truncated: isTruncated };
}
