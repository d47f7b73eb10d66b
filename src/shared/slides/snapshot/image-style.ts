/*
 * Reduces an image's flips, outline, shadow, clip and filters to one normalized record, so that
 * two snapshots can be compared by their JSON text. normalizeImageStyle fills in defaults and adds
 * the signature. diffImageStyle takes two such records and returns a patch of the members that
 * differ. The filter helpers work on the trimmed filter strings of that record.
 */
import { cssColorToHex } from '../colors.ts';
import type { ClipRange, EditorElement, ImageShadow } from '../model.ts';

export type ImageFilters = Partial<Record<(typeof FILTERS)[number], string>>;

export interface ImageStyle {
  flipH: boolean;
  flipV: boolean;
  outline: { style: 'solid' | 'dashed'; width: number; color: string } | null;
  shadow: ImageShadow | null;
  clip: { shape: string; range: ClipRange } | null;
  filters: ImageFilters;
  signature: string;
}

/** An absent member is unchanged, and null removes it. */
export type ImageStylePatch = Partial<Omit<ImageStyle, 'signature' | 'filters'> & { filters: ImageFilters | null }>;

const FILTERS = ['blur', 'brightness', 'contrast', 'grayscale', 'saturate', 'hue-rotate', 'opacity'] as const;
const MEMBERS = ['flipH', 'flipV', 'outline', 'shadow', 'clip', 'filters'] as const;

export function normalizeOutline(outline: EditorElement['outline']): ImageStyle['outline'] {
  // The negated test also catches an undefined or NaN width, so only a positive width gives an
  // outline.
  if (!outline || !(outline.width! > 0)) return null;
  const style = outline.style === 'dashed' ? 'dashed' : 'solid';
  return { style, width: outline.width!, color: cssColorToHex(outline.color) };
}

export function normalizeImageClip(clip: EditorElement['clip']): ImageStyle['clip'] {
  if (clip?.range.length !== 2 || !clip.range.flat().every(Number.isFinite)) return null;
  // Rounds to two decimals and then clamps: 33.3333 becomes 33.33, -5 becomes 0 and 120 becomes
  // 100.
  const percent = (value: number) => Math.min(100, Math.max(0, Math.round(value * 100) / 100));
  return { shape: clip.shape || 'rect', range: clip.range.map((corner) => corner.map(percent)) as ClipRange };
}

export function normalizeImageStyle(image: Partial<EditorElement>): ImageStyle {
  const { shadow, filters = {} } = image;
  const style = {
    flipH: image.flipH === true,
    flipV: image.flipV === true,
    outline: normalizeOutline(image.outline),
    shadow: shadow ? { h: shadow.h || 0, v: shadow.v || 0, blur: shadow.blur || 0, color: shadow.color.trim() } : null,
    clip: normalizeImageClip(image.clip),
    filters: Object.fromEntries(FILTERS.map((name) => [name, filters[name]?.trim()]).filter(([, value]) => value)),
  };
  // Equal styles give equal text because the literal above and FILTERS fix the order of the keys.
  return { ...style, signature: JSON.stringify(style) };
}

export function diffImageStyle(before: ImageStyle, after: ImageStyle): ImageStylePatch {
  const changed = MEMBERS.filter((member) => JSON.stringify(before[member]) !== JSON.stringify(after[member]));
  return Object.fromEntries(changed.map((member) => [member, after[member]]));
}

export function filterNumber(value: string | undefined, fallback: number): number {
  // "50%" gives 50 and "0" stays 0, while an absent, empty or unreadable value gives the fallback.
  const number = value ? Number(value.replace(/%|px/, '')) : Number.NaN;
  return Number.isFinite(number) ? number : fallback;
}

/** Names the settings that a presentation can't hold. */
export function unsupportedImageFilters(filters: ImageFilters): string[] {
  // An absent filter counts as neutral. A grayscale of "50%" is named, but "100%" is not.
  return [
    filterNumber(filters.saturate, 100) !== 100 && '饱和度',
    Number((filters['hue-rotate'] ?? '0').replace('deg', '')) !== 0 && '色相',
    ![0, 100].includes(filterNumber(filters.grayscale, 0)) && '灰度（仅支持 0/100%）',
  ].filter((label) => typeof label === 'string');
}
