import { EditableArchive } from '#shared/files/editable-archive';
import { attributeOf, childrenOf, editAll, findElement, withAttributes } from '#shared/files/xml-text';
import { FILLS } from '#shared/slides/patch/drawing';
import { listSlideEntries } from '#shared/slides/patch/package';
import { freeShapeIds, shapeIdOf } from '#shared/slides/patch/shape';

/** A shape taken out of its groups, with what it inherits from them. */
export interface LooseShape {
  xml: string;
  flipH: boolean;
  flipV: boolean;
}

const SHAPES = ['p:sp', 'p:cxnSp', 'p:pic', 'p:graphicFrame', 'mc:AlternateContent'];
const IDENTITIES = ['p:cNvPr', 'p14:cNvPr'];

/**
 * Replaces ids that are missing, or that an earlier shape of the slide has. Some programs repeat them, and a save
 * couldn't tell these shapes apart.
 */
export function withOwnShapeIds(file: ArrayBuffer): ArrayBuffer {
  const archive = new EditableArchive(new Uint8Array(file));
  let isChanged = false;
  for (const { path } of listSlideEntries(archive)) {
    const slide = archive.read(path) ?? '';
    const edited = replaceRepeatedIds(slide);
    if (edited === slide) continue;
    archive.write(path, edited);
    isChanged = true;
  }
  return isChanged ? archive.toBytes().buffer : file;
}

function replaceRepeatedIds(slide: string): string {
  const seen = new Set(['']);
  const nextId = freeShapeIds(slide);
  return editAll(slide, SHAPES, ({ xml: shape }) => {
    const old = shapeIdOf(shape);
    if (!seen.has(old)) {
      seen.add(old);
      return shape;
    }
    const id = nextId();
    const hasOld = (identity: string) => (attributeOf(identity, 'id') ?? '') === old;
    return editAll(shape, IDENTITIES, ({ xml }) => (hasOld(xml) ? withAttributes(xml, { id }) : xml));
  });
}

/** Returns the shapes by id. */
export function readSlideShapes(slideXml: string): Map<string, LooseShape> {
  const shapes = new Map<string, LooseShape>();
  function visit(parent: string, fill: string, flipH: boolean, flipV: boolean): void {
    for (const { name, xml } of childrenOf(parent)) {
      if (SHAPES.includes(name)) {
        shapes.set(shapeIdOf(xml), { xml: xml.replaceAll('<a:grpFill/>', () => fill), flipH, flipV });
      } else if (name === 'p:grpSp') {
        const properties = childrenOf(findElement(xml, 'p:grpSpPr')?.xml ?? '');
        const own = properties.find((child) => FILLS.includes(child.name) && child.name !== 'a:grpFill');
        const transform = properties.find((child) => child.name === 'a:xfrm')?.xml;
        const isSet = (flip: string) => attributeOf(transform, flip) === '1';
        visit(xml, own?.xml ?? fill, flipH !== isSet('flipH'), flipV !== isSet('flipV'));
      }
    }
  }
  visit(findElement(slideXml, 'p:spTree')?.xml ?? '', '<a:noFill/>', false, false);
  return shapes;
}
