import type { ClipboardEvent } from 'react';
import { TEXT_CELL_STYLE } from '../ui/clipboard.ts';
import { selectedRange } from '../ui/selected-range.ts';

/** Rows and columns count from 1. */
interface Place {
  row: number;
  column: number;
}

export interface GridText extends Place {
  text: string;
  /** A spreadsheet program would change the text if it took it for a number or a date. */
  isText: boolean;
}

interface CopiedGrid {
  /** Lists the cells that have a text, also those that are not drawn. */
  texts(): Iterable<GridText>;
  /** Lists the rows or columns between two, without hidden ones. */
  rows(first: number, last: number): number[];
  columns(first: number, last: number): number[];
}

const CELL = '[aria-rowindex][aria-colindex]';

/** Copies selected cells as a table, and whole. The browser would only have those near the view, each on its own line. */
export function copyCells(event: ClipboardEvent, { texts, rows, columns }: CopiedGrid): void {
  const range = selectedRange();
  const isSelected = range && selectedCells(range, event.currentTarget);
  if (!isSelected) return;
  const selected = Array.from(texts()).filter(isSelected);
  if (selected.length < 2) return;

  const lines = new Map<number, Map<number, GridText>>();
  let [left, right, top, bottom] = [Infinity, 0, Infinity, 0];
  for (const cell of selected) {
    const { row, column } = cell;
    [left, right, top, bottom] = [
      Math.min(left, column),
      Math.max(right, column),
      Math.min(top, row),
      Math.max(bottom, row),
    ];
    if (!lines.has(row)) lines.set(row, new Map());
    lines.get(row)!.set(column, cell);
  }
  const table = document.createElement('table');
  table.border = '1';
  table.cellSpacing = '0';
  const copiedColumns = columns(left, right);
  const plain = rows(top, bottom).map((row) => {
    const line = table.insertRow();
    return copiedColumns
      .map((column) => {
        const { text = '', isText } = lines.get(row)?.get(column) ?? {};
        const cell = line.insertCell();
        cell.textContent = text;
        if (isText) cell.setAttribute('style', TEXT_CELL_STYLE);
        return text.replace(/\s+/g, ' ');
      })
      .join('\t');
  });
  event.clipboardData.setData('text/plain', plain.join('\n'));
  event.clipboardData.setData('text/html', table.outerHTML);
  event.preventDefault();
}

/** The cells of the grid in which the selection begins and ends. A click begins one that Shift+click can extend. */
export function selectionEnds(grid: Element): Place[] {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  const ends = [range?.startContainer, range?.endContainer].map((node) => {
    const cell = (node instanceof Element ? node : node?.parentElement)?.closest(CELL);
    return cell && grid.contains(cell) ? placeOf(cell) : undefined;
  });
  return ends.filter((place) => place !== undefined);
}

const placeOf = (cell: Element): Place => ({ row: Number(cell.ariaRowIndex), column: Number(cell.ariaColIndex) });

/** Returns a test for the cells that the range contains, in reading order. */
function selectedCells(range: Range, grid: Element): ((place: Place) => boolean) | undefined {
  const drawn = Array.from(grid.querySelectorAll(CELL)).filter((cell) => isInRange(range, cell));
  const [first, last] = [drawn[0], drawn.at(-1)];
  if (!first || !last) return undefined;
  const isOutside = (node: Node) => node === grid || !grid.contains(node);
  const from = isOutside(range.startContainer) ? { row: 0, column: 0 } : placeOf(first);
  const to = isOutside(range.endContainer) ? { row: Infinity, column: 0 } : placeOf(last);
  return ({ row, column }) =>
    (row > from.row || (row === from.row && column >= from.column)) &&
    (row < to.row || (row === to.row && column <= to.column));
}

/** A cell also counts if it is empty, but not if the range only touches its text. */
function isInRange(range: Range, cell: Element): boolean {
  if (!range.intersectsNode(cell)) return false;
  const part = document.createRange();
  part.selectNodeContents(cell);
  if (cell.contains(range.startContainer)) part.setStart(range.startContainer, range.startOffset);
  if (cell.contains(range.endContainer)) part.setEnd(range.endContainer, range.endOffset);
  return !cell.textContent || part.toString() !== '';
}
