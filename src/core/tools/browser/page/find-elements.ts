import type { ElementRules } from '#shared/browser/element-rules';
import type { Sight } from './sight.ts';

export type FoundElements = ReturnType<typeof findElements>;

/** What tells that a user can read or use an element. */
type Kind =
  /** Its tag or an attribute. */
  | 'marked'
  /** Only the cursor: the page's script makes it clickable. Also the heading of a submenu or branch. */
  | 'scripted'
  | 'cell'
  /** Only its place in a pop-up, as with the items of an older system's list. */
  | 'popup-text';

/** Finds what a user can read or use. It runs in web pages, so it may use only its arguments and its own body. */
export function findElements(rules: ElementRules, sight: Sight) {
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

  /** In the order of the document. */
  const found = new Map<Element, Kind>();
  const leaves = new Set<Element>();
  /** Search dialogs and cards that have the role of a button, but contain fields. */
  const boxes = new Set<Element>();
  /** The headings of submenus and branches, with the element that has their role and state. */
  const headings = new Map<Element, Element>();
  /** Whatever contains a listed element, apart from cells. */
  const around = new Set<Element>();
  const aroundFields = new Set<Element>();
  /** The parents of fields that the page draws itself. */
  const aroundDrawn = new Set<Element | null>();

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

  function kindOf(element: Element): Kind | undefined {
    if (headings.has(element)) return 'scripted';
    if (element.matches(LISTED)) return 'marked';
    if (hasHandCursor(element) && !hasHandCursor(sight.parentOf(element))) return 'scripted';
    if (element.matches('td, th')) return 'cell';
    return hasOwnText(element) && popupAround(element) ? 'popup-text' : undefined;
  }

  /** Whether an element that is listed already stands for this one. */
  function isRepresented(element: Element): boolean {
    const isControl = element.matches(CONTROLS);
    const isNative = element.matches(NATIVE_CONTROLS);
    for (let at = sight.parentOf(element); at; at = sight.parentOf(at)) {
      if ((leaves.has(at) && !isNative) || (found.get(at) === 'scripted' && !isControl)) return true;
    }
    return false;
  }

  /** What is under something else, or scrolled out of its box, can't be used as it is. */
  const isReachable = (element: Element) => 'x' in sight.reach(element);

  /** Returns the part of a submenu or branch that names it, if it has one. */
  const headingOf = (element: Element) =>
    [...element.children].find((child) => !child.matches(SUBENTRIES) && !child.querySelector(SUBENTRIES));

  function noteSurroundings(element: Element): void {
    const isField = element.matches(TEXT_FIELDS);
    if (element.matches(sight.DRAWN_FIELDS)) aroundDrawn.add(element.parentElement);
    for (let at = sight.parentOf(element); at; at = sight.parentOf(at)) {
      around.add(at);
      if (isField) aroundFields.add(at);
    }
  }

  function collect(): void {
    for (const element of sight.elements()) {
      // The content of a closed <details> has a size, but fails this check.
      const kind = element.checkVisibility() ? kindOf(element) : undefined;
      if (!kind || !isVisible(element) || isRepresented(element)) continue;
      if (element.matches(MESSAGES) && !element.textContent.trim()) continue;
      if (kind !== 'popup-text') {
        if (element.matches(ENTRIES) && element.querySelector(SUBENTRIES)) {
          const heading = headingOf(element);
          if (heading) {
            headings.set(heading, element);
            continue;
          }
        } else if (element.matches(LEAVES)) {
          (element.querySelector(TEXT_FIELDS) ? boxes : leaves).add(element);
        }
        if (kind !== 'cell') noteSurroundings(element);
      }
      found.set(element, kind);
    }
  }

  /** Returns the items that only wrap a control, as that of a page number often does. */
  function findWrappers(): Set<Element> {
    const wrappers = new Set<Element>();
    for (const element of found.keys()) {
      if (!element.matches(CONTROLS)) continue;
      let at = element.parentElement;
      for (; at?.childElementCount === 1 && at.textContent === element.textContent; at = at.parentElement) {
        if (found.get(at) === 'scripted' || at.matches('[tabindex]:not([role])')) wrappers.add(at);
      }
    }
    return wrappers;
  }

  /** Whether a pop-up has nothing else to use, and nothing listed in it contains this text. */
  function isNeeded(text: Element): boolean {
    const popup = popupAround(text);
    if (!popup || around.has(popup)) return false;
    let at: Element | null = text;
    while (at && at !== popup) {
      at = sight.parentOf(at);
      if (at && found.has(at)) return false;
    }
    return true;
  }

  collect();
  const wrappers = findWrappers();
  const elements = [...found.keys()].filter((element) => {
    const kind = found.get(element);
    if (kind === 'popup-text') return isNeeded(element);
    if (wrappers.has(element) && element.textContent.trim()) return false;
    if (kind === 'cell') return !around.has(element) && sight.placeOf(element).inViewport && isReachable(element);
    const isPartOfField =
      aroundFields.has(element) || aroundDrawn.has(element) || aroundDrawn.has(element.parentElement);
    return kind !== 'scripted' || headings.has(element) || !isPartOfField;
  });

  return {
    elements,
    NATIVE_CONTROLS,
    CONTROLS,
    TEXT_FIELDS,
    isScripted: (element: Element) => found.get(element) === 'scripted',
    isCell: (element: Element) => found.get(element) === 'cell',
    isReachable,
    /** Whether it only holds other listed elements. */
    isContainer: (element: Element) =>
      around.has(element) && found.get(element) !== 'scripted' && (boxes.has(element) || !element.matches(CONTROLS)),
    /** The element with the role and state, which for a heading is its submenu or branch. */
    ownerOf: (element: Element) => headings.get(element) ?? element,
  };
}
