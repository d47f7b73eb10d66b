/** Cuts to at most `length` code units, never inside a surrogate pair such as an emoji. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, '');
}
