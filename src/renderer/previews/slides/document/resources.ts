import type { PptxFiles, PresentationData } from '@aiden0z/pptx-renderer';
import { convertPicture } from '../../pictures/convert-picture.ts';
import { decodeBase64 } from '../../preview-bytes.ts';

const METAFILE = /\.[ew]mf$/i;
const CONVERTED = '.png';
/** The renderer accepts this scheme for a link, but never loads a picture from it. */
const MASK = 'mailto:masked?';

const COLOR_TAG = /<[^\s<>]*Clr\s[^<]*/g;

/**
 * The renderer copies colour values into styles unchecked, where "url(…)" would make a request. Entities could spell
 * the bracket, and a document type, which the format forbids, could supply the whole value.
 */
export function sanitizeColors(files: PptxFiles): void {
  editXmlParts(files, (xml) => {
    if (xml.includes('<!DOCTYPE')) throw new Error('A part of the presentation declares a document type');
    return xml.replace(COLOR_TAG, (tag) => tag.replace(/[(&]/g, ''));
  });
}

export function editXmlParts(files: PptxFiles, edit: (xml: string) => string): void {
  for (const [name, value] of Object.entries(files)) {
    if (typeof value === 'string') Object.assign(files, { [name]: edit(value) });
    if (!(value instanceof Map)) continue;
    for (const [path, part] of value) if (typeof part === 'string') value.set(path, edit(part));
  }
}

const relationshipsOf = ({ slides, layouts, masters }: PresentationData) =>
  [...slides, ...layouts.values(), ...masters.values()].map(({ rels }) => rels);

/**
 * Keeps the renderer from requesting linked pictures and media. Hyperlinks stay but are masked, because a picture can
 * name a hyperlink's relationship as its source.
 */
export function blockExternalResources(presentation: PresentationData): void {
  for (const rels of relationshipsOf(presentation)) {
    for (const [id, rel] of rels) {
      if (rel.targetMode?.trim().toLowerCase() !== 'external') continue;
      if (rel.type.endsWith('/hyperlink') && /^(?:https?|mailto):/i.test(rel.target)) rel.target = MASK + rel.target;
      else rels.delete(id);
    }
  }
}

export const unmaskLink = (target: string) => target.replace(MASK, '');

/** Restores the addresses in the links and tooltips of a drawn slide. */
export function unmaskLinks(slide: HTMLElement): void {
  for (const name of ['href', 'title']) {
    for (const link of slide.querySelectorAll(`[${name}^="${MASK}"]:not(image)`)) {
      link.setAttribute(name, unmaskLink(link.getAttribute(name)!));
    }
  }
}

/** The renderer can't draw EMF and WMF pictures, so it is given PNG copies, each made on first use. */
export function convertMetafilesOnDemand(presentation: PresentationData): void {
  const source = presentation.mediaResolver;
  if (!source) return;
  for (const rel of relationshipsOf(presentation).flatMap((rels) => [...rels.values()])) {
    if (!rel.targetMode?.match(/external/i) && METAFILE.test(rel.target)) rel.target += CONVERTED;
  }

  const convert = async (target: string) => {
    const metafile = await source.resolve(target);
    if (!metafile) return source.resolve(target + CONVERTED);
    const picture = await convertPicture(metafile.data);
    if (!picture) return undefined;
    return {
      mediaPath: metafile.mediaPath + CONVERTED,
      data: new Uint8Array(decodeBase64(picture.url.split(',')[1]!)),
    };
  };
  const conversions = new Map<string, ReturnType<typeof convert>>();
  presentation.mediaResolver = {
    resolve(target) {
      const original = target.slice(0, -CONVERTED.length);
      if (!target.endsWith(CONVERTED) || !METAFILE.test(original)) return source.resolve(target);
      if (!conversions.has(original)) conversions.set(original, convert(original));
      return conversions.get(original)!;
    },
  };
}
