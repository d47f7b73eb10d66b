import { attributeOf, editAll } from '#shared/files/xml-text';
import { shiftRange } from '#shared/workbook/grid/shift-range';

const ANCHORS = ['oneCellAnchor', 'twoCellAnchor'].flatMap((name) => [`xdr:${name}`, name]);
const ROWS = /(?<=<(?:\w+:)?row>)\d+/g;
const COLUMNS = /(?<=<(?:\w+:)?col>)\d+/g;
const SHAPE = /<(?:\w+:)?(?:sp|cxnSp|grpSp)[\s/>]/;

/**
 * Drawings move with the cell at their corner. Pictures and charts keep their size, as in the editor. Shapes, which it
 * doesn't show, still cover the same cells, since they may frame or point at them.
 */
export function followCells(drawing: string, shifts: readonly string[]): string {
  return editAll(drawing, ANCHORS, ({ xml }) => {
    const resizing = attributeOf(xml, 'editAs') ?? 'twoCell';
    if (resizing === 'absolute') return xml;
    const [[row = 0, lastRow = row], [column = 0, lastColumn = column]] = [linesOf(xml, ROWS), linesOf(xml, COLUMNS)];
    const area = { top: row + 1, left: column + 1, bottom: lastRow + 1, right: lastColumn + 1 };
    const covered = SHAPE.test(xml) && resizing === 'twoCell' ? shiftRange(area, shifts) : undefined;
    if (covered) {
      const rows = [covered.top, covered.bottom];
      const columns = [covered.left, covered.right];
      return xml.replace(ROWS, () => String(rows.shift()! - 1)).replace(COLUMNS, () => String(columns.shift()! - 1));
    }
    const moved = followCell(row, column, shifts);
    return xml
      .replace(ROWS, (line) => String(Number(line) + moved.row - row))
      .replace(COLUMNS, (line) => String(Number(line) + moved.column - column));
  });
}

const linesOf = (xml: string, lines: RegExp) => Array.from(xml.match(lines) ?? [], Number);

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
