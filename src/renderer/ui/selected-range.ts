/**
 * Returns what is selected, or the caret's place. For a place in a shadow tree, the selection's own range names only the
 * tree's host.
 */
export function wholeRange(): AbstractRange | undefined {
  const selection = getSelection();
  if (!selection?.rangeCount) return undefined;
  const range = selection.getRangeAt(0);
  const host = range.startContainer.childNodes[range.startOffset];
  const root = host instanceof Element ? host.shadowRoot : null;
  return root ? selection.getComposedRanges({ shadowRoots: [root] })[0] : range;
}

/** Returns undefined if nothing is selected. The selection's own questions would lay out the page, which takes seconds. */
export function selectedRange(): Range | undefined {
  const selection = getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
  return range?.collapsed ? undefined : range;
}
