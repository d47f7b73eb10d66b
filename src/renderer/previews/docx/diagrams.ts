import type { ThemePalette } from '#shared/workbook/theme';
import { chartAccentColors } from '#shared/workbook/theme';

const EMU_PER_PIXEL = 9525;
const SVG = 'http://www.w3.org/2000/svg';
const DEFAULT_TEXT_SIZE = 1000;

/** Draws the shapes that Word stores for a diagram: boxes with their text, but not arrows and other forms. */
export function diagramSvg(shapes: Document, palette: ThemePalette, size: { width: number; height: number }): string {
  const svg = document.createElementNS(SVG, 'svg');
  svg.setAttribute('xmlns', SVG);
  svg.setAttribute('width', String(size.width));
  svg.setAttribute('height', String(size.height));
  for (const shape of Array.from(shapes.getElementsByTagName('dsp:sp'))) svg.append(...drawShape(shape, palette));
  return new XMLSerializer().serializeToString(svg);
}

function drawShape(shape: Element, palette: ThemePalette): Element[] {
  const first = (within: Element | undefined, name: string) => within?.getElementsByTagName(name)[0];
  const form = first(shape, 'dsp:spPr');
  const fill = colorOf(
    Array.from(form?.children ?? []).find(({ localName }) => localName === 'solidFill'),
    palette,
  );
  const paragraphs = Array.from(shape.getElementsByTagName('a:p'), ({ textContent }) => textContent.trim());
  const text = paragraphs.filter(Boolean).join('\n');
  const kind = first(form, 'a:prstGeom')?.getAttribute('prst') ?? '';
  const isBox = /rect$/i.test(kind) || kind === 'ellipse';
  const box = placeOf(first(form, 'a:xfrm'));
  const textBox = placeOf(first(shape, 'dsp:txXfrm')) ?? box;
  if (!box || !textBox) return [];

  const drawn: Element[] = [];
  if (isBox || text) {
    const rect = document.createElementNS(SVG, 'rect');
    set(rect, { ...box, rx: kind === 'ellipse' ? box.width / 2 : kind === 'roundRect' ? 6 : 0 });
    set(rect, { fill: fill ?? 'none', stroke: fill && 'white' });
    drawn.push(rect);
  }
  if (text) {
    const host = document.createElementNS(SVG, 'foreignObject');
    set(host, textBox);
    const label = document.createElement('div');
    const points = Number(first(shape, 'a:rPr')?.getAttribute('sz') ?? DEFAULT_TEXT_SIZE) / 100;
    const color = colorOf(first(first(shape, 'a:rPr'), 'a:solidFill'), palette) ?? (isDark(fill) ? 'white' : 'black');
    label.setAttribute(
      'style',
      `display:flex;align-items:center;justify-content:center;height:100%;text-align:center;white-space:pre-wrap;font:${points}pt 'Microsoft YaHei',sans-serif;color:${color}`,
    );
    label.textContent = text;
    host.append(label);
    drawn.push(host);
  }
  return drawn;
}

function set(element: Element, attributes: Record<string, string | number | undefined>): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, String(value));
  }
}

function placeOf(transform: Element | undefined) {
  const [offset, extent] = ['a:off', 'a:ext'].map((name) => transform?.getElementsByTagName(name)[0]);
  if (!offset || !extent) return undefined;
  const read = (element: Element, name: string) => Number(element.getAttribute(name)) / EMU_PER_PIXEL || 0;
  return { x: read(offset, 'x'), y: read(offset, 'y'), width: read(extent, 'cx'), height: read(extent, 'cy') };
}

function colorOf(fill: Element | undefined, palette: ThemePalette): string | undefined {
  const color = fill?.firstElementChild;
  const value = color?.getAttribute('val') ?? '';
  if (color?.localName === 'srgbClr' && /^[\da-f]{6}$/i.test(value)) return `#${value}`;
  const accent = /^accent(\d)$/.exec(value)?.[1];
  if (accent) return chartAccentColors(palette)[Number(accent) - 1];
  return value === 'lt1' ? 'white' : value === 'dk1' ? 'black' : undefined;
}

function isDark(color: string | undefined): boolean {
  const channels = /^#(..)(..)(..)$/
    .exec(color ?? '')
    ?.slice(1)
    .map((hex) => Number.parseInt(hex, 16));
  return !!channels && channels.reduce((a, b) => a + b, 0) < 450;
}
