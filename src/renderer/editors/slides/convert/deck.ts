/*
 * Builds the editor's deck from a parsed presentation. One factor, from points to canvas units, is
 * worked out from the slide width and handed down to everything that has a length. Each slide's
 * elements are converted first, because its animations are then tied to the new element ids.
 * Fills, transitions and notes go through separate functions that give an empty value for what the
 * editor can't show, and such fields are left out of the slide.
 */
import type { Fill } from 'pptxtojson';
import { CANVAS_WIDTH, type EditorDeck, type EditorSlide, type SlideBackground } from '#shared/slides/model';
import { decodeHtmlEntities, normalizeLineBreaks } from '#shared/slides/text';
import { freshId } from '../model/ids.ts';
import { roundTo } from './css-units.ts';
import { convertElements, readColor } from './elements.ts';
import type { ParsedPresentation, ParsedSlide } from './parsed.ts';

export function convertPptxJsonToSlides({ size, slides }: ParsedPresentation): EditorDeck {
  // A missing or zero width would make the division useless, so lengths then stay as they are.
  const factor = size && size.width > 0 ? CANVAS_WIDTH / size.width : 1;
  // `sourceId` is the slide's place in the parsed list, counted from 1. `DeckDrawings` looks
  // slides up by it and falls back to `slide-1`, so the format must stay the same.
  return {
    slides: slides.map((slide, index) => ({
      id: freshId('slide'),
      sourceId: `slide-${index + 1}`,
      ...convertSlide(slide, factor),
    })),
    viewportRatio: roundTo((size?.height || 540) / (size?.width || 960), 4),
  };
}

function convertSlide(slide: ParsedSlide, factor: number): Omit<EditorSlide, 'id'> {
  const elements = convertElements(slide.elements, factor);
  const remark = noteHtmlToText(slide.note);
  const background = convertFillToBackground(slide.fill);
  const turningMode = transitionToTurningMode(slide.transition);
  // Animations name their target by its id in the file. Here that becomes the editor's id, and an
  // animation whose target gave no element is dropped.
  const animations = slide.animations?.flatMap(({ sourceId, ...animation }) => {
    const target = elements.find((element) => element.sourceId === sourceId);
    return target ? { ...animation, id: freshId('animation'), elId: target.id } : [];
  });
  // Spreading an empty string or undefined adds nothing, so an absent value leaves no key behind.
  return {
    elements,
    ...(remark && { remark }),
    ...(background && { background }),
    ...(turningMode && { turningMode }),
    ...(animations?.length && { animations }),
  };
}

export function convertFillToBackground(fill: Fill | undefined): SlideBackground | undefined {
  if (fill?.type === 'color') {
    const color = readColor(fill.value);
    return color ? { type: 'solid', color } : undefined;
  }
  if (fill?.type === 'image') {
    const image = fill.value.base64 || fill.value.blob;
    return image ? { type: 'image', image, imageSize: 'cover' } : undefined;
  }
  if (fill?.type !== 'gradient' || fill.value.colors.length < 2) return undefined;
  const { colors, path, rot } = fill.value;
  // Only the outer colours are kept. If either can't be read, there is no background at all.
  const [first, last] = [readColor(colors[0]!.color), readColor(colors.at(-1)!.color)];
  if (!first || !last) return undefined;
  const gradientType = path === 'circle' ? 'radial' : 'linear';
  return { type: 'gradient', gradientType, gradientColor: [first, last], gradientRotate: rot || 0 };
}

export function transitionToTurningMode(transition: ParsedSlide['transition']): string | undefined {
  const { type = '', direction } = transition ?? {};
  if (type === 'none' || type === 'cut') return 'no';
  if (type === 'fade') return 'fade';
  // These types become a slide along one axis, whichever way they go: `l` and `r` give `slideX`,
  // `u` and `d` give `slideY`. A diagonal such as `lu` has no counterpart.
  if (!['push', 'cover', 'pull', 'wipe'].includes(type)) return undefined;
  if (direction === 'l' || direction === 'r') return 'slideX';
  return direction === 'u' || direction === 'd' ? 'slideY' : undefined;
}

/** Tags are removed before entities are decoded, or a "<word>" that the notes contain would be lost. */
export function noteHtmlToText(html: string | undefined): string {
  // The order matters: `<li>` and its `<p>` become one bullet while both tags still exist, and
  // `</p>` becomes a line break before the other tags go.
  const marked = (html ?? '')
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<li\b[^<>]*>\s*<p\b[^<>]*>/gi, '• ')
    .replace(/<\/p>/gi, '\n')
    .replace(/<[^<>]*>/g, '');
  const lines = normalizeLineBreaks(decodeHtmlEntities(marked)).split('\n');
  const text = lines
    // The wide spaces that indent Chinese text stay.
    .map((line) => line.replace(/^[ \t]+|[ \t]+$/g, ''))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^\n+|\n+$/g, '');
  // `trim` also strips wide spaces, so it serves only as the test for emptiness. The text itself
  // is returned with its indent.
  return text.trim() && text;
}
