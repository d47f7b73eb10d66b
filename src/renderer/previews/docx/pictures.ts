const EMU_PER_UNIT: Record<string, number> = { pt: 12_700, in: 914_400, cm: 360_000, mm: 36_000, px: 9525 };

export const parseXml = (text: string): Document => new DOMParser().parseFromString(text, 'application/xml');

/** Returns a picture as the renderer reads it. `id` names its relationship, and the size is in EMU. */
export function pictureElement(xml: Document, id: string, width: number, height: number): Element {
  const frame = `<spPr><xfrm><ext cx="${width}" cy="${height}"/></xfrm></spPr>`;
  const picture = parseXml(`<pic><blipFill><blip/></blipFill>${frame}</pic>`).documentElement;
  picture.getElementsByTagName('blip')[0]!.setAttribute('embed', id);
  return xml.importNode(picture, true);
}

/** The renderer skips embedded objects, such as equations. Shows their pictures. */
export function showObjectPictures(xml: Document): void {
  for (const object of Array.from(xml.getElementsByTagName('w:object'))) {
    const image = object.getElementsByTagName('v:imagedata')[0];
    const style = image?.parentElement?.getAttribute('style') ?? '';
    const id = image?.getAttribute('r:id');
    const [width, height] = [lengthIn(style, 'width'), lengthIn(style, 'height')];
    if (!id || !width || !height) continue;
    const drawing = parseXml('<drawing><inline><graphic><graphicData/></graphic></inline></drawing>').documentElement;
    drawing.getElementsByTagName('graphicData')[0]!.append(pictureElement(drawing.ownerDocument, id, width, height));
    object.replaceWith(xml.importNode(drawing, true));
  }
}

function lengthIn(style: string, name: string): number {
  const [, size, unit] = new RegExp(`(?:^|;)\\s*${name}:\\s*([\\d.]+)(pt|in|cm|mm|px)`).exec(style) ?? [];
  return unit ? Math.round(Number(size) * EMU_PER_UNIT[unit]!) : 0;
}
