/**
 * Whether two texts that follow each other are apart on the screen, as in a card or in a table made of inline boxes. It
 * runs in web pages, so it may use only its arguments and its own body.
 */
export function standsApart(before: Text, after: Text): boolean {
  const GAP_PX = 4;
  const range = before.ownerDocument.createRange();
  function placeOf(text: Text, offset: number): DOMRect {
    range.setStart(text, offset);
    range.setEnd(text, offset + 1);
    return range.getBoundingClientRect();
  }
  const end = placeOf(before, before.data.trimEnd().length - 1);
  const start = placeOf(after, after.data.length - after.data.trimStart().length);
  if (!end.height || !start.height) return false;
  if (start.top < end.bottom && end.top < start.bottom) {
    return Math.max(start.left - end.right, end.left - start.right) >= GAP_PX;
  }
  /** A sentence goes on in the next line, but a box doesn't. */
  function isInBox(text: Text, other: Text): boolean {
    for (let at = text.parentElement; at && !at.contains(other); at = at.parentElement) {
      if (!/^(?:inline|contents)$/.test(getComputedStyle(at).display)) return true;
    }
    return false;
  }
  return isInBox(after, before) || isInBox(before, after);
}
