import { CANVAS_WIDTH, type EditorCell, type EditorElement, type TextLayout } from '#shared/slides/model';
import type { TableCellPosition } from '../../references/element-refs.ts';

/** A line has no height of its own, only end points. */
export const heightOf = ({ height, end }: EditorElement) => height ?? end?.[1] ?? 0;

export const holdsText = ({ type }: EditorElement) => type === 'text' || type === 'shape';

/** The size of a table is that of its rows and columns, and the end points of a line can't be saved. */
export const isResizable = ({ type }: EditorElement) => type !== 'table' && type !== 'line';

/** Presentation programs ignore the angle of a table or a chart. */
export const isRotatable = ({ type }: EditorElement) => type !== 'table' && type !== 'chart';

/** Whether it is a picture as large as the slide. Some are placed a little inside its edges. */
export const isBackdrop = (element: EditorElement, viewportRatio: number) =>
  element.type === 'image' && Math.min(element.width, heightOf(element) / viewportRatio) > 0.95 * CANVAS_WIDTH;

export function withTextLayout(element: EditorElement, change: TextLayout): EditorElement {
  if (element.type === 'shape') return { ...element, text: { ...element.text, ...change } };
  return element.type === 'text' ? { ...element, ...change } : element;
}

export const cellAt = (element: EditorElement | undefined, { row, col }: TableCellPosition) =>
  element?.type === 'table' ? element.data?.[row - 1]?.[col - 1] : undefined;

export const hasMergedCells = ({ data = [] }: EditorElement) =>
  data.flat().some(({ colspan = 1, rowspan = 1 }) => colspan > 1 || rowspan > 1);

/** The cells in reading order, without those that a merged cell covers. */
export function shownCells({ data = [] }: EditorElement): TableCellPosition[] {
  const covered = new Set<string>();
  return data.flatMap((cells, row) =>
    cells.flatMap(({ colspan = 1, rowspan = 1 }, col) => {
      if (covered.has(`${row}_${col}`)) return [];
      for (let y = row; y < row + rowspan; y += 1) {
        for (let x = col; x < col + colspan; x += 1) covered.add(`${y}_${x}`);
      }
      return { row: row + 1, col: col + 1 };
    }),
  );
}

/** The rectangle between two cells. */
export interface CellRange {
  from: TableCellPosition;
  to: TableCellPosition;
}

export function isInRange({ from, to }: CellRange, cell: TableCellPosition): boolean {
  return (['row', 'col'] as const).every(
    (axis) => cell[axis] >= Math.min(from[axis], to[axis]) && cell[axis] <= Math.max(from[axis], to[axis]),
  );
}

/** Changes the cells of the range, or without one all cells. */
export function withCells(
  table: EditorElement,
  range: CellRange | undefined,
  change: (cell: EditorCell) => EditorCell,
): EditorElement {
  const data = table.data?.map((cells, row) =>
    cells.map((cell, col) => (!range || isInRange(range, { row: row + 1, col: col + 1 }) ? change(cell) : cell)),
  );
  return { ...table, data };
}

/** The texts of the range, as a spreadsheet copies them. */
export const textOfCells = (table: EditorElement, range: CellRange) =>
  (table.data ?? [])
    .map((cells, row) => cells.filter((_, col) => isInRange(range, { row: row + 1, col: col + 1 })))
    .filter((cells) => cells.length > 0)
    .map((cells) => cells.map(({ text }) => text ?? '').join('\t'))
    .join('\n');

interface PastedCells {
  table: EditorElement;
  /** What the table has no place for. */
  missingRows: number;
  missingColumns: number;
}

/** Fills the cells from the range's first one on. Only text with tabs is spread over several cells. */
export function pasteCells(table: EditorElement, { from, to }: CellRange, pasted: string): PastedCells {
  const { data = [] } = table;
  const [top, left] = [Math.min(from.row, to.row) - 1, Math.min(from.col, to.col) - 1];
  const isGrid = pasted.includes('\t') && !hasMergedCells(table);
  const content = pasted.replace(/\r\n?/g, '\n').replace(/\n$/, '');
  const grid = isGrid ? content.split('\n').map((line) => line.split('\t')) : [[content]];
  const filled = data.map((cells, row) =>
    cells.map((cell, col) => ({ ...cell, text: grid[row - top]?.[col - left] ?? cell.text })),
  );
  return {
    table: { ...table, data: filled },
    missingRows: Math.max(0, top + grid.length - data.length),
    missingColumns: Math.max(0, left + Math.max(...grid.map(({ length }) => length)) - data[0]!.length),
  };
}
