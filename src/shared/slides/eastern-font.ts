import { element, withAttributes } from '../files/xml-text.ts';

const RUN = /<a:r>[^]*?<\/a:r>/g;
const CHINESE_TEXT = /<a:t\b[^<>]*>[^<]*\p{Script=Han}/u;
const LATIN = /<a:latin\b[^<>]*?\stypeface="([^"]*)"[^<>]*\/>/;
const CHINESE_FONT = /\p{Script=Han}|yahei|simsun|simhei|kaiti|fangsong|dengxian|pingfang|cjk|source han/iu;
const NAMED = /<a:ea typeface="[^+"]/;

/**
 * Scripts often name a font for Latin letters alone, and presentation programs then show Chinese ones in the theme's font.
 * Our renderer and parser would use the Latin one, so this names `font` where it is shown. `templates` are the layouts
 * and masters: if one of them names a Chinese font, it is not the theme's that is shown.
 */
export function nameEasternFont(slide: string, font: string | undefined, templates: Iterable<string>): string {
  if (!font || !slide.includes('<a:latin') || Array.from(templates).some((xml) => NAMED.test(xml))) return slide;
  return slide.replace(RUN, (run) => {
    if (run.includes('<a:ea ') || !CHINESE_TEXT.test(run)) return run;
    return run.replace(LATIN, (latin, name: string) => {
      if (name.startsWith('+')) return latin;
      if (CHINESE_FONT.test(name)) return withAttributes(latin, { typeface: font });
      return latin + element('a:ea', { typeface: font });
    });
  });
}
