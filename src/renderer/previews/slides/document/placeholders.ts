import type { PresentationData, SlideData } from '@aiden0z/pptx-renderer';

const FILLS = ['solidFill', 'gradFill', 'pattFill', 'blipFill', 'grpFill', 'noFill'];
const GEOMETRY = ['prstGeom', 'custGeom'];
const FORMS = [FILLS, ['ln'], GEOMETRY];
const PLACE = ['xfrm'];
const UNITS_PER_DEGREE = 60_000;

type XmlNode = SlideData['nodes'][number]['source'];

const placeholderOf = (shape: XmlNode) => shape.child('nvSpPr').child('nvPr').child('ph');
const typeOf = (shape: XmlNode) => placeholderOf(shape).attr('type')?.replace('ctrTitle', 'title') ?? 'body';
const partOf = (shape: XmlNode | undefined, names: string[]) =>
  names.map((name) => shape?.child('spPr').child(name)).find((part) => part?.exists());

/**
 * The renderer takes only the place and the text style of a placeholder from its layout. Adds the angle, and the fill,
 * outline and form, without which white text would stand on a white slide.
 */
export function inheritForms(model: PresentationData, slide: SlideData): void {
  const layoutPath = model.slideToLayout.get(slide.index) ?? slide.layoutIndex;
  const layout = model.layouts.get(layoutPath);
  const master = model.masters.get(model.layoutToMaster.get(layoutPath) ?? '');
  const background = layout?.background ?? master?.background;
  for (const tree of [layout?.spTree, master?.spTree]) fillFromBackground(tree?.element, background);
  for (const node of slide.nodes) {
    if (node.nodeType === 'shape' && fillFromBackground(node.source.element, slide.background ?? background)) {
      node.fill = partOf(node.source, FILLS);
    }
    if (node.nodeType !== 'shape' || !node.placeholder) continue;
    const text = node.source.child('txBody').element?.textContent.trim();
    const properties = node.source.child('spPr').element;
    if (!text || !properties) continue;
    const index = placeholderOf(node.source).attr('idx') ?? '0';
    const inLayout = layout?.placeholders.find((each) => (placeholderOf(each.node).attr('idx') ?? '0') === index)?.node;
    const inMaster = master?.placeholders.find((each) => typeOf(each) === typeOf(inLayout ?? node.source));
    if (!partOf(node.source, PLACE)) {
      node.rotation = ((partOf(inLayout, PLACE) ?? partOf(inMaster, PLACE))?.numAttr('rot') ?? 0) / UNITS_PER_DEGREE;
    }
    for (const names of FORMS) {
      if (partOf(node.source, names) || (names !== GEOMETRY && node.source.child('style').exists())) continue;
      const inherited = partOf(inLayout, names) ?? partOf(inMaster, names);
      // A picture would be looked up among those of the slide.
      if (inherited?.element && inherited.localName !== 'blipFill') {
        properties.append(properties.ownerDocument.importNode(inherited.element, true));
      }
    }
    node.fill = partOf(node.source, FILLS);
    node.line = partOf(node.source, ['ln']);
    const preset = partOf(node.source, ['prstGeom']);
    node.presetGeometry = preset?.attr('prst');
    for (const guide of preset?.child('avLst').children('gd') ?? []) {
      node.adjustments.set(guide.attr('name') ?? '', Number(guide.attr('fmla')?.replace('val ', '')));
    }
    node.customGeometry = partOf(node.source, ['custGeom']);
  }
}

/** Shapes may ask for the fill of the slide, which the renderer doesn't know. Returns whether one was filled. */
function fillFromBackground(root: Element | null | undefined, background: XmlNode | undefined): boolean {
  const shapes = root?.hasAttribute('useBgFill') ? [root] : Array.from(root?.querySelectorAll('[useBgFill="1"]') ?? []);
  const properties = background?.child('bgPr');
  const fill = FILLS.map((name) => properties?.child(name)).find(
    (each) => each?.exists() && each.localName !== 'blipFill',
  );
  const color = background?.child('bgRef').element?.firstElementChild;
  for (const shape of shapes) {
    shape.removeAttribute('useBgFill');
    const form = Array.from(shape.children).find(({ localName }) => localName === 'spPr');
    if (!form) continue;
    if (fill?.element) form.append(form.ownerDocument.importNode(fill.element, true));
    else if (color) {
      const solid = form.ownerDocument.createElementNS(color.namespaceURI, 'solidFill');
      solid.append(form.ownerDocument.importNode(color, true));
      form.append(solid);
    }
  }
  return shapes.length > 0;
}
