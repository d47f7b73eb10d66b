import {
  type GridCell,
  type GridLine,
  type GridSheet,
  type GridStyle,
  type GridWorkbook,
  entriesOf,
  valueOf,
} from './records.ts';

export interface CellChange {
  row: number;
  column: number;
  /** What the cell holds now, if that changed. */
  content?: GridCell;
  /** The formula is the same, and only its result is new. */
  isResultOnly?: boolean;
  style?: { before: GridStyle; after: GridStyle };
}

/** The changed cells by sheet name. */
export type CellChanges = Map<string, CellChange[]>;

const NO_CELL: GridCell = {};
const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);
const styleOf = ({ defaultStyle, styles }: GridWorkbook, { s = '' }: GridCell) => ({ ...defaultStyle, ...styles[s] });

/** Returns undefined if more than values, formulas and styles of cells changed. */
export function findCellChanges(before: GridWorkbook, after: GridWorkbook): CellChanges | undefined {
  if (!isSame(layoutOf(before), layoutOf(after))) return undefined;
  const changes: CellChanges = new Map();
  for (const [index, { name, cellData }] of after.sheets.entries()) {
    const old = before.sheets[index]!.cellData;
    const cells: CellChange[] = [];
    const compare = (row: number, column: number, was = NO_CELL, now = NO_CELL) => {
      const content = compareContent(was, now);
      if (!content && was.s === now.s) return;
      const style = { before: styleOf(before, was), after: styleOf(after, now) };
      if (!isSame(style.before, style.after)) cells.push({ row, column, ...content, style });
      else if (content) cells.push({ row, column, ...content });
    };
    for (const row of new Set([...Object.keys(old), ...Object.keys(cellData)].map(Number))) {
      const [was = {}, now = {}] = [old[row], cellData[row]];
      for (const key in now) compare(row, Number(key), was[key], now[key]);
      for (const key in was) if (!now[key]) compare(row, Number(key), was[key]);
    }
    if (cells.length > 0) changes.set(name, cells);
  }
  return changes;
}

function compareContent(was: GridCell, now: GridCell): Pick<CellChange, 'content' | 'isResultOnly'> | undefined {
  if (was.f !== now.f || was.ref !== now.ref || !isSame(was.runs, now.runs)) return { content: now };
  if (valueOf(was) === valueOf(now)) return undefined;
  if (!now.f) return { content: now };
  // A result that the file lacks is computed at every load, which is no change.
  if (was.v === undefined) return undefined;
  // The grid knows neither tables, other files nor every function, and the stored result is better than its error.
  const isBeyondGrid = now.v === '#NAME?' || hasOutsideReference(now.f);
  return isBeyondGrid ? undefined : { content: now, isResultOnly: true };
}

/** Whether the formula refers to a table or another file. */
export const hasOutsideReference = (formula: string) => formula.replace(/"[^"]*"/g, '').includes('[');

function layoutOf({ sheets, names, styles }: GridWorkbook) {
  const linesOf = (lines: Record<number, GridLine>, defaultSize: number) =>
    [...entriesOf(lines)].flatMap(([index, { h, w, hd, s }]) => {
      const size = h ?? w ?? defaultSize;
      return size !== defaultSize || hd || s ? [[index, size, hd || 0, s && styles[s]]] : [];
    });
  const sheetLayout = (sheet: GridSheet) => [
    [sheet.id, sheet.name, sheet.hidden, sheet.tabColor, sheet.showGridlines, sheet.freeze.xSplit, sheet.freeze.ySplit],
    sheet.mergeData
      .map((range) => [range.startRow, range.startColumn, range.endRow, range.endColumn].join())
      .toSorted(),
    linesOf(sheet.rowData, sheet.defaultRowHeight),
    linesOf(sheet.columnData, sheet.defaultColumnWidth),
  ];
  return [names, sheets.map(sheetLayout)];
}
