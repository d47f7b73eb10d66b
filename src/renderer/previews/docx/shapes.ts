type Style = Partial<Record<string, string>>;

/** In points. */
interface Size {
  width: number;
  height: number;
}

const EMU_PER_POINT = 12_700;
const VML = 'urn:schemas-microsoft-com:vml';
const POINTS: Record<string, number> = { pt: 1, in: 72, cm: 72 / 2.54, mm: 72 / 25.4, px: 0.75 };
/** The usual distances from the edges of a page, since a header's shape doesn't know its page. */
const MARGIN = { left: 90, top: 72 };
/** Half the width of the text on a page of A4. */
const HALF_COLUMN = 200;
const HAIRLINE = 0.75;
const CORNERS: Record<string, string> = { oval: '50%', roundrect: '8pt' };
const CONNECTOR = /^#_x0000_t(?:20|3[2-9]|40)$/;

/**
 * The renderer shows pictures, lines, and the text of one kind of shape. So every shape becomes one of these, at its
 * place. Reports shapes that can't be drawn.
 */
export function showShapes(xml: Document, onOmitted: () => void): void {
  const isHeader = /^w:(?:hdr|ftr)$/.test(xml.documentElement.tagName);
  // Inner ones first, because a text box may hold further shapes.
  for (const picture of Array.from(xml.getElementsByTagName('w:pict')).toReversed()) {
    for (const shape of Array.from(picture.children)) {
      const style = readStyle(shape);
      const { width, height } = sizeOf(shape, style);
      const isRule = shape.getAttribute('o:hr') === 't';
      const isShown = ((width && height) || isRule) && style.visibility !== 'hidden';
      const css = isRule ? 'width:100%' : place(style, { width, height }, isHeader ? 'header' : wrapOf(shape));
      const drawn = isShown ? drawShape(shape, css, { width, height }) : undefined;
      if (isShown && !drawn) onOmitted();
      if (drawn) shape.replaceWith(drawn);
      else if (shape.namespaceURI === VML) shape.remove();
      if (drawn && style.position === 'absolute') moveToStart(picture);
    }
  }
}

/** Its place counts from the start of its paragraph, but the renderer would count from where it stands in the text. */
function moveToStart(picture: Element): void {
  const paragraph = picture.closest('p');
  const properties = Array.from(paragraph?.children ?? []).find(({ localName }) => localName === 'pPr');
  const run = wordElement(picture, 'r', [picture]);
  if (properties) properties.after(run);
  else paragraph?.prepend(run);
}

function sizeOf(shape: Element, style: Style): Size {
  const [from, to] = ['from', 'to'].map((name) => shape.getAttribute(name)?.split(',').map(lengthOf));
  if (!from || !to) {
    const isLine = shape.localName === 'line';
    const [width, height] = [lengthOf(style.width), lengthOf(style.height)];
    return isLine ? { width: width || HAIRLINE, height: height || HAIRLINE } : { width, height };
  }
  const [width, height] = [0, 1].map((axis) => Math.abs((to[axis] ?? 0) - (from[axis] ?? 0)) || HAIRLINE);
  return { width: width!, height: height! };
}

function readStyle(shape: Element): Style {
  const pairs = (shape.getAttribute('style') ?? '').split(';').map((entry) => entry.split(':'));
  return Object.fromEntries(pairs.map(([name = '', value = '']) => [name.trim(), value.trim()]));
}

function lengthOf(text = ''): number {
  const [, size, unit = 'px'] = /^(-?[\d.]+)(pt|in|cm|mm|px)?$/.exec(text) ?? [];
  return (Number(size) || 0) * POINTS[unit]!;
}

function wrapOf(shape: Element): string | undefined {
  return shape.getElementsByTagName('w10:wrap')[0]?.getAttribute('type') ?? undefined;
}

/** Returns the CSS that puts a shape where the document wants it. `wrap` is how the text flows around it. */
function place(style: Style, { width, height }: Size, wrap: string | undefined): string {
  if (style.position !== 'absolute') return 'vertical-align:bottom';
  const [x, y] = [lengthOf(style['margin-left'] ?? style.left), lengthOf(style['margin-top'] ?? style.top)];
  const [across, down] = [style['mso-position-horizontal'], style['mso-position-vertical']];
  const [acrossFrom, downFrom] = ['horizontal', 'vertical'].map((axis) => style[`mso-position-${axis}-relative`]);

  // Text must not lie under the shape, so the shape takes its space in the flow.
  if (wrap === 'topAndBottom')
    return `display:block;margin:${across === 'center' ? '0 auto' : `0 0 0 ${Math.max(0, x)}pt`}`;
  if (wrap && wrap !== 'header' && wrap !== 'none') {
    const indent = Math.max(0, acrossFrom === 'page' ? x - MARGIN.left : x);
    return across === 'right' || indent > HALF_COLUMN ? 'float:right' : `float:left;margin-left:${indent}pt`;
  }

  const margins = { left: acrossFrom === 'page' ? 0 : MARGIN.left, top: downFrom === 'page' ? 0 : MARGIN.top };
  const places: Record<string, string> = {
    center: `left:calc(50% - ${width / 2}pt)`,
    right: `right:${margins.left}pt`,
    left: `left:${margins.left}pt`,
  };
  const heights: Record<string, string> = {
    center: `top:calc(50% - ${height / 2}pt)`,
    bottom: `bottom:${margins.top}pt`,
    top: `top:${margins.top}pt`,
  };
  const isOnPage = (from: string | undefined) => from === 'page' || from === 'margin';
  return [
    'position:absolute',
    places[across ?? ''] ?? (isOnPage(acrossFrom) ? `left:${margins.left + x}pt` : `margin-left:${x}pt`),
    heights[down ?? ''] ?? (isOnPage(downFrom) ? `top:${margins.top + y}pt` : `margin-top:${y}pt`),
    // What stands in a header lies behind the text of the page.
    `z-index:${wrap === 'header' ? 0 : Number(style['z-index']) || 0}`,
  ].join(';');
}

/** Returns undefined if the shape has neither text nor a form that can be drawn. */
function drawShape(shape: Element, css: string, size: Size): Element | undefined {
  const child = (name: string) => Array.from(shape.children).find(({ localName }) => localName === name);
  const { rotation, height } = readStyle(shape);
  const turn = Number(rotation) ? `;transform:rotate(${Number(rotation)}deg)` : '';
  const frame = `${css};height:${size.height || lengthOf(height)}pt${size.width ? `;width:${size.width}pt` : ''}${turn}`;

  const drawing = child('drawing');
  if (drawing) return element(shape, 'shape', frame, [textBox(shape, [fitPicture(drawing, size)])]);
  const image = child('imagedata');
  if (image) return element(shape, 'shape', `${frame}${image.hasAttribute('gain') ? ';opacity:.3' : ''}`, [image]);
  if (shape.localName === 'group') return element(shape, 'shape', frame, [textBox(shape, groupContent(shape, size))]);
  const line = lineOf(shape, size);
  if (line) return element(shape, 'shape', frame, [line]);

  const drawn = child('textpath')?.getAttribute('string');
  if (drawn) {
    const opacity = Number(child('fill')?.getAttribute('opacity') ?? 1) || 1;
    const look = `;color:${colorOf(shape, 'fillcolor') ?? 'black'};opacity:${opacity};font-size:${fontSize(drawn, size)}pt`;
    return element(shape, 'shape', frame + look, [textBox(shape, [paragraph(shape, drawn)])]);
  }
  const content = shape.getElementsByTagName('w:txbxContent')[0];
  const isPlain = ['rect', 'oval', 'roundrect'].includes(shape.localName);
  if (!content && !isPlain) return undefined;
  const paint = `;box-sizing:border-box;padding:3.6pt 7.2pt;border-radius:${CORNERS[shape.localName] ?? 0};${paintOf(shape)}`;
  return element(shape, 'shape', frame + paint, content ? [textBox(shape, Array.from(content.childNodes))] : []);
}

export function element(shape: Element, name: string, style: string, children: Node[]): Element {
  const created = shape.ownerDocument.createElementNS(VML, `v:${name}`);
  if (style) created.setAttribute('style', style);
  created.append(...children);
  return created;
}

export function wordElement(shape: Element, name: string, children: (Node | string)[]): Element {
  const created = shape.ownerDocument.createElementNS(shape.ownerDocument.documentElement.namespaceURI, `w:${name}`);
  created.append(...children);
  return created;
}

/** Returns a paragraph with only the picture. */
function fitPicture(drawing: Element, { width, height }: Size): Element {
  const [offset, extent] = ['off', 'ext'].map((name) => drawing.querySelector(`xfrm > ${name}`));
  offset?.remove();
  extent?.setAttribute('cx', String(width * EMU_PER_POINT));
  extent?.setAttribute('cy', String(height * EMU_PER_POINT));
  return wordElement(drawing, 'p', [wordElement(drawing, 'r', [drawing])]);
}

function textBox(shape: Element, content: Node[]): Element {
  return element(shape, 'textbox', '', [wordElement(shape, 'txbxContent', content)]);
}

function paragraph(shape: Element, text: string): Element {
  return wordElement(shape, 'p', [wordElement(shape, 'r', [wordElement(shape, 't', [text])])]);
}

/** The members of a group have places in a scale of its own. */
function groupContent(group: Element, size: Size): Node[] {
  const [wide, high] = pointOf(group.getAttribute('coordsize') ?? '1000,1000');
  const [originX, originY] = pointOf(group.getAttribute('coordorigin') ?? '');
  const [scaleX, scaleY] = [size.width / (wide || 1000), size.height / (high || 1000)];
  const members = Array.from(group.children).flatMap((shape) => {
    const style = readStyle(shape);
    const [fromX, fromY] = pointOf(shape.getAttribute('from') ?? `${style.left ?? 0},${style.top ?? 0}`);
    const [toX, toY] = pointOf(shape.getAttribute('to') ?? '');
    const isLine = shape.hasAttribute('to');
    const width = isLine ? Math.abs(toX - fromX) : Number.parseFloat(style.width ?? '');
    const height = isLine ? Math.abs(toY - fromY) : Number.parseFloat(style.height ?? '');
    if (!(width >= 0 && height >= 0)) return [];
    const x = (isLine ? Math.min(fromX, toX) : fromX) - originX;
    const y = (isLine ? Math.min(fromY, toY) : fromY) - originY;
    if (isLine && (toX - fromX) * (toY - fromY) < 0) shape.setAttribute('style', 'flip:x');
    const css = `position:absolute;left:${x * scaleX}pt;top:${y * scaleY}pt`;
    return drawShape(shape, css, { width: width * scaleX, height: height * scaleY }) ?? [];
  });
  return [wordElement(group, 'p', [wordElement(group, 'r', [wordElement(group, 'pict', members)])])];
}

function pointOf(text: string): [x: number, y: number] {
  const [x, y] = text.split(',').map((part) => Number.parseFloat(part) || 0);
  return [x ?? 0, y ?? 0];
}

function lineOf(shape: Element, { width, height }: Size): Element | undefined {
  if (shape.localName !== 'line' && !CONNECTOR.test(shape.getAttribute('type') ?? '')) return undefined;
  const flip = readStyle(shape).flip ?? '';
  const [from, to] = flip === 'x' || flip === 'y' ? [height, 0] : [0, height];
  const line = element(shape, 'line', '', [element(shape, 'stroke', '', [])]);
  line.setAttribute('from', `0,${from}pt`);
  line.setAttribute('to', `${width}pt,${to}pt`);
  line.firstElementChild!.setAttribute('color', colorOf(shape, 'strokecolor') ?? 'black');
  return line;
}

/** Word adds the place of the colour in the theme, as in "#4472c4 [3204]". */
function colorOf(shape: Element, name: string): string | undefined {
  return /^(?:#[\da-f]{3,6}|var\(--docx-\w+-color\)|[a-z]+)(?= |$)/i.exec(shape.getAttribute(name) ?? '')?.[0];
}

function paintOf(shape: Element): string {
  const has = (name: string) => !['f', 'false'].includes(shape.getAttribute(name) ?? '');
  const fill = has('filled') ? `background:${colorOf(shape, 'fillcolor') ?? 'white'};` : '';
  const weight = lengthOf(shape.getAttribute('strokeweight') ?? '') || 0.75;
  return has('stroked') ? `${fill}border:${weight}pt solid ${colorOf(shape, 'strokecolor') ?? 'black'}` : fill;
}

/** Word fits the letters of a drawn text into its shape. */
function fontSize(text: string, { width, height }: Size): number {
  const letters = Array.from(text, (letter) => (letter > '\u2e80' ? 1 : 0.6)).reduce((a, b) => a + b, 0);
  return Math.min(height * 0.8, width / letters);
}
