/**
 * Runs in the page. Returns a function that gives the focus and the selection back to where they are now, and tells whether
 * that is in a frame of another site, which has to do the same.
 */
function keepFocus(): () => boolean {
  const focused = () => {
    let found = document.activeElement as HTMLElement | null;
    for (;;) {
      const page = found?.shadowRoot ?? (found as HTMLIFrameElement | null)?.contentDocument;
      if (!page?.activeElement) return found;
      found = page.activeElement as HTMLElement;
    }
  };
  const element = focused();
  const selection = element?.ownerDocument.getSelection();
  // A text field keeps its own.
  const isSelected = !element?.matches('input, textarea') && selection?.rangeCount;
  const range = isSelected ? selection.getRangeAt(0).cloneRange() : undefined;
  return () => {
    element?.focus({ preventScroll: true });
    // If that element is gone, the text must not go into another one. An input method would still write at the selection.
    if (focused() !== element) {
      focused()?.ownerDocument.getSelection()?.removeAllRanges();
      focused()?.blur();
    }
    if (range) {
      selection?.removeAllRanges();
      selection?.addRange(range);
    }
    return focused()?.matches('iframe, frame') === true;
  };
}

/** Notes where the user is. Unless `hasMoved`, that is still where they were before the agent's earlier actions. */
export const keepFocusScript = (hasMoved: boolean) =>
  `window.__zarnReturnFocus ${hasMoved ? '=' : '??='} (${String(keepFocus)})()`;
export const RETURN_FOCUS = 'window.__zarnReturnFocus?.()';
