import { attributeOf, childrenOf, findElement } from '#shared/files/xml-text';
import { FILLS } from '#shared/slides/patch/drawing';
import { shapeIdOf } from '#shared/slides/patch/shape';

/** A shape taken out of its groups, with what it inherits from them. */
export interface LooseShape {
  xml: string;
  flipH: boolean;
  flipV: boolean;
}

const SHAPES = ['p:sp', 'p:cxnSp', 'p:pic', 'p:graphicFrame', 'mc:AlternateContent'];

/** Lists the shapes by id. A damaged slide can repeat an id, so each has a list, from back to front. */
export function readSlideShapes(slideXml: string): Map<string, LooseShape[]> {
  const shapes = new Map<string, LooseShape[]>();
  function visit(parent: string, fill: string, flipH: boolean, flipV: boolean): void {
    for (const { name, xml } of childrenOf(parent)) {
      if (SHAPES.includes(name)) {
        const id = shapeIdOf(xml);
        const shape = { xml: xml.replaceAll('<a:grpFill/>', () => fill), flipH, flipV };
        shapes.set(id, [...(shapes.get(id) ?? []), shape]);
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
