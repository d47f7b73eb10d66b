/**
 * Builds CSS font-family lists for text from office documents. Names are trimmed and stripped of
 * quotes, duplicates are dropped regardless of case, and what remains is quoted again for CSS.
 */
const YAHEI = 'Microsoft YaHei';
const SIMSUN = 'SimSun';
const FALLBACK_FAMILIES = ['PingFang SC', 'Noto Sans CJK SC', 'Noto Sans SC', 'Arial'];

const normalizeFontName = (name: string | undefined) => name?.trim().replace(/^(["'])(.*)\1$/, '$2') ?? '';
const isSimSun = (name: string) => /^(?:simsun|宋体)$/i.test(name);

export function quoteCssString(text: string): string {
  const escaped = Array.from(text, (character) => {
    const code = character.codePointAt(0)!;
    if (code === 0) return '\ufffd';
    // The space ends the hex escape. Without it a following hex digit would be read as part of the
    // code.
    if (code < 0x20 || code === 0x7f) return `\\${code.toString(16)} `;
    return character === '"' || character === '\\' ? `\\${character}` : character;
  });
  return `"${escaped.join('')}"`;
}

/** Returns a font-family list that shows Chinese text well even if the document's fonts are not installed. */
export function officeFontStack(primary?: string, ...documentFonts: (string | undefined)[]): string {
  const further = documentFonts.map(normalizeFontName);
  const simSunAt = further.findIndex(isSimSun);
  // YaHei goes before the first SimSun of the further fonts, or else after them all: ('Arial',
  // '宋体') gives Arial, Microsoft YaHei, 宋体, then the fallbacks without a second Arial.
  further.splice(simSunAt < 0 ? further.length : simSunAt, 0, YAHEI);
  const families = [normalizeFontName(primary), ...further, ...FALLBACK_FAMILIES];
  if (!families.some(isSimSun)) families.push(SIMSUN);
  const keys = families.map((family) => family.toLowerCase());
  const distinct = families.filter((family, index) => family && keys.indexOf(family.toLowerCase()) === index);
  return [...distinct.map(quoteCssString), 'sans-serif'].join(', ');
}
