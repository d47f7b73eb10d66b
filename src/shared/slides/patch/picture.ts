/*
 * Applies the editor's picture styling to the XML of one picture. An aspect that is undefined in
 * the patch is left alone, while null resets it, and each step works on the result of the one
 * before until one returns null. Filters end up in two places: opacity, brightness, contrast and
 * grayscale go inside the blip, whereas blur goes into the effect list of the shape's properties,
 * which it shares with the shadow. Each edit first removes the old elements and then inserts the
 * new ones at the position that the format's fixed order demands.
 */
import {
  attributeOf,
  childrenOf,
  contentOf,
  editChildren,
  editFirst,
  element,
  findElement,
  withAttributes,
} from '../../files/xml-text.ts';
import { parseColorWithAlpha } from '../colors.ts';
import { type ImageFilters, type ImageStyle, type ImageStylePatch, filterNumber } from '../snapshot/image-style.ts';
import { AFTER_EFFECTS, AFTER_FILL, FILLS, applySteps, presetGeometry, toAngle, toEmu } from './drawing.ts';
import { editLine } from './shape.ts';

/**
 * Clip shapes whose editor name is also the name of the format's preset.
 */
const SAME_NAME_PRESETS = ['roundRect', 'ellipse', 'triangle', 'hexagon', 'pentagon', 'parallelogram', 'trapezoid'];
/** Shapes of the slide editor that the format has no preset for. */
const OTHER_SHAPES = ['rect2', 'rect3', 'triangle2', 'triangle3', 'parallelogram2', 'trapezoid2'];
/**
 * The format counts percentages in thousandths, so 12.5 becomes 12500.
 */
const thousandths = (percent: number) => Math.round(percent * 1000);

export function patchPictureImageStyle(block: string, patch: ImageStylePatch, slideCx: number): string | null {
  const { flipH, flipV, clip, outline, filters, shadow } = patch;
  return applySteps(block, [
    (flipH !== undefined || flipV !== undefined) && ((xml) => patchPictureFlip(xml, flipH, flipV)),
    clip !== undefined && ((xml) => patchPictureClip(xml, clip)),
    outline !== undefined && ((xml) => patchPictureOutline(xml, outline, slideCx)),
    filters !== undefined && ((xml) => patchPictureBlipFilters(xml, filters)),
    filters !== undefined && ((xml) => patchPictureBlur(xml, filters, slideCx)),
    shadow !== undefined && ((xml) => patchPictureShadow(xml, shadow, slideCx)),
  ]);
}

export function patchPictureFlip(block: string, flipH?: boolean, flipV?: boolean): string | null {
  // A direction that isn't given adds no key, so its attribute isn't touched. False does add the
  // key, but without a value.
  const flips = {
    ...(flipH !== undefined && { flipH: flipH ? '1' : undefined }),
    ...(flipV !== undefined && { flipV: flipV ? '1' : undefined }),
  };
  return editFirst(block, 'a:xfrm', (transform) => withAttributes(transform, flips));
}

/**
 * A shape that the format has no preset for becomes a plain rectangle.
 */
export function imageClipPreset(shape: string): string {
  return shape === 'rhombus' ? 'diamond' : SAME_NAME_PRESETS.includes(shape) ? shape : 'rect';
}

export function patchPictureClip(block: string, clip: ImageStyle['clip']): string | null {
  // The editor stores where the right and bottom edges lie, the format how much is cut off there.
  // A range of [[10, 0], [80, 100]] gives 10000 on the left and 20000 on the right. Without a clip
  // all four are 0, and the old crop is only removed.
  const [left = 0, top = 0, right = 100, bottom = 100] = clip?.range.flat() ?? [];
  const [l, t, r, b] = [left, top, 100 - right, 100 - bottom].map(thousandths);
  const crop = l || t || r || b ? element('a:srcRect', { l, t, r, b }) : '';
  const { shape = 'rect' } = clip ?? {};
  const preset = imageClipPreset(shape);
  const geometry = {
    remove: ['a:prstGeom', 'a:custGeom'],
    insert: presetGeometry(preset),
    before: [...FILLS, ...AFTER_FILL],
  };
  // Cropping alone must not change the picture's outline, which may be one that the editor doesn't offer.
  const isFromFile = preset === 'rect' && shape !== 'rect' && !OTHER_SHAPES.includes(shape);
  // If the preset is already right, the geometry is kept, because a new one would have an empty
  // list of adjustments and lose the file's own, such as a corner radius.
  const isSame = attributeOf(findElement(block, 'a:prstGeom')?.xml, 'prst') === preset;
  // The crop is placed directly after the blip, which is where the format expects it, before the
  // stretch.
  return applySteps(block, [
    (xml) =>
      editFirst(xml, 'p:blipFill', (fill) =>
        editFirst(editChildren(fill, { remove: ['a:srcRect'] }), 'a:blip', (blip) => blip + crop),
      ),
    !isFromFile && !isSame && ((xml) => editFirst(xml, 'p:spPr', (properties) => editChildren(properties, geometry))),
  ]);
}

/**
 * An alpha of 0.5 is written as 50000. An opaque colour gets no alpha element.
 */
function colorOf(color: string): string {
  const { hex, alpha } = parseColorWithAlpha(color);
  return element('a:srgbClr', { val: hex }, alpha < 1 ? element('a:alpha', { val: thousandths(alpha * 100) }) : '');
}

export function patchPictureOutline(block: string, outline: ImageStyle['outline'], slideCx: number): string | null {
  return editLine(block, (line) => {
    // `editLine` inserts whatever it gets in place of the old line, so an empty string removes the
    // line.
    if (!outline) return '';
    const dash = element('a:prstDash', { val: outline.style === 'dashed' ? 'dash' : 'solid' });
    // The width is at least 1 EMU, even for an outline of width 0. Fill and dash go before all
    // that remains, such as joins and arrow heads, which must follow them.
    return editChildren(withAttributes(line, { w: Math.max(1, toEmu(outline.width, slideCx)) }), {
      remove: [...FILLS, 'a:prstDash', 'a:custDash'],
      insert: element('a:solidFill', {}, colorOf(outline.color)) + dash,
      before: 'all',
    });
  });
}

/** `transform` gets the effect list, or an empty one. A list that it leaves empty is removed. */
export function mutateEffectLst(block: string, transform: (list: string) => string): string | null {
  return editFirst(block, 'p:spPr', (properties) => {
    const children = childrenOf(properties);
    const old = children.find(({ name }) => name === 'a:effectLst')?.xml ?? '<a:effectLst/>';
    const list = transform(old);
    // An edit that changes nothing returns early. So removing a shadow that isn't there succeeds
    // even for a shape with an effect graph, which would otherwise give up below.
    if (contentOf(list) === contentOf(old)) return properties;
    // A shape has either a list or a graph of effects.
    if (children.some(({ name }) => name === 'a:effectDag')) return null;
    const insert = contentOf(list).trim() && list;
    return editChildren(properties, { remove: ['a:effectLst'], insert, before: AFTER_EFFECTS });
  });
}

export function patchPictureShadow(block: string, shadow: ImageStyle['shadow'], slideCx: number): string | null {
  const insert = shadow ? outerShadow(shadow, slideCx) : '';
  // The effects that must follow an outer shadow in the list. Others, such as blur and glow, stay
  // in front of it.
  const before = ['a:prstShdw', 'a:reflection', 'a:softEdge'];
  return mutateEffectLst(block, (list) => editChildren(list, { remove: ['a:outerShdw'], insert, before }));
}

function outerShadow({ h, v, blur, color }: NonNullable<ImageStyle['shadow']>, slideCx: number): string {
  // The slide's vertical axis points down and the format's angles run clockwise, so no sign has to
  // change. An offset of 10 and 10 gives 45 degrees, written as 2700000. One of 0 and -5 gives
  // -90, which the added full turn makes 270, and the remainder keeps the result below a full
  // turn.
  const degrees = (Math.atan2(v, h) * 180) / Math.PI;
  const attributes = {
    blurRad: Math.max(0, toEmu(blur, slideCx)),
    dist: toEmu(Math.hypot(h, v), slideCx),
    dir: toAngle(degrees + 360) % toAngle(360),
    algn: 'ctr',
    rotWithShape: '0',
  };
  return element('a:outerShdw', attributes, colorOf(color));
}

export function patchPictureBlur(block: string, filters: ImageFilters | null, slideCx: number): string | null {
  const blur = filterNumber(filters?.blur, 0);
  // A blur too small for one EMU still gets a radius of 1, and no blur removes the element. It
  // goes first because the format puts blur ahead of all other effects.
  const insert = blur > 0 ? element('a:blur', { rad: Math.max(1, toEmu(blur, slideCx)), grow: '1' }) : '';
  return mutateEffectLst(block, (list) => editChildren(list, { remove: ['a:blur'], insert, before: 'all' }));
}

export function patchPictureBlipFilters(block: string, filters: ImageFilters | null): string | null {
  const opacity = filterNumber(filters?.opacity, 100);
  // The format allows no more than 100% either way.
  const shift = (value?: string) => thousandths(Math.min(100, Math.max(-100, filterNumber(value, 100) - 100)));
  const [bright, contrast] = [shift(filters?.brightness), shift(filters?.contrast)];
  // Neutral values give empty strings, so resetting a filter just removes its old element.
  // Grayscale is on or off in the format and is written only from 100 upwards.
  const effects = [
    opacity < 100 ? element('a:alphaModFix', { amt: Math.max(0, thousandths(opacity)) }) : '',
    bright || contrast ? element('a:lum', { bright, contrast }) : '',
    filterNumber(filters?.grayscale, 0) >= 100 ? '<a:grayscl/>' : '',
  ];
  const edit = { remove: ['a:alphaModFix', 'a:lum', 'a:grayscl'], insert: effects.join(''), before: ['a:extLst'] };
  return editFirst(block, 'p:blipFill', (fill) => editFirst(fill, 'a:blip', (blip) => editChildren(blip, edit)));
}
