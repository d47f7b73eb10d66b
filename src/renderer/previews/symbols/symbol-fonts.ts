import { codePoint } from 'dingbat-to-unicode';

const SYMBOL_FONT = /^\s*["']?(Symbol|Wingdings(?: [23])?|Webdings)["']?\s*(?:,|$)/i;
/** Symbol fonts keep their characters here, at an offset from their codes. */
const PRIVATE_USE_START = 0xf000;

/** Symbols that few fonts have, each followed by a similar one that most have. */
const SIMILAR = new Map(
  '🞏□ 🞎□ 🞐❏ ⬩◆ ⬝▪ ⭘○ 🞆○ 🞈○ 🞊◉ 🞋◎ ⮚➢ ⮊➲ 🞂▶ 🞀◀ 🗸✓ 🗴✗ 🗶✗ 🗵☒ 🗷☒ 🗹☑ 🖂✉ 🕿☎ 🡨← 🡪→ 🡩↑ 🡫↓ 🡬↖ 🡭↗ 🡯↙ 🡮↘ 🡸← 🡺➔ 🡹↑ 🡻↓'
    .split(' ')
    .map((pair) => Array.from(pair) as [string, string]),
);

/** Replaces the codes of a symbol font by the Unicode characters that they show. */
export function symbolText(text: string, font: string): string {
  return Array.from(text, (character) => {
    const code = character.codePointAt(0)!;
    const symbol = codePoint(font, code >= PRIVATE_USE_START ? code - PRIVATE_USE_START : code)?.string;
    return symbol ? (SIMILAR.get(symbol) ?? symbol) : character;
  }).join('');
}

const missing = new Map<string, boolean>();

/** A missing font leaves the text as wide as in the fallback font. */
function isMissing(font: string): boolean {
  if (!missing.has(font)) {
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    const sample = String.fromCharCode(...Array.from({ length: 26 }, (_, index) => PRIVATE_USE_START + 0x41 + index));
    const widthIn = (family: string) => {
      context.font = `100px ${family}`;
      return context.measureText(sample).width;
    };
    missing.set(font, widthIn(`"${font}", monospace`) === widthIn('monospace'));
  }
  return missing.get(font)!;
}

function missingSymbolFont(fontFamily: string): string | undefined {
  const font = SYMBOL_FONT.exec(fontFamily)?.[1];
  return font && isMissing(font) ? font : undefined;
}

/** Bullets and ticks are often set in a symbol font. Without the font they would be boxes or letters. */
export function replaceMissingSymbols(root: Element): void {
  for (const element of root.querySelectorAll<HTMLElement>('[style*="font-family"]')) {
    const font = missingSymbolFont(element.style.fontFamily);
    if (!font) continue;
    for (const node of element.childNodes) {
      if (node.nodeType === Node.TEXT_NODE) node.nodeValue = symbolText(node.nodeValue!, font);
    }
  }
}
