const SIGNS = '0123456789+-−';
const FORMS = { sup: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻', sub: '₀₁₂₃₄₅₆₇₈₉₊₋₋' };

/** Writes digits as plain text that keeps their position: 10 to the power of 5 becomes "10⁵", not "105". */
export function raisedText(text: string, position: keyof typeof FORMS): string {
  return text.replace(/[\d+\-−]/g, (sign) => FORMS[position][SIGNS.indexOf(sign)]!);
}
