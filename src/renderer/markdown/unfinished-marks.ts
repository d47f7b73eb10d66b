/**
 * Closes unfinished inline markup at the end of streaming text. Otherwise asterisks and link URLs would be visible
 * until their closing delimiter arrives.
 */
export function withClosedMarks(words: string): string {
  const text = words.replace(/!?\[([^[\]]*)\]\((?:[^()\s]*|[a-z]:\\[^()\n]*)$/i, '$1');
  const mark = ['`', '**'].find((each) => isOpen(text, each));
  // A trailing "*" may be the first half of "**".
  if (!mark) return text.replace(/(?<!\*)\*$/, '');
  const begun = text.replace(/[*`\s]+$/, '');
  return isOpen(begun, mark) ? begun + mark : begun;
}

function isOpen(text: string, mark: string): boolean {
  const line = text.slice(text.lastIndexOf('\n') + 1).replace(/`[^`]*`/g, '');
  return line.split(mark).length % 2 === 0;
}
