import { attributeOf, editAll } from '#shared/files/xml-text';
import { shiftRange } from './shift-range.ts';

const ANCHORS = ['oneCellAnchor', 'twoCellAnchor'].flatMap((name) => [`xdr:${name}`, name]);
const ROWS = /(?<=<(?:\w+:)?row>)\d+/g;
const COLUMNS = /(?<=<(?:\w+:)?col>)\d+/g;

/** Drawings move with the cell at their corner and keep their size, as in the editor. */
export function followCells(drawing: string, shifts: readonly string[]): string {
  return editAll(drawing, ANCHORS, ({ xml }) => {
    if (attributeOf(xml, 'editAs') === 'absolute') return xml;
    const [row, column] = [ROWS, COLUMNS].map((lines) => Number(xml.match(lines)?.[0]));
    const moved = followCell(row!, column!, shifts);
    return xml
      .replace(ROWS, (line) => String(Number(line) + moved.row - row!))
      .replace(COLUMNS, (line) => String(Number(line) + moved.column - column!));
  });
}

/** A deleted cell is followed by the one that took its place. */
function followCell(row: number, column: number, shifts: readonly string[]): { row: number; column: number } {
  let at = { row, column };
  for (const shift of shifts) {
    const [top, left] = [at.row + 1, at.column + 1];
    const moved = shiftRange({ top, left, bottom: top, right: left }, [shift]);
    const [, axis, , first] = shift.split(' ');
    if (moved) at = { row: moved.top - 1, column: moved.left - 1 };
    else at = { ...at, [axis === 'row' ? 'row' : 'column']: Number(first) };
  }
  return at;
}
