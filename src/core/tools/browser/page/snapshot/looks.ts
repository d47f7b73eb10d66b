import type { Sight } from '../sight.ts';

export type Looks = ReturnType<typeof createLooks>;

/** Tells how elements look, and reads each style once. It runs in web pages, so it may use only its argument and body. */
export function createLooks(sight: Sight) {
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
    if (element.matches(sight.DRAWN_FIELDS) || sight.isKeyReceiver(element)) return hasSize(sight.faceOf(element));
    // A page that draws a list itself often keeps the real one, with a single pixel.
    const list = element.closest('select');
    if (list && list.clientWidth < 2) return false;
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
      const isAtEnd = element.parentElement?.matches('body') && zIndex === 'auto';
      const isOnTop = /absolute|fixed/.test(position) && (Number(zIndex) > 0 || isAtEnd);
      popups.set(element, isOnTop ? element : popupAround(sight.parentOf(element)));
    }
    return popups.get(element)!;
  }

  /** What is under something else, or scrolled out of its box, can't be used as it is. */
  const isReachable = (element: Element) => 'x' in sight.reach(element);

  return { isVisible, hasHandCursor, popupAround, isReachable };
}
