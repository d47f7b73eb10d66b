import type { ClipboardEvent } from 'react';
import { TEXT_CELL_STYLE } from '../../../ui/clipboard.ts';
import { selectedRange } from '../../../ui/selected-range.ts';
import type { GridModel } from './grid-cell.tsx';

/** Copies selected cells as a table, and whole. The browser would put each on a line of its own, and cut off amounts. */
export function copyCells(event: ClipboardEvent, { rows }: GridModel): void {
  const selection = selectedRange()?.cloneContents();
  const cells = Array.from(selection?.querySelectorAll('[role="gridcell"]') ?? [], (element) => {
    const [row, column] = [Number(element.ariaRowIndex), Number(element.ariaColIndex)];
    const cell = element.textContent ? rows.get(row)?.cells.find((each) => each.column === column) : undefined;
    return { row, column, text: cell?.text ?? '', isNumber: cell?.alignRight };
  });
  const filled = cells.filter(({ text }) => text);
  if (filled.length < 2) return;

  const table = document.createElement('table');
  table.border = '1';
  table.cellSpacing = '0';
  const lines = extent(cells, filled, 'row').map((row) => {
    const line = table.insertRow();
    const texts = extent(cells, filled, 'column').map((column) => {
      const { text, isNumber } = filled.find((cell) => cell.row === row && cell.column === column) ?? { text: '' };
      const cell = line.insertCell();
      cell.textContent = text;
      if (text && !isNumber) cell.setAttribute('style', TEXT_CELL_STYLE);
      return text.replace(/\s+/g, ' ');
    });
    return texts.join('\t');
  });
  event.clipboardData.setData('text/plain', lines.join('\n'));
  event.clipboardData.setData('text/html', table.outerHTML);
  event.preventDefault();
}

interface Place {
  row: number;
  column: number;
}

/** Lists the rows or columns from the first to the last text. Hidden ones have no cells here. */
function extent(cells: Place[], filled: Place[], axis: keyof Place): number[] {
  const indexes = filled.map((cell) => cell[axis]);
  const [first, last] = [Math.min(...indexes), Math.max(...indexes)];
  const shown = new Set(cells.map((cell) => cell[axis]).filter((index) => index >= first && index <= last));
  return [...shown].toSorted((a, b) => a - b);
}
