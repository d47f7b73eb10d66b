/**
 * The last words of a text that still grows, with the ends of their marks: bold words would stand between asterisks
 * until their end has come, and an address behind its link.
 */
export function withClosedMarks(words: string): string {
  const text = words.replace(/!?\[([^[\]]*)\]\([^()\s]*$/, '$1');
  const mark = ['`', '**'].find((each) => isOpen(text, each));
  // Half a mark may have come.
  if (!mark) return text.replace(/(?<!\*)\*$/, '');
  const begun = text.replace(/[*`\s]+$/, '');
  return isOpen(begun, mark) ? begun + mark : begun;
}

function isOpen(text: string, mark: string): boolean {
  const line = text.slice(text.lastIndexOf('\n') + 1).replace(/`[^`]*`/g, '');
  return line.split(mark).length % 2 === 0;
}
