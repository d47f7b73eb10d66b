/*
 * Finds which theme settings changed and carries them over to the slides. diffPptTheme normalizes
 * both themes first, so that different spellings of a color don't count as a change, and
 * applyPptThemeDeltaToSlides writes the resulting delta into copies of the slides. Colors in the
 * delta have no "#", which is added on writing.
 */
import { normalizeHex } from './colors.ts';
import type { EditorElement, EditorSlide, PptTheme, PptThemeDelta } from './model.ts';

export function normalizeTheme(theme: PptTheme): PptTheme {
  return {
    themeColor: normalizeHex(theme.themeColor, '000000'),
    fontColor: normalizeHex(theme.fontColor, '000000'),
    backgroundColor: normalizeHex(theme.backgroundColor, 'FFFFFF'),
    fontName: theme.fontName,
  };
}

export function diffPptTheme(previous: PptTheme | undefined, next: PptTheme | undefined): PptThemeDelta {
  // Without both themes there is nothing to compare, so the slides stay as they are.
  if (!previous || !next) return {};
  const before = normalizeTheme(previous);
  const entries = Object.entries(normalizeTheme(next)) as [keyof PptTheme, string][];
  // An empty font name is dropped, so a delta can set a font but not clear one.
  return Object.fromEntries(entries.filter(([name, value]) => value && value !== before[name]));
}

export const hasPptThemeDelta = (delta: PptThemeDelta) => Object.values(delta).some(Boolean);

/** Returns changed copies, or the same slides if the delta is empty. */
export function applyPptThemeDeltaToSlides(slides: EditorSlide[], delta: PptThemeDelta): EditorSlide[] {
  if (!hasPptThemeDelta(delta)) return slides;
  // applyToElement writes into the elements it gets, so the caller's slides must be cloned first.
  const copies = structuredClone(slides);
  for (const slide of copies) {
    // A picture background stays, while any other or absent background becomes a solid color.
    if (delta.backgroundColor && slide.background?.type !== 'image') {
      slide.background = { ...slide.background, type: 'solid', color: `#${delta.backgroundColor}` };
    }
    for (const element of slide.elements) applyToElement(element, delta);
  }
  return copies;
}

function applyToElement(element: EditorElement, { themeColor, fontColor, fontName }: PptThemeDelta): void {
  const { type } = element;
  if (themeColor && type === 'line') element.color = `#${themeColor}`;
  // A text box takes the theme color only if it already has a fill, or else it would gain a
  // background.
  if (themeColor && (type === 'shape' || (type === 'text' && element.fill))) element.fill = `#${themeColor}`;

  const text = type === 'text' ? element : type === 'shape' ? element.text : undefined;
  if (text && fontColor) text.defaultColor = `#${fontColor}`;
  if (text && fontName) text.defaultFontName = fontName;

  // Cells without a style record are left alone.
  for (const { style } of (type === 'table' && element.data?.flat()) || []) {
    if (style && fontColor) style.color = `#${fontColor}`;
    if (style && fontName) style.fontname = fontName;
  }
}
