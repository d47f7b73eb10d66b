// These functions run in web pages, so each may use only its arguments and its own body.
import type { ResolvedRef } from './controls.ts';
import type { Sight } from './sight.ts';

type PressedPage = Window & { __zarnPress?: () => boolean };

/**
 * The page may still move between the measurement of an element and the next press. If the press would hit something
 * else, it is stopped before the page notices it.
 */
export function guardPress<T extends ResolvedRef>(found: T, ref: string, presses: number, sight: Sight): T {
  const element = sight.refs.get(ref);
  const measured = 'x' in found && sight.topmostAt(found);
  if (!element || !measured) return found;
  const view = element.ownerDocument.defaultView!;
  const TYPES = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'dblclick'];
  const results: boolean[] = [];
  const path: Element[] = [];
  for (let at: Element | null = measured; at; at = sight.parentOf(at)) path.push(at);

  const indexOf = (part: Element) => [...(part.parentElement?.children ?? [])].indexOf(part);
  const isAlike = (old: Element, now: Element) =>
    old.tagName === now.tagName &&
    old.textContent === now.textContent &&
    old.childElementCount === now.childElementCount &&
    (!old.parentElement || indexOf(old) === indexOf(now));

  /** Some pages replace what the pointer moves over with the same again. */
  function isRedrawn(hit: Element): boolean {
    let now: Element | null = hit;
    for (const old of path) {
      if (now === old) return true;
      if (!now || old.isConnected || !isAlike(old, now)) return false;
      now = sight.parentOf(now);
    }
    return false;
  }

  const isNamed = (hit: Element) =>
    isRedrawn(hit) ||
    (sight.belongsTo(hit, element) && sight.innerControl(hit, element) === sight.innerControl(measured, element));
  const stop = () => TYPES.forEach((type) => view.removeEventListener(type, check, true));
  function check(event: Event): void {
    if (event.type === 'pointerdown') results.push(isNamed(event.composedPath()[0] as Element));
    if (results.at(-1) === false) {
      event.stopImmediatePropagation();
      // Cancelled, the first event would take the focus all the same.
      if (event.type !== 'pointerdown') event.preventDefault();
    }
    // A click doesn't always follow.
    if (event.type === 'mouseup' && results.length === presses) setTimeout(stop);
  }
  (window as PressedPage).__zarnPress?.();
  TYPES.forEach((type) => view.addEventListener(type, check, true));
  // If the press doesn't come after all, the user's next one must not be taken for it.
  setTimeout(stop, 1000);
  (window as PressedPage).__zarnPress = () => {
    stop();
    return results.length === 0 || results.includes(true);
  };
  return found;
}

/** Whether the press has hit what it was meant for. */
export function endPress(): boolean {
  return (window as PressedPage).__zarnPress?.() ?? true;
}
