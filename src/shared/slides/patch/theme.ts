import { editChildren, editFirst, element } from '../../files/xml-text.ts';
import type { PptThemeDelta } from '../model.ts';
import { rgb, typefaces } from './drawing.ts';

const COLOR_SLOTS = { themeColor: 'a:accent1', fontColor: 'a:dk1', backgroundColor: 'a:lt1' } as const;

/** Returns null if the theme has a place for none of the changes. */
export function patchThemeXml(theme: string, delta: PptThemeDelta): string | null {
  let result: string | null = null;
  for (const [member, slot] of Object.entries(COLOR_SLOTS)) {
    const color = delta[member as keyof typeof COLOR_SLOTS];
    if (color) result = editFirst(result ?? theme, slot, () => element(slot, {}, rgb(color))) ?? result;
  }
  if (!delta.fontName) return result;
  const fonts = { remove: ['a:latin', 'a:ea'], insert: typefaces(delta.fontName), before: 'all' } as const;
  for (const slot of ['a:majorFont', 'a:minorFont']) {
    result = editFirst(result ?? theme, slot, (xml) => editChildren(xml, fonts)) ?? result;
  }
  return result;
}
