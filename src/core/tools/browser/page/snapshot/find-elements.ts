// These functions run in web pages, so each may use only its arguments and its own body.
import type { Looks } from './looks.ts';
import type { PageTools } from './page-tools.ts';

/** What tells that a user can read or use an element. */
type Sign =
  /** Its tag or an attribute. */
  | 'tag'
  /** Only the cursor, if the page's script makes it clickable. Also given to the heading of a submenu or branch. */
  | 'cursor'
  | 'cell'
  /** Only its place in a pop-up, as with the entries of an older system's list. */
  | 'popup';

export interface Found {
  /** By element, in the order of the page. */
  signs: Map<Element, Sign>;
  /** The headings of submenus and branches, with the element that has their role and state. */
  headings: Map<Element, Element>;
  /** Search dialogs and cards that have the role of a button, but contain fields. */
  boxes: Set<Element>;
  /** Whatever contains a found element. */
  around: Set<Element>;
  aroundFields: Set<Element>;
  /** The parents of fields that the page draws itself. */
  aroundDrawn: Set<Element | null>;
}

export function findElements({ rules, sight, selectors }: PageTools, looks: Looks): Found {
  const { NATIVE_CONTROLS, LEAVES, CONTROLS, TEXT_FIELDS } = selectors;
  const LISTED =
    'a[href], button, input, select, textarea, summary, label, h1, h2, h3, h4, [role], [onclick], [contenteditable], [tabindex]';
  const MESSAGES = '[role=alert], [role=status], [role=presentation], [role=none]';
  const ENTRIES = '[role^=menuitem], [role=treeitem]';
  const SUBENTRIES = `${ENTRIES}, [role=menu], [role=group]`;
  const signs = new Map<Element, Sign>();
  const headings = new Map<Element, Element>();
  const boxes = new Set<Element>();
  const around = new Set<Element>();
  const aroundFields = new Set<Element>();
  const aroundDrawn = new Set<Element | null>();
  /** They stand for their content. */
  const leaves = new Set<Element>();

  const hasOwnText = (element: Element) =>
    [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && rules.collapse(node.textContent));

  function signOf(element: Element): Sign | undefined {
    if (headings.has(element)) return 'cursor';
    if (element.matches(LISTED)) return 'tag';
    // The text field of an older editor is a whole frame.
    if (element.matches('body') && element.ownerDocument.designMode === 'on') return 'tag';
    if (looks.hasHandCursor(element) && !looks.hasHandCursor(sight.parentOf(element))) return 'cursor';
    if (element.matches('td, th')) return 'cell';
    return hasOwnText(element) && looks.popupAround(element) ? 'popup' : undefined;
  }

  /** Whether an element that was found already stands for this one. */
  function isRepresented(element: Element): boolean {
    const isControl = element.matches(CONTROLS);
    const isNative = element.matches(NATIVE_CONTROLS);
    for (let at = sight.parentOf(element); at; at = sight.parentOf(at)) {
      if ((leaves.has(at) && !isNative) || (signs.get(at) === 'cursor' && !isControl)) return true;
    }
    return false;
  }

  /** Returns the part of an entry that isn't one of its subentries. */
  const headingOf = (entry: Element) =>
    [...entry.children].find((child) => !child.matches(SUBENTRIES) && !child.querySelector(SUBENTRIES));

  function noteSurroundings(element: Element): void {
    const isField = element.matches(TEXT_FIELDS);
    if (element.matches(sight.DRAWN_FIELDS)) aroundDrawn.add(element.parentElement);
    for (let at = sight.parentOf(element); at; at = sight.parentOf(at)) {
      around.add(at);
      if (isField) aroundFields.add(at);
    }
  }

  for (const element of sight.elements()) {
    // The content of a closed <details> has a size, but fails this check.
    const sign = element.checkVisibility() ? signOf(element) : undefined;
    if (!sign || !looks.isVisible(element) || isRepresented(element)) continue;
    if (element.matches(MESSAGES) && !element.textContent.trim()) continue;
    if (sign === 'tag' || sign === 'cursor') {
      if (element.matches(ENTRIES) && element.querySelector(SUBENTRIES)) {
        const heading = headingOf(element);
        if (heading) {
          headings.set(heading, element);
          continue;
        }
      } else if (element.matches(LEAVES)) {
        (element.querySelector(TEXT_FIELDS) ? boxes : leaves).add(element);
      }
      noteSurroundings(element);
    }
    signs.set(element, sign);
  }
  return { signs, headings, boxes, around, aroundFields, aroundDrawn };
}
