/** A table is recognised by its second line, which consists of "-", ":" and "|". */
const BEGUN_TABLE = /(?:^|\n)\| [^\n]*(?:\n[\s|:-]*)?$/;

/**
 * Closes unfinished inline markup at the end of streaming text. Otherwise asterisks, link URLs and the head of a
 * table would be visible as they are written until the rest arrives.
 */
export function withClosedMarks(words: string): string {
  const text = words.replace(BEGUN_TABLE, '').replace(/!?\[([^[\]]*)\]\([^()\n]*$/, '$1');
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
