import { attributeOf, findElement } from '#shared/files/xml-text';
import { CANVAS_WIDTH } from '#shared/slides/model';
import { roundTo } from '../convert/css-units.ts';
import type { ParsedImage } from '../convert/parsed.ts';

/** Reads what the parser leaves out. A save rewrites all filters when one changes, so all must be known. */
export function readPictureEffects(picture: string, slideCx: number): ParsedImage['effects'] {
  const find = (name: string, within = picture) => findElement(within, name)?.xml;
  const read = (xml: string | undefined, name: string) => Number.parseFloat(attributeOf(xml, name) ?? '') || 0;
  const units = (emu: number) => roundTo((emu * CANVAS_WIDTH) / slideCx, 2);
  const [alpha, light, blur, shadow] = ['a:alphaModFix', 'a:lum', 'a:blur', 'a:outerShdw'].map((name) =>
    find(name, name === 'a:lum' ? (find('a:blip') ?? '') : picture),
  );
  const filters = {
    ...(attributeOf(alpha, 'amt') && { opacity: `${read(alpha, 'amt') / 1000}%` }),
    ...(light && { brightness: `${100 + read(light, 'bright') / 1000}%` }),
    ...(light && { contrast: `${100 + read(light, 'contrast') / 1000}%` }),
    ...(find('a:grayscl') && { grayscale: '100%' }),
    ...(blur && { blur: `${units(read(blur, 'rad'))}px` }),
  };
  if (!shadow) return { filters };
  const [distance, angle] = [read(shadow, 'dist'), (read(shadow, 'dir') / 60_000 / 180) * Math.PI];
  const opacity = find('a:alpha', shadow);
  const alphaDigits =
    opacity &&
    Math.round((read(opacity, 'val') / 100_000) * 255)
      .toString(16)
      .padStart(2, '0');
  return {
    filters,
    shadow: {
      h: units(distance * Math.cos(angle)),
      v: units(distance * Math.sin(angle)),
      blur: units(read(shadow, 'blurRad')),
      color: `#${attributeOf(find('a:srgbClr', shadow), 'val') ?? '000000'}${alphaDigits ?? ''}`,
    },
  };
}
