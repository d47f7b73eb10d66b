import { decodeXmlText } from './xml-text.ts';

const DRAWN_MAX = 100_000;
/** An animated SVG is drawn again for each frame, for as long as it is in sight. */
const DRAWN_MAX_ANIMATED = 20_000;
const DEPTH_MAX = 1000;
/** A filter around another has its result computed several times, so a few more levels would take minutes. */
const FILTER_DEPTH_MAX = 3;

const COSTLY = /<(?:[\w-]+:)?(?:use|filter)[\s/>]|(?:blur|drop-shadow)\(/;
const ANIMATED = /animat|@keyframes|<(?:[\w-]+:)?set\s/i;
const NO_ELEMENT = /<!--[^]*?-->|<!\[CDATA\[[^]*?\]\]>|<\?[^]*?\?>/g;
const TAG = /<(\/?)(?:[\w-]+:)?([\w.-]+)((?:\s+[^\s=<>/]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>/g;
const ID = /\sid\s*=\s*(?:"([^"]*)"|'([^']*)')/;
const CLASS = /\sclass\s*=\s*(?:"([^"]*)"|'([^']*)')/;
const HREF = /\s(?:[\w-]+:)?href\s*=\s*(?:"([^"]*)"|'([^']*)')/;

const RULE = /(?<![^{}<>])([^{}<>]*)\{([^{}]*)\}/g;
const FILTER = /url\(\s*["']?#([^"')]+)|(?:blur|drop-shadow)\(/g;

/** What the steps of a filter cost, as a number of drawn elements. Some read thousands of pixels for each one. */
const STEP_COST = 50;
const BLUR_COST = 500;
const STEP_COSTS: Record<string, number> = {
  feGaussianBlur: BLUR_COST,
  feDropShadow: BLUR_COST,
  feConvolveMatrix: 10_000,
  feMorphology: 10_000,
};

interface Drawn {
  name: string;
  attributes: string;
  children: Drawn[];
  /** The id of the element that a "use" element draws again. */
  target?: string;
  /** How many filters lie around each other in it. */
  filterDepth?: number;
}

/**
 * Whether an SVG would freeze the window. Each "use" element draws a whole group once more, so with a few nested ones
 * a short file means billions of elements. A few dozen filters can take as long.
 */
export function isSvgTooComplex(svg: string): boolean {
  if (!COSTLY.test(svg)) return false;
  const root: Drawn = { name: '', attributes: '', children: [] };
  const open = [root];
  const byId = new Map<string, Drawn>();
  for (const [, isEnd, name = '', attributes = '', isEmpty] of svg.replace(NO_ELEMENT, '').matchAll(TAG)) {
    if (isEnd) {
      open.pop();
      continue;
    }
    const target = name === 'use' ? valueOf(HREF, attributes)?.replace(/^#/, '') : undefined;
    // An entity of the file's own could stand for any id.
    if (open.length === 0 || open.length > DEPTH_MAX || target?.includes('&')) return true;
    const element: Drawn = { name, attributes, children: [], target };
    const id = valueOf(ID, attributes);
    if (id !== undefined && !byId.has(id)) byId.set(id, element);
    open.at(-1)!.children.push(element);
    if (!isEmpty) open.push(element);
  }

  const filterCosts = new Map(
    Array.from(byId, ([id, element]) => [id, element.name === 'filter' ? stepsCost(element) : 0]),
  );
  /** What the filters cost that are named in the attributes of an element or in a rule of a style sheet. */
  function costIn(text: string): number {
    if (!/[(&]/.test(text)) return 0;
    const filters = Array.from(decodeXmlText(text).matchAll(FILTER));
    return filters.reduce((sum, [, id]) => sum + (id === undefined ? BLUR_COST : (filterCosts.get(id) ?? 0)), 0);
  }

  /** By the name of an element, a class or an id. */
  const ruleCosts = new Map<string, number>();
  for (const [, selector = '', rule = ''] of svg.matchAll(RULE)) {
    const cost = costIn(rule);
    const names = cost > 0 ? selector.match(/[^\s.#,+~:[\]]+/g) : undefined;
    for (const name of names ?? []) ruleCosts.set(name, cost + (ruleCosts.get(name) ?? 0));
  }

  function ownCost({ name, attributes }: Drawn): number {
    const own = 1 + costIn(attributes);
    if (ruleCosts.size === 0) return own;
    const names = [valueOf(CLASS, attributes), valueOf(ID, attributes)].flatMap((value) => value?.split(/\s+/) ?? []);
    return ['*', name, ...names].reduce((sum, each) => sum + (ruleCosts.get(each) ?? 0), own);
  }

  const counts = new Map<Drawn, number>();
  function count(element: Drawn): number {
    const known = counts.get(element);
    if (known !== undefined) return known;
    // An element that contains itself isn't drawn again.
    counts.set(element, 0);
    const target = element.target === undefined ? undefined : byId.get(element.target);
    const parts = target ? [...element.children, target] : element.children;
    const own = ownCost(element);
    let total = own;
    let filterDepth = 0;
    for (const part of parts) {
      total += count(part);
      filterDepth = Math.max(filterDepth, part.filterDepth ?? 0);
    }
    element.filterDepth = own > 1 ? filterDepth + 1 : filterDepth;
    if (element.filterDepth > FILTER_DEPTH_MAX) total = Infinity;
    counts.set(element, total);
    return total;
  }
  return count(root) > (ANIMATED.test(svg) ? DRAWN_MAX_ANIMATED : DRAWN_MAX);
}

function stepsCost({ children }: Drawn): number {
  const steps = children.flatMap((step) => [step, ...step.children]);
  // A step with a second input may have all steps before it computed twice.
  const joins = steps.filter(({ name, attributes }) => name === 'feMergeNode' || /\sin2\s*=/.test(attributes));
  return steps.reduce((sum, { name }) => sum + (STEP_COSTS[name] ?? STEP_COST), 2 ** joins.length);
}

function valueOf(attribute: RegExp, attributes: string): string | undefined {
  const [, quoted, single] = attribute.exec(attributes) ?? [];
  const value = quoted ?? single;
  return value === undefined ? undefined : decodeXmlText(value);
}
