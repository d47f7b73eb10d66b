/** The displayed line of reasoning, and the offset in the text at which it ends. */
export interface ThinkingWindow {
  line: string;
  shownLength: number;
}

/** Upper bound on the characters that fit in one line. */
const LONGEST_LINE = 300;
const NEARLY_FULL = 0.9;

/** Returns the next line of streaming reasoning, or undefined until there is enough text to fill one. */
export function nextThinkingWindow(
  text: string,
  shownLength: number,
  lineWidth: number,
  measure: (text: string) => number,
): ThinkingWindow | undefined {
  const from = text.length < shownLength ? 0 : shownLength;
  const rest = text.slice(from, from + LONGEST_LINE);
  const pending = rest.replace(/^[\s\p{P}]+/u, '');
  if (measure(pending) < lineWidth * NEARLY_FULL) return undefined;
  const length = fittingLength(pending, lineWidth, measure);
  return { line: pending.slice(0, length), shownLength: from + rest.length - pending.length + length };
}

function fittingLength(text: string, width: number, measure: (text: string) => number): number {
  let low = 1;
  let high = text.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (measure(text.slice(0, middle)) <= width) low = middle;
    else high = middle - 1;
  }
  return low;
}
