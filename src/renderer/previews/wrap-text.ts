/** A word with the punctuation and blanks behind it. Chinese text can break between any two characters. */
const WORD = /(?:[\u2e80-\uffff]|[^\s\u2e80-\uffff]+)[、。，．：；！？）》」』】”’%]*\s*/g;

export const wordsOf = (text: string): string[] => text.match(WORD) ?? [];

/** Breaks a text into lines that are no wider than `width`. The last one holds whatever is left. */
export function wrapText(text: string, width: number, widthOf: (text: string) => number, maxLines = Infinity) {
  const lines: string[] = [];
  for (const word of wordsOf(text)) {
    const longer = (lines.at(-1) ?? '') + word;
    const isFull = lines.length > 0 && lines.length < maxLines && widthOf(longer.trimEnd()) > width;
    if (isFull) lines.push(word);
    else lines[Math.max(0, lines.length - 1)] = longer;
  }
  return lines.map((line) => line.trimEnd());
}
