/*
 * Changes the position, fill and line of one shape's XML, and reads and hands out shape ids. The
 * patchers take the shape's block and return an edited copy, or null if it lacks the element to
 * edit. Geometry has to be in the space that the shape's own transform uses, so for a member of a
 * group it must be converted before it gets here.
 */
import {
  attributeOf,
  childrenOf,
  editChildren,
  editFirst,
  element,
  findElement,
  withAttributes,
} from '../../files/xml-text.ts';
import { AFTER_FILL, AFTER_LINE, FILLS, applySteps, fillOf, solidFill, toAngle, toEmu } from './drawing.ts';

export interface ShapeGeometry {
  left: number;
  top: number;
  width: number;
  /** Absent for a line, whose height stays as it is. */
  height?: number;
  rotate: number;
}

/**
 * A group's own properties stand before its members, so the first match is the id of the block
 * itself.
 */
export const shapeIdOf = (block: string) => attributeOf(findElement(block, 'p:cNvPr')?.xml, 'id') ?? '';

/** Returns a function that gives at each call another id that no shape of the slide has. */
export function freeShapeIds(slide: string): () => string {
  // Searches the whole text, so ids inside groups count, as do those under numbered prefixes such
  // as p14, which ink uses.
  const taken = new Set(Array.from(slide.matchAll(/<p\d*:cNvPr\b[^<>]*?\sid=["'](\d+)/g), ([, id]) => Number(id)));
  let number = 1;
  return () => {
    // The number only ever rises, so no id is given twice. The first candidate is 2, and with 2
    // and 3 taken the first result is "4".
    do number += 1;
    while (taken.has(number));
    return String(number);
  };
}

export function patchShapeGeometry(block: string, geometry: ShapeGeometry, slideCx: number): string | null {
  const { left, top, width, height, rotate } = geometry;
  // Without a height there is no `cy` key, and the file's value stays.
  const size = { cx: toEmu(width, slideCx), ...(height !== undefined && { cy: toEmu(height, slideCx) }) };
  // A graphic frame has its transform under another name, and an `a:xfrm` inside it would belong
  // to its content.
  const isFrame = block.trimStart().startsWith('<p:graphicFrame');
  return editFirst(block, isFrame || !findElement(block, 'a:xfrm') ? 'p:xfrm' : 'a:xfrm', (transform) =>
    applySteps(withAttributes(transform, { rot: toAngle(rotate) }), [
      (xml) => editFirst(xml, 'a:off', () => element('a:off', { x: toEmu(left, slideCx), y: toEmu(top, slideCx) })),
      (xml) => editFirst(xml, 'a:ext', (extent) => withAttributes(extent, size)),
    ]),
  );
}

export function patchShapeFill(block: string, fill: string): string | null {
  return editFirst(block, 'p:spPr', (xml) =>
    editChildren(xml, { remove: FILLS, insert: fillOf(fill), before: AFTER_FILL }),
  );
}

/** Edits the shape's own line, starting from an empty one if it has none. */
export function editLine(block: string, edit: (line: string) => string): string | null {
  // Only direct children are looked at, so a line nested deeper in the properties isn't taken for
  // the shape's own.
  return editFirst(block, 'p:spPr', (properties) => {
    const line = childrenOf(properties).find(({ name }) => name === 'a:ln')?.xml ?? '<a:ln/>';
    return editChildren(properties, { remove: ['a:ln'], insert: edit(line), before: AFTER_LINE });
  });
}

export function patchLineColor(block: string, color: string): string | null {
  // The fill has to be the first child of a line, before its dash and arrow heads.
  return editLine(block, (line) => editChildren(line, { remove: FILLS, insert: solidFill(color), before: 'all' }));
}
