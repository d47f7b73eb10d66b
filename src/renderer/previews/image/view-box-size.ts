import { attributeOf } from '#shared/files/xml-text';
import { decodeBase64 } from '../preview-bytes.ts';
import type { Size } from '../use-element-size.ts';

const SVG_URL = 'data:image/svg+xml;base64,';
/** Of the Base64 text, a multiple of 4. */
const HEAD_CHARS = 64 * 1024;

/** The size of an SVG that only has a view box. Browsers report at most 300 × 150 for it. */
export function viewBoxSize(url: string): Size | undefined {
  if (!url.startsWith(SVG_URL)) return undefined;
  const head = url.slice(SVG_URL.length, SVG_URL.length + HEAD_CHARS);
  const [root] = /<(?:\w+:)?svg\s[^]*/.exec(new TextDecoder().decode(decodeBase64(head))) ?? [];
  const hasSize = ['width', 'height'].some((name) => /[\da-z]$/i.test(attributeOf(root, name)?.trim() ?? ''));
  const [, , width = 0, height = 0] =
    attributeOf(root, 'viewBox')
      ?.trim()
      .split(/[\s,]+/)
      .map(Number) ?? [];
  return !hasSize && width > 0 && height > 0 ? { width, height } : undefined;
}
