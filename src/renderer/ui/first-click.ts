import type { MouseEvent } from 'react';

/**
 * Handles a click, but not the second one of a double-click. For buttons whose place another one takes on a click, or
 * which then do the opposite.
 */
export function onFirstClick(action: () => void): (event: MouseEvent) => void {
  return ({ detail }) => {
    if (detail < 2) action();
  };
}
