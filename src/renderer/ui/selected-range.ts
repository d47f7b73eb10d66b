/** Returns undefined if nothing is selected. The selection's own questions would lay out the page, which takes seconds. */
export function selectedRange(): Range | undefined {
  const selection = getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
  return range?.collapsed ? undefined : range;
}
