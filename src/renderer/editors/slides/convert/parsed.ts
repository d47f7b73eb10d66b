import type { Element, Group, Image, Slide } from 'pptxtojson';
import type { EditorElement } from '#shared/slides/model';
import type { ShapeAnimation } from '#shared/slides/patch/timing';

/** Something that can be placed but not edited inside, such as a chart or an equation. */
export interface ParsedObject extends Pick<Image, 'id' | 'left' | 'top' | 'width' | 'height' | 'rotate' | 'order'> {
  type: 'object';
  kind: EditorElement['type'];
}

/** `effects` are in canvas units. */
export type ParsedImage = Image & { effects?: Pick<EditorElement, 'filters' | 'shadow'> };
export type ParsedGroup = Omit<Group, 'elements'> & { elements: ParsedElement[] };
export type ParsedElement = (
  | Extract<Element, { type: 'shape' | 'text' | 'table' }>
  | ParsedImage
  | ParsedGroup
  | ParsedObject
) & { name?: string };

export interface ParsedSlide extends Partial<Pick<Slide, 'fill' | 'note' | 'transition'>> {
  elements: ParsedElement[];
  animations?: ShapeAnimation[];
}

/** The parser's output after our repairs: its HTML is safe, and its slides are in order. Lengths are in points. */
export interface ParsedPresentation {
  size?: { width: number; height: number };
  slides: ParsedSlide[];
}
