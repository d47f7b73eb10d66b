import { element, wordElement } from './shapes.ts';

const EMU_PER_POINT = 12_700;
const SHAPES = new Set(['wsp', 'wgp', 'wpc', 'lockedCanvas']);
const GROUPS = new Set(['wgp', 'grpSp', 'wpc', 'lockedCanvas']);
const KINDS: Record<string, string> = { ellipse: 'oval', roundRect: 'roundrect', line: 'line' };
const THEME_COLORS: Record<string, string> = { tx1: 'dk1', tx2: 'dk2', bg1: 'lt1', bg2: 'lt2' };

/**
 * Word stores shapes in a new format, mostly with a copy in the old one. Keeps one of the two, in the old format, which
 * `showShapes` reads. So do pictures that lie over or behind the text, such as seals, because the renderer puts them
 * where the line has got to.
 */
export function convertDrawings(xml: Document): void {
  // Some editions of Word call this namespace "ve".
  for (const choice of xml.querySelectorAll('AlternateContent')) {
    const [drawn, copy] = ['Choice', 'Fallback'].map((name) => child(choice, name));
    // Some programs leave out the texts of groups in the copy.
    const texts = [drawn, copy].map((each) => each?.querySelectorAll('t').length ?? 0) as [number, number];
    const isComplete = !!copy?.firstElementChild && texts[1] >= texts[0];
    choice.replaceWith(...((isComplete ? copy : drawn)?.childNodes ?? []));
  }
  for (const drawing of Array.from(xml.getElementsByTagName('w:drawing')).toReversed()) {
    const frame = drawing.firstElementChild;
    const content = frame?.getElementsByTagName('a:graphicData')[0]?.firstElementChild;
    const isFree = frame?.localName === 'anchor' && !!child(frame, 'wrapNone');
    if (!frame || !content || !(SHAPES.has(content.localName) || (content.localName === 'pic' && isFree))) continue;
    const shape = convert(content, placeOf(frame), child(frame, 'extent'));
    const wrap = Array.from(frame.children).find(({ localName }) => /^wrap(?!None)/.test(localName))?.localName;
    if (wrap) {
      const type = wrap === 'wrapTopAndBottom' ? 'topAndBottom' : 'square';
      shape.append(xml.createElementNS('urn:schemas-microsoft-com:office:word', 'w10:wrap'));
      shape.lastElementChild!.setAttribute('type', type);
    }
    drawing.replaceWith(wordElement(drawing, 'pict', [shape]));
  }
}

const child = (parent: Element | undefined, name: string) =>
  Array.from(parent?.children ?? []).find(({ localName }) => localName === name);
const numberAttribute = (owner: Element | undefined, name: string) => Number(owner?.getAttribute(name)) || 0;
const points = (emu: number) => `${emu / EMU_PER_POINT}pt`;

function placeOf(frame: Element): string {
  const extent = child(frame, 'extent');
  const size = `width:${points(numberAttribute(extent, 'cx'))};height:${points(numberAttribute(extent, 'cy'))}`;
  if (frame.localName === 'inline') return size;
  const axes = [
    ['horizontal', 'positionH', 'margin-left'],
    ['vertical', 'positionV', 'margin-top'],
  ] as const;
  const places = axes.map(([axis, name, margin]) => {
    const position = child(frame, name);
    const offset = points(Number(child(position, 'posOffset')?.textContent) || 0);
    const aligned = child(position, 'align')?.textContent.trim() ?? 'absolute';
    const from = position?.getAttribute('relativeFrom') ?? '';
    return `${margin}:${offset};mso-position-${axis}:${aligned};mso-position-${axis}-relative:${from}`;
  });
  const layer = frame.getAttribute('behindDoc') === '1' ? -1 : Math.max(1, numberAttribute(frame, 'relativeHeight'));
  return `position:absolute;${size};${places.join(';')};z-index:${layer}`;
}

function convert(content: Element, place: string, frame?: Element): Element {
  const properties = child(content, 'spPr') ?? child(content, 'grpSpPr');
  const transform = child(properties, 'xfrm');
  const rotation = numberAttribute(transform, 'rot') / 60_000;
  const flip = `${transform?.getAttribute('flipH') === '1' ? 'x' : ''}${transform?.getAttribute('flipV') === '1' ? 'y' : ''}`;
  const style = content.localName === 'pic' ? place : `${place};rotation:${rotation};flip:${flip}`;
  if (GROUPS.has(content.localName)) return convertGroup(content, style, transform, frame);

  if (content.localName === 'pic') {
    const graphic = element(content, 'graphic', '', [element(content, 'graphicData', '', [content.cloneNode(true)])]);
    const picture = wordElement(content, 'drawing', [element(content, 'inline', '', [graphic])]);
    return element(content, 'shape', style, [picture]);
  }
  const form = child(properties, 'prstGeom')?.getAttribute('prst') ?? '';
  const kind = /connector/i.test(form) ? 'line' : (KINDS[form] ?? 'rect');
  const text = child(child(content, 'txbx'), 'txbxContent');
  const shape = element(content, kind, style, text ? [element(content, 'textbox', '', [text])] : []);
  const line = child(properties, 'ln');
  const references = child(content, 'style');
  paint(shape, ['fillcolor', 'filled'], properties, child(references, 'fillRef'));
  paint(shape, ['strokecolor', 'stroked'], line, child(references, 'lnRef'));
  if (line?.hasAttribute('w')) shape.setAttribute('strokeweight', points(numberAttribute(line, 'w')));
  return shape;
}

function convertGroup(group: Element, style: string, transform?: Element, frame?: Element): Element {
  const [offset, extent] = [child(transform, 'chOff'), child(transform, 'chExt') ?? frame];
  const members = Array.from(group.children).flatMap((member) => {
    const place = child(child(member, 'spPr') ?? child(member, 'grpSpPr'), 'xfrm');
    const [from, size] = [child(place, 'off'), child(place, 'ext')];
    if (!from || !size) return [];
    const [left, top] = [numberAttribute(from, 'x'), numberAttribute(from, 'y')];
    return convert(
      member,
      `left:${left};top:${top};width:${numberAttribute(size, 'cx')};height:${numberAttribute(size, 'cy')}`,
    );
  });
  const shape = element(group, 'group', style, members);
  shape.setAttribute('coordorigin', `${numberAttribute(offset, 'x')},${numberAttribute(offset, 'y')}`);
  if (extent) shape.setAttribute('coordsize', `${numberAttribute(extent, 'cx')},${numberAttribute(extent, 'cy')}`);
  return shape;
}

/** Takes the colour from the shape itself, or else from its style. */
function paint(shape: Element, [color, isPainted]: [string, string], own?: Element, style?: Element): void {
  const fill = Array.from(own?.children ?? []).find(({ localName }) => localName.endsWith('Fill'));
  const source = fill ?? (style?.getAttribute('idx') === '0' ? undefined : style);
  const chosen = source?.querySelector('srgbClr, schemeClr, prstClr');
  const value = chosen?.getAttribute('val');
  if (!chosen || !value) return shape.setAttribute(isPainted, 'f');
  const names = { srgbClr: `#${value}`, schemeClr: `var(--docx-${THEME_COLORS[value] ?? value}-color)` };
  shape.setAttribute(color, names[chosen.localName as keyof typeof names] ?? value);
}
