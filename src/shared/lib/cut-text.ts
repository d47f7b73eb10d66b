/** Cuts to at most `length` code units, never inside a surrogate pair such as an emoji. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, '');
}

/**
 * Cuts to the width of at most `length` Chinese characters. Letters of alphabets are half as wide, and their words stay
 * whole if that leaves more than half.
 */
export function cutToWidth(text: string, length: number): string {
  let width = 0;
  let start = '';
  for (const character of text) {
    width += character < '\u2e80' ? 0.5 : 1;
    if (width > length) {
      const whole = /\p{Alphabetic}/u.test(character) && character < '\u2e80' ? start.replace(/\s+\S*$/, '') : start;
      return (whole.length > start.length / 2 ? whole : start).trimEnd();
    }
    start += character;
  }
  return text;
}
