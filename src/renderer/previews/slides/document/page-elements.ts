export interface SlideNode {
  id: string;
  name: string;
  nodeType: string;
  text?: string;
  position: { x: number; y: number };
  size: { w: number; h: number };
  /** The widths of a table's grid columns. */
  columns?: number[];
  rows?: { height: number; cells: SlideTableCell[] }[];
}

interface SlideTableCell {
  text: string;
  gridSpan: number;
  rowSpan: number;
  /** Covered by a cell to its left. */
  hMerge: boolean;
  /** Covered by a cell above it. */
  vMerge: boolean;
}

/** The text of a shape inside a group. */
export interface GroupTextEntry {
  nodeId: string;
  nodePath: string;
  text: string;
  bounds: { x: number; y: number; w: number; h: number };
  paragraphIndex?: number;
  baseNodeId?: string;
}

/** Something on a slide that the user can pick. */
export interface SlideElement {
  slideIndex: number;
  slidePart: string;
  nodeId: string;
  nodeName: string;
  nodeType: string;
  nodePath?: string;
  bounds: { x: number; y: number; width: number; height: number };
  zIndex: number;
  text?: string;
  rowIndex?: number;
  cellIndex?: number;
}

interface PageContent {
  slideIndex: number;
  slidePart: string;
  nodes: SlideNode[];
  groupTextEntries: GroupTextEntry[];
}

export function buildPresentationPageElements({ nodes, groupTextEntries, ...page }: PageContent): SlideElement[] {
  const direct = nodes.flatMap((node, zIndex) => {
    const { id: nodeId, name: nodeName, nodeType, position, size, text } = node;
    if (nodeType === 'group' || nodeType === 'unknown') return [];
    const bounds = { x: position.x, y: position.y, width: size.w, height: size.h };
    const base: SlideElement = { ...page, nodeId, nodeName, nodeType, bounds, zIndex, ...(text && { text }) };
    return nodeType === 'table' ? [base, ...buildTableCellElements(node, base)] : [base];
  });
  const grouped = groupTextEntries.map(({ nodeId, nodePath, text, bounds: { x, y, w, h }, baseNodeId }) => {
    const segments = nodePath.split('/');
    const groupId = segments[segments.indexOf('nodes') + 1];
    const host = nodes.findIndex(({ id }) => id === baseNodeId);
    const group = nodes.findIndex(({ id, nodeType }) => nodeType === 'group' && id === groupId);
    const zIndex = host >= 0 ? host : Math.max(0, group);
    const bounds = { x, y, width: w, height: h };
    return { ...page, nodeId, nodePath, nodeName: '', nodeType: 'shape', text, bounds, zIndex };
  });
  return [...direct, ...grouped];
}

const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0);

export function buildTableCellElements({ columns = [], rows = [] }: SlideNode, base: SlideElement): SlideElement[] {
  const heights = rows.map(({ height }) => height);
  const [totalWidth, totalHeight] = [sum(columns), sum(heights)];
  if (!(totalWidth > 0 && totalHeight > 0)) return [];
  const frame = base.bounds;
  const widthOf = (from: number, to: number) => (sum(columns.slice(from, to)) / totalWidth) * frame.width;
  const heightOf = (from: number, to: number) => (sum(heights.slice(from, to)) / totalHeight) * frame.height;

  return rows.flatMap(({ cells }, rowIndex) => {
    let cursor = 0;
    return cells.flatMap(({ text, gridSpan, rowSpan, hMerge, vMerge }) => {
      if (hMerge) return [];
      const cellIndex = cursor;
      cursor += Math.max(1, gridSpan);
      if (vMerge) return [];
      const bounds = {
        x: frame.x + widthOf(0, cellIndex),
        y: frame.y + heightOf(0, rowIndex),
        width: widthOf(cellIndex, cursor),
        height: heightOf(rowIndex, rowIndex + Math.max(1, rowSpan)),
      };
      return { ...base, nodeType: 'table-cell', rowIndex, cellIndex, text: text || undefined, bounds };
    });
  });
}

/** Unique within the slide. */
export function slideElementKey({ zIndex, nodeId, nodePath, rowIndex, cellIndex }: SlideElement): string {
  return [zIndex, nodePath ?? nodeId, rowIndex, cellIndex].filter((part) => part !== undefined).join(':');
}
