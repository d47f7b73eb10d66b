export type PptxLayer = 'slide' | 'layout' | 'master';

/** An XML element. Its children are keyed by qualified name, with a list for a repeated name. */
export type SourceTree = Record<string, unknown>;

export interface PptxNode {
  offset: { x: number; y: number };
  extent: { w: number; h: number };
  order?: number;
  source?: SourceTree;
}

export interface PptxNodeRect {
  index: number;
  layer: PptxLayer;
  order: number;
  x: number;
  y: number;
  w: number;
  h: number;
  source: PptxNode;
}

export interface PptxShapeColors {
  fill?: string;
  line?: string;
  font?: string;
}

const NAME_GROUPS = ['p:nvSpPr', 'p:nvPicPr', 'p:nvGrpSpPr', 'p:nvGraphicFramePr', 'p:nvCxnSpPr'];

export function extractPptxNodeRects(nodes: unknown, layer: PptxLayer): PptxNodeRect[] {
  if (!Array.isArray(nodes)) return [];
  return nodes.flatMap((node: PptxNode | undefined, index) => {
    if (!node?.offset || !node.extent) return [];
    const { x, y } = node.offset;
    const { w, h } = node.extent;
    if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) return [];
    return { index, layer, order: typeof node.order === 'number' ? node.order : index, x, y, w, h, source: node };
  });
}

export function findSmallestContainingNode(rects: PptxNodeRect[], x: number, y: number): PptxNodeRect | undefined {
  return rects
    .filter((rect) => x >= rect.x && x <= rect.x + rect.w && y >= rect.y && y <= rect.y + rect.h)
    .toSorted((one, other) => one.w * one.h - other.w * other.h)[0];
}

export function extractPptxShapeName(source: unknown): string {
  return NAME_GROUPS.map((group) => attribute(child(child(source, group), 'p:cNvPr'), 'name')).find(Boolean) ?? '';
}

export function extractPptxShapeColors(source: unknown): PptxShapeColors {
  const properties = child(source, 'p:spPr');
  const fill = child(properties, 'a:noFill') ? '无' : findFirstColor(child(properties, 'a:solidFill'), 6);
  const line = findFirstColor(child(properties, 'a:ln'), 6);
  const font = findFirstColor(child(source, 'p:txBody'), 10);
  return { ...(fill && { fill }), ...(line && { line }), ...(font && { font }) };
}

export function findFirstColor(subtree: unknown, depth: number): string | undefined {
  if (!isTree(subtree) || depth <= 0) return undefined;
  for (const [name, value] of Object.entries(subtree)) {
    const isColor = name === 'a:srgbClr' || name === 'a:schemeClr';
    for (const element of [value].flat()) {
      const color = (isColor && formatColor(element)) || findFirstColor(element, depth - 1);
      if (color) return color;
    }
  }
  return undefined;
}

export function formatColor(element: unknown): string | undefined {
  const value = attribute(element, 'val');
  if (!value) return undefined;
  return /^[\da-f]{6}$/i.test(value) ? `#${value.toUpperCase()}` : `主题色:${value}`;
}

export function sourceTreeOf(element: Element): SourceTree {
  const tree: SourceTree = {};
  if (element.hasAttributes()) {
    tree.attrs = Object.fromEntries(Array.from(element.attributes, ({ name, value }) => [name, value]));
  }
  if (element.childElementCount === 0 && element.textContent) tree.text = element.textContent;
  for (const name of new Set(Array.from(element.children, ({ tagName }) => tagName))) {
    const trees = [...element.children].filter(({ tagName }) => tagName === name).map(sourceTreeOf);
    tree[name] = trees.length === 1 ? trees[0] : trees;
  }
  return tree;
}

function isTree(value: unknown): value is SourceTree {
  return typeof value === 'object' && value !== null;
}

function child(tree: unknown, name: string): unknown {
  return isTree(tree) ? [tree[name]].flat()[0] : undefined;
}

function attribute(element: unknown, name: string): string {
  const value = child(child(element, 'attrs'), name);
  return typeof value === 'string' ? value.trim() : '';
}
