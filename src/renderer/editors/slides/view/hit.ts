import type { TableCellPosition } from '../../references/element-refs.ts';

export const ELEMENT_ID_PREFIX = 'editable-element-';
const TEXT_TYPES = new Set(['text', 'shape', 'table']);

export interface PptHit {
  elementId: string;
  cell?: TableCellPosition;
}

export const wrapperOf = (node: Element) => node.closest<HTMLElement>(`[id^="${ELEMENT_ID_PREFIX}"]`);
export const cellNodeOf = (node: Element) => node.closest<HTMLElement>('td.cell[data-cell-index]');

/** Names the element, and the table cell, that a node of the page belongs to. */
export function readPptHit(node: Element): PptHit | undefined {
  const elementId = wrapperOf(node)?.id.slice(ELEMENT_ID_PREFIX.length);
  if (!elementId) return undefined;
  const [, row, col] = /^(\d+)_(\d+)$/.exec(cellNodeOf(node)?.dataset.cellIndex ?? '') ?? [];
  return row ? { elementId, cell: { row: Number(row) + 1, col: Number(col) + 1 } } : { elementId };
}

/**
 * Some programs put placeholders that were left empty over the content. The pointer then means what they cover, unless
 * that is a picture behind the whole slide. A double-click means something with a text.
 */
export function throughEmpty(event: Pick<MouseEvent, 'type' | 'clientX' | 'clientY'>, node: Element): Element {
  if (wrapperOf(node)?.dataset.empty !== 'loaded') return node;
  const covered = document.elementsFromPoint(event.clientX, event.clientY).find((behind) => {
    const { type, empty, backdrop } = wrapperOf(behind)?.dataset ?? {};
    const isMeant = event.type !== 'dblclick' || TEXT_TYPES.has(type ?? '');
    return type && isMeant && empty !== 'loaded' && backdrop === undefined;
  });
  return covered ?? node;
}
