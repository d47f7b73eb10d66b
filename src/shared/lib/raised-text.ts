const SIGNS = '0123456789+-−';
const FORMS = { sup: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻', sub: '₀₁₂₃₄₅₆₇₈₉₊₋₋' };

/** Where a part of a text starts and ends. */
export type TextRange = readonly [start: number, end: number];

/** Writes digits as plain text that keeps their position: 10 to the power of 5 becomes "10⁵", not "105". */
export function raisedText(text: string, position: keyof typeof FORMS): string {
  return text.replace(/[\d+\-−]/g, (sign) => FORMS[position][SIGNS.indexOf(sign)]!);
}

/** Writes the text as it looks if some of its parts are raised. */
export function withRaisedParts(text: string, raised: readonly TextRange[] = []): string {
  let shown = text;
  for (const [start, end] of raised)
    shown = shown.slice(0, start) + raisedText(shown.slice(start, end), 'sup') + shown.slice(end);
  return shown;
}
