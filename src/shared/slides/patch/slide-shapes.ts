/*
 * Applies changes, keyed by shape id, to a whole slide in one walk over its shapes. Groups are
 * entered recursively, and the transforms passed on the way down are collected from the outermost
 * inwards, because geometry arrives in slide space and has to be converted for each level. Every
 * shape found runs its patch as a chain of steps from the other patchers. The outcome is all or
 * nothing: one failed step or one id that isn't found turns the whole result into null.
 */
import {
  attributeOf,
  contentOf,
  editAll,
  editChildren,
  editFirst,
  findElement,
  withContent,
} from '../../files/xml-text.ts';
import { CANVAS_WIDTH } from '../model.ts';
import type { ImageStylePatch } from '../snapshot/image-style.ts';
import type { TableCellStylePatch, TableCellText } from '../snapshot/table-styles.ts';
import { applySteps } from './drawing.ts';
import { patchPictureImageStyle } from './picture.ts';
import { type ShapeGeometry, patchLineColor, patchShapeFill, patchShapeGeometry, shapeIdOf } from './shape.ts';
import { patchTableCellStyles, patchTableCellTexts } from './table.ts';
import { type TextStylePatch, patchRunProperties, patchShapeText } from './text.ts';

/**
 * What to change on one shape. Fields that are left out keep what the file has.
 */
export interface ShapePatch {
  text?: string;
  textStyle?: TextStylePatch;
  lineColor?: string;
  fill?: string;
  cellTexts?: TableCellText[];
  tableStyles?: TableCellStylePatch[];
  imageStyle?: ImageStylePatch;
  /** On the slide, also for a member of a group. */
  geometry?: ShapeGeometry;
}

const SHAPES = ['p:sp', 'p:cxnSp', 'p:pic', 'p:graphicFrame', 'p:grpSp', 'p:contentPart'];

/** Returns null if a patch gives up or names a shape that the slide lacks. */
export function patchSlideXml(slide: string, patches: ReadonlyMap<string, ShapePatch>, slideCx: number): string | null {
  const missing = new Set(patches.keys());
  let hasFailed = false;
  const visit = (xml: string, groups: string[]): string =>
    editAll(xml, SHAPES, ({ name, xml: block }) => {
      // Only the members of a group are looked up, never the group itself, so a patch that names a
      // group leaves its id in `missing` and fails the slide.
      if (name === 'p:grpSp') {
        // The transform is looked for in the group's own properties, since a search of the whole
        // block could return that of a member.
        const transform = findElement(findElement(block, 'p:grpSpPr')?.xml ?? '', 'a:xfrm')?.xml ?? '';
        const members = contentOf(block);
        return members ? withContent(block, visit(members, [...groups, transform])) : block;
      }
      if (name === 'p:contentPart') {
        // Ink has its own kind of frame, and the picture beside it is only for programs that can't show ink.
        hasFailed ||= patches.has(attributeOf(findElement(block, 'p14:cNvPr')?.xml, 'id') ?? '');
        return block;
      }
      const id = shapeIdOf(block);
      const patch = patches.get(id);
      // The patch itself stays in the map, so if several shapes share an id, each of them gets it.
      missing.delete(id);
      const patched = patch ? patchShape(block, patch, groups, slideCx) : block;
      hasFailed ||= patched === null;
      // After a failure the block stays as it was and the walk goes on, but the result is dropped
      // at the end.
      return patched ?? block;
    });
  const result = visit(slide, []);
  return hasFailed || missing.size > 0 ? null : result;
}

function patchShape(block: string, patch: ShapePatch, groups: string[], slideCx: number): string | null {
  const { text, textStyle, lineColor, fill, cellTexts, tableStyles, imageStyle, geometry } = patch;
  const place = (xml: string) => {
    // Converts level by level from the outermost group inwards. Once a level gives up, null is
    // carried through and the step fails.
    const inner = groups.reduce<ShapeGeometry | null>((box, group) => box && intoGroup(box, group, slideCx), geometry!);
    return inner && patchShapeGeometry(withOwnTransform(xml), inner, slideCx);
  };
  // Text comes before its style, so that the style also reaches the runs that the new text brings.
  // The same goes for table cells.
  return applySteps(block, [
    text !== undefined && ((xml) => patchShapeText(withTextBody(xml), text)),
    textStyle && ((xml) => patchRunProperties(xml, textStyle)),
    !!lineColor && ((xml) => patchLineColor(xml, lineColor)),
    fill !== undefined && ((xml) => patchShapeFill(xml, fill)),
    cellTexts && ((xml) => patchTableCellTexts(xml, cellTexts)),
    tableStyles && ((xml) => patchTableCellStyles(xml, tableStyles, slideCx)),
    imageStyle && ((xml) => patchPictureImageStyle(xml, imageStyle, slideCx)),
    geometry && place,
  ]);
}

/** Some programs leave out the text body of an empty shape. */
function withTextBody(block: string): string {
  if (!/^\s*<p:sp[\s>]/.test(block) || findElement(block, 'p:txBody')) return block;
  const insert = '<p:txBody><a:bodyPr/><a:lstStyle/><a:p/></p:txBody>';
  // The text body has to come before the extension list.
  return editChildren(block, { insert, before: ['p:extLst'] });
}

/** A placeholder can take its place from the layout, which must not change with it. */
function withOwnTransform(block: string): string {
  if (!findElement(block, 'p:ph') || findElement(block, 'a:xfrm')) return block;
  // The empty offset and extent are needed because `patchShapeGeometry` fills in existing elements
  // and doesn't add them.
  const insert = '<a:xfrm><a:off/><a:ext/></a:xfrm>';
  return editFirst(block, 'p:spPr', (xml) => editChildren(xml, { insert, before: 'all' })) ?? block;
}

/** Converts to the space in which a group places its members. Gives up where that would turn or skew the shape. */
function intoGroup(box: ShapeGeometry, transform: string, slideCx: number): ShapeGeometry | null {
  // A missing attribute, "0" and "false" all mean that the group isn't turned or flipped.
  const isSet = (name: string) => !['0', 'false', undefined].includes(attributeOf(transform, name));
  if (['rot', 'flipH', 'flipV'].some(isSet)) return null;
  const read = (name: string, attribute: string) =>
    (Number(attributeOf(findElement(transform, name)?.xml, attribute) ?? 0) * CANVAS_WIDTH) / slideCx;
  // Member units per slide unit. A group 200 wide whose inner space is 100 wide gives 0.5, and a
  // size that is zero or missing on either side gives 1.
  const scaleOf = (axis: string) => (read('a:ext', axis) && read('a:chExt', axis) / read('a:ext', axis)) || 1;
  const [scaleX, scaleY] = [scaleOf('cx'), scaleOf('cy')];
  // Unequal scales would skew a turned shape, except at half turns, where its sides stay parallel
  // to the axes. Differences of up to 0.1% are put down to rounding.
  if (box.rotate % 180 !== 0 && Math.abs(scaleX / scaleY - 1) > 0.001) return null;
  // With a group at 100, an inner origin of 0 and a scale of 0.5, a shape at 150 that is 40 wide
  // lands at 25 and is 20 wide.
  return {
    left: read('a:chOff', 'x') + (box.left - read('a:off', 'x')) * scaleX,
    top: read('a:chOff', 'y') + (box.top - read('a:off', 'y')) * scaleY,
    width: box.width * scaleX,
    height: box.height === undefined ? undefined : box.height * scaleY,
    rotate: box.rotate,
  };
}
