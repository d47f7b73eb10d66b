import type { Found } from './find-elements.ts';
import type { Looks } from './looks.ts';
import type { PageTools } from './page-tools.ts';

/** Leaves out what another element stands for. It runs in web pages, so it may use only its arguments and its own body. */
export function chooseElements(found: Found, { sight, selectors }: PageTools, looks: Looks): Element[] {
  const { signs, headings, around, aroundFields, aroundDrawn } = found;

  /** Clickable items around a control with the same text. A page number, for example, is often a button in one. */
  const doubled = new Set<Element>();
  for (const element of signs.keys()) {
    if (!element.matches(selectors.CONTROLS)) continue;
    let at = element.parentElement;
    for (; at?.childElementCount === 1 && at.textContent === element.textContent; at = at.parentElement) {
      if (signs.get(at) === 'cursor' || at.matches('[tabindex]:not([role])')) doubled.add(at);
    }
  }

  /** Whether a pop-up has nothing else to use, and nothing found in it contains this text. */
  function isNeeded(text: Element): boolean {
    const popup = looks.popupAround(text);
    if (!popup || around.has(popup)) return false;
    let at: Element | null = text;
    while (at && at !== popup) {
      at = sight.parentOf(at);
      if (at && signs.has(at)) return false;
    }
    return true;
  }

  function isPartOfField(element: Element): boolean {
    return aroundFields.has(element) || aroundDrawn.has(element) || aroundDrawn.has(element.parentElement);
  }

  function isChosen(element: Element): boolean {
    const sign = signs.get(element);
    if (sign === 'popup') return isNeeded(element);
    if (doubled.has(element) && element.textContent.trim()) return false;
    if (sign === 'cell') return !around.has(element) && sight.placeOf(element).inViewport && looks.isReachable(element);
    return sign === 'tag' || headings.has(element) || !isPartOfField(element);
  }

  return [...signs.keys()].filter(isChosen);
}
