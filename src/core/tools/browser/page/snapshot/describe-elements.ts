import type { Found } from './find-elements.ts';
import type { Looks } from './looks.ts';
import type { PageTools } from './page-tools.ts';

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
  /** What a field suggests to enter. */
  suggestions?: string;
  /** Why the browser refuses to send the field's value. */
  invalid?: string;
}

/** Returns a function that describes an element. It runs in web pages, so it may use only its arguments and its own body. */
export function createDescriber(
  { signs, headings, boxes, around }: Found,
  { rules, sight, selectors }: PageTools,
  looks: Looks,
) {
  const { CONTROLS, TEXT_FIELDS } = selectors;
  const focused = sight.focused();

  const flagOf = (element: Element, name: string) => {
    const value = element.getAttribute(name);
    return value === null ? undefined : value !== 'false';
  };

  /** A day of a calendar may contain both its date, which nothing else stands for, and a link. */
  function hasOwnText(cell: Element): boolean {
    const walker = cell.ownerDocument.createTreeWalker(cell, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      let at = walker.currentNode.parentElement;
      while (at && at !== cell && !signs.has(at)) at = at.parentElement;
      if (at === cell && rules.collapse(walker.currentNode.textContent)) return true;
    }
    return false;
  }

  /** Says which icon a button without a text shows. Only the names of its classes or of its file tell that. */
  function iconOf(element: Element): string {
    const parts = [element, ...element.querySelectorAll('*')];
    const picture = parts.find((part) => part.matches('img[src]:not([src^="data:"]), use'));
    const source = ['src', 'href', 'xlink:href'].map((name) => picture?.getAttribute(name)).find(Boolean);
    const classes = parts.findLast((part) => part.classList.length > 0)?.getAttribute('class');
    return rules.collapse(source?.split(/[/#]/).at(-1) || classes).slice(0, 40);
  }

  return (element: Element, ref: string): SnapshotEntry => {
    const tag = rules.tagOf(element);
    const isScripted = signs.get(element) === 'cursor';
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
    const title = isScripted && element.getAttribute('title');
    const name = title || rules.accessibleNameOf(element, isField ? '' : text);
    const isContainer = around.has(element) && !isScripted && (boxes.has(element) || !element.matches(CONTROLS));
    const isButton = !isField && !toggle && (isScripted || element.matches(CONTROLS));
    return {
      ref,
      tag,
      ...place,
      selector: rules.selectorOf(element),
      // It is listed only as the text field of an editor.
      role: tag === 'body' ? 'textbox' : rules.roleOf(toggle ?? owner),
      name,
      icon: (isButton && !name && iconOf(element)) || undefined,
      focused: element === focused || undefined,
      text: (tag !== 'input' && text) || undefined,
      value: value || undefined,
      disabled: element.matches(':disabled') || flagOf(owner, 'aria-disabled') || undefined,
      checked: flagOf(owner, 'aria-checked') ?? toggle?.checked ?? flagOf(owner, 'aria-pressed'),
      selected: flagOf(owner, 'aria-selected') ?? flagOf(owner, 'aria-current'),
      expanded: tag === 'summary' ? (element.parentElement as HTMLDetailsElement).open : flagOf(owner, 'aria-expanded'),
      shown: sight.shownBy(element) || undefined,
      container: (isContainer && !(element.matches('[role=gridcell]') && hasOwnText(element))) || undefined,
      suggestions:
        (element.matches('input[list]') &&
          [...(field.list?.options ?? [])]
            .map((option) => option.value)
            .join('、')
            .slice(0, 100)) ||
        undefined,
      invalid: (element.matches(':user-invalid') && field.validationMessage) || undefined,
      covered: (place.inViewport && !looks.isReachable(element)) || undefined,
    };
  };
}
