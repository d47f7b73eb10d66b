import DOMPurify from 'dompurify';
import { isSvgTooComplex } from '#shared/files/svg-complexity';

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';
const SVG_PREVIEW_MAX_CHARS = 1_000_000;
const SVG_FORBIDDEN_ELEMENTS = 'script, foreignObject, iframe, object, embed, audio, video';
const ACTIVE_VALUE = /javascript:|url\s*\(\s*['"]?\s*(?:https?:|\/\/)/i;

function isSafeSvgHref(href: string): boolean {
  return /^(?:#|data:image\/(?:png|jpe?g|gif|webp|bmp|avif)[;,])/i.test(href);
}

/** Returns the SVG without scripts, embedded documents and external references. Throws if it is not plain SVG. */
export function sanitizeSvgForPreview(source: string): string {
  const svg = parseSvg(source.trim());
  if (isSvgTooComplex(source)) throw new Error('svg too complex');
  const root = svg.documentElement;
  for (const element of root.querySelectorAll(SVG_FORBIDDEN_ELEMENTS)) element.remove();
  for (const style of root.querySelectorAll('style')) {
    if (/@import/i.test(style.textContent) || ACTIVE_VALUE.test(style.textContent)) style.remove();
  }
  for (const node of Array.from(svg.childNodes)) if (node instanceof ProcessingInstruction) node.remove();
  for (const element of [root, ...root.querySelectorAll('*')]) {
    for (const attribute of Array.from(element.attributes)) {
      if (!isSafeAttribute(attribute)) element.removeAttributeNode(attribute);
    }
  }
  DOMPurify.sanitize(root, {
    IN_PLACE: true,
    USE_PROFILES: { svg: true, svgFilters: true },
    // Safe here, because only references within the document are left, and animations can't change them.
    ADD_TAGS: ['use', 'animate', 'set'],
    ADD_ATTR: ['dominant-baseline', 'from', 'to', 'calcmode'],
    // This would drop ids such as "title", and the result is never inserted into the page.
    SANITIZE_DOM: false,
  });
  return new XMLSerializer().serializeToString(svg);
}

function parseSvg(text: string): Document {
  if (!text) throw new Error('empty svg');
  if (text.length > SVG_PREVIEW_MAX_CHARS) throw new Error('svg too large');
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new Error('unsupported svg');
  const svg = new DOMParser().parseFromString(text, 'image/svg+xml');
  if (svg.querySelector('parsererror')) throw new Error('invalid svg');
  const root = svg.documentElement;
  if (root.localName.toLowerCase() !== 'svg') throw new Error('not svg');
  if (root.namespaceURI === SVG_NAMESPACE) return svg;
  if (root.namespaceURI || root.hasAttribute('xmlns')) throw new Error('not svg namespace');
  // Elements get their namespace while parsing, so adding the attribute afterwards would not be enough.
  return parseSvg(new XMLSerializer().serializeToString(root).replace(/^<svg/i, `$& xmlns="${SVG_NAMESPACE}"`));
}

function isSafeAttribute({ localName, value }: Attr): boolean {
  const name = localName.toLowerCase();
  if (name.startsWith('on')) return false;
  return name === 'href' ? isSafeSvgHref(value.trim()) : !ACTIVE_VALUE.test(value);
}
