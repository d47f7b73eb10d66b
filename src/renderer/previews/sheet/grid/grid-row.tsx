import { memo } from 'react';
import { type GridModel, renderCell } from './grid-cell.tsx';

interface Props {
  grid: GridModel;
  row: number;
  /** The columns in view. */
  columns: number[];
  /** The cells in which the selection begins and ends, if one is in this row. */
  selectionEnds?: { row: number; column: number }[];
}

export const GridRow = memo(function GridRow({ grid, row, columns, selectionEnds = [] }: Props) {
  const [first = 0, last = 0] = [columns[0], columns.at(-1)];
  const listed = grid.rows.get(row)?.cells ?? [];
  const cells = new Map(listed.map((cell) => [cell.column, cell]));
  const merges = grid.sheet.merges.filter(({ top, bottom }) => top <= row && bottom >= row);
  const occupiedColumns = [
    ...listed.filter(({ text }) => text).map(({ column }) => column),
    ...merges.map(({ left }) => left),
  ];
  // The nearest text on the left may spill into view.
  const spilling = Math.max(0, ...occupiedColumns.filter((column) => column < first));
  const held = selectionEnds.flatMap((end) => (end.row === row ? end.column : []));
  const plain = [...new Set([...(spilling ? [spilling] : []), ...held, ...columns])].filter(
    (column) => !merges.some(({ left, right }) => column >= left && column <= right),
  );
  const starting = merges.filter(
    ({ top, left, right }) => top === row && ((left <= last && right >= first) || held.includes(left)),
  );

  return (
    <div role="row" aria-rowindex={row}>
      {[
        ...plain.map((column) => ({ column, merge: undefined })),
        ...starting.map((merge) => ({ column: merge.left, merge })),
      ]
        .toSorted((a, b) => a.column - b.column)
        .map((place) => renderCell(grid, { ...place, row, cell: cells.get(place.column), occupiedColumns }))}
    </div>
  );
});
