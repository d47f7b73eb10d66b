/** Returns the place of the caret, or the start of the selection. */
export function caretPlace(): Range | undefined {
  const selection = getSelection();
  if (!selection?.rangeCount) return undefined;
  const { startContainer, startOffset } = selection.getRangeAt(0);
  // Of a place in a shadow tree, this range names only the host.
  const host = startContainer.childNodes[startOffset];
  const root = host instanceof Element ? host.shadowRoot : null;
  const [start = selection.getRangeAt(0)] = root ? selection.getComposedRanges({ shadowRoots: [root] }) : [];
  const place = new Range();
  place.setStart(start.startContainer, start.startOffset);
  return place;
}

/** Returns undefined if nothing is selected. The selection's own questions would lay out the page, which takes seconds. */
export function selectedRange(): Range | undefined {
  const selection = getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
  return range?.collapsed ? undefined : range;
}
