import { decodeXmlText } from './xml-text.ts';

const DRAWN_MAX = 100_000;
const DEPTH_MAX = 1000;

const USE = /<(?:[\w-]+:)?use[\s/>]/;
const NO_ELEMENT = /<!--[^]*?-->|<!\[CDATA\[[^]*?\]\]>|<\?[^]*?\?>/g;
const TAG = /<(\/?)(?:[\w-]+:)?([\w.-]+)((?:\s+[^\s=<>/]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>/g;
const ID = /\sid\s*=\s*(?:"([^"]*)"|'([^']*)')/;
const HREF = /\s(?:[\w-]+:)?href\s*=\s*(?:"([^"]*)"|'([^']*)')/;

interface Drawn {
  children: Drawn[];
  /** The id of the element that a "use" element draws again. */
  target?: string;
}

/**
 * Whether an SVG would freeze the window. Each "use" element draws a whole group once more, so with a few nested ones
 * a short file means billions of elements.
 */
export function isSvgTooComplex(svg: string): boolean {
  if (!USE.test(svg)) return false;
  const root: Drawn = { children: [] };
  const open = [root];
  const byId = new Map<string, Drawn>();
  for (const [, isEnd, name, attributes = '', isEmpty] of svg.replace(NO_ELEMENT, '').matchAll(TAG)) {
    if (isEnd) {
      open.pop();
      continue;
    }
    const target = name === 'use' ? valueOf(HREF, attributes)?.replace(/^#/, '') : undefined;
    // An entity of the file's own could stand for any id.
    if (open.length === 0 || open.length > DEPTH_MAX || target?.includes('&')) return true;
    const element: Drawn = { children: [], target };
    const id = valueOf(ID, attributes);
    if (id !== undefined && !byId.has(id)) byId.set(id, element);
    open.at(-1)!.children.push(element);
    if (!isEmpty) open.push(element);
  }

  const counts = new Map<Drawn, number>();
  function count(element: Drawn): number {
    const known = counts.get(element);
    if (known !== undefined) return known;
    // An element that contains itself isn't drawn again.
    counts.set(element, 0);
    const target = element.target === undefined ? undefined : byId.get(element.target);
    const parts = target ? [...element.children, target] : element.children;
    const total = parts.reduce((sum, part) => sum + count(part), 1);
    counts.set(element, total);
    return total;
  }
  return count(root) > DRAWN_MAX;
}

function valueOf(attribute: RegExp, attributes: string): string | undefined {
  const [, quoted, single] = attribute.exec(attributes) ?? [];
  const value = quoted ?? single;
  return value === undefined ? undefined : decodeXmlText(value);
}
