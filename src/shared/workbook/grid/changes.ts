import {
  type GridCell,
  type GridLine,
  type GridRange,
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

/** A row or column that has another size, or was hidden or shown. */
export interface LineChange {
  index: number;
  /** In pixels. */
  size: number;
  isResized: boolean;
  /** Undefined if that is unchanged. */
  isHidden?: boolean;
}

export interface SheetChanges {
  cells: CellChange[];
  rows: LineChange[];
  columns: LineChange[];
  /** All merged areas, if they changed. */
  merges?: GridRange[];
  freeze?: GridSheet['freeze'];
}

/** By sheet name. */
export type WorkbookChanges = Map<string, SheetChanges>;

const NO_CELL: GridCell = {};
const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);
const styleOf = ({ defaultStyle, styles }: GridWorkbook, { s = '' }: GridCell) => ({ ...defaultStyle, ...styles[s] });

/** Returns undefined if there are changes that can't be written into the original file. */
export function findChanges(before: GridWorkbook, after: GridWorkbook): WorkbookChanges | undefined {
  if (!isSame(layoutOf(before), layoutOf(after))) return undefined;
  const changes: WorkbookChanges = new Map();
  for (const [index, sheet] of after.sheets.entries()) {
    const { name, cellData } = sheet;
    const previous = before.sheets[index]!;
    const old = previous.cellData;
    const cells: CellChange[] = [];
    const compare = (row: number, column: number, was = NO_CELL, now = NO_CELL) => {
      const content = compareContent(was, now);
      const style = was.s !== now.s && { before: styleOf(before, was), after: styleOf(after, now) };
      if (style && !isSame(style.before, style.after)) cells.push({ row, column, ...content, style });
      else if (content) cells.push({ row, column, ...content });
    };
    for (const row of new Set([...Object.keys(old), ...Object.keys(cellData)].map(Number))) {
      const [was = {}, now = {}] = [old[row], cellData[row]];
      for (const key in now) compare(row, Number(key), was[key], now[key]);
      for (const key in was) if (!now[key]) compare(row, Number(key), was[key]);
    }
    const rows = compareLines(previous.rowData, sheet.rowData, ({ h }) => h ?? sheet.defaultRowHeight);
    const columns = compareLines(previous.columnData, sheet.columnData, ({ w }) => w ?? sheet.defaultColumnWidth);
    const merges = isSame(mergesOf(previous), mergesOf(sheet)) ? undefined : sheet.mergeData;
    const freeze = isSame(splitOf(previous), splitOf(sheet)) ? undefined : sheet.freeze;
    const isChanged = merges || freeze || [cells, rows, columns].some(({ length }) => length > 0);
    if (isChanged) changes.set(name, { cells, rows, columns, merges, freeze });
  }
  return changes;
}

function compareContent(was: GridCell, now: GridCell): Pick<CellChange, 'content' | 'isResultOnly'> | undefined {
  if (was.f !== now.f || was.ref !== now.ref || !isSame(was.runs, now.runs)) return { content: now };
  if (valueOf(was) === valueOf(now)) return undefined;
  if (!now.f) return { content: now };
  // A result that the file lacks is computed at every load, which is no change.
  return was.v === undefined ? undefined : { content: now, isResultOnly: true };
}

/** Whether the formula refers to a table or another file. */
export const hasOutsideReference = (formula: string) => formula.replace(/"[^"]*"/g, '').includes('[');

const splitOf = ({ freeze }: GridSheet) => [freeze.xSplit, freeze.ySplit];
const mergesOf = ({ mergeData }: GridSheet) =>
  mergeData.map((range) => [range.startRow, range.startColumn, range.endRow, range.endColumn].join()).toSorted();

function compareLines(
  before: Record<number, GridLine>,
  after: Record<number, GridLine>,
  sizeOf: (line: GridLine) => number,
): LineChange[] {
  const indexes = new Set([...Object.keys(before), ...Object.keys(after)].map(Number));
  return [...indexes].flatMap((index) => {
    const [was, now] = [before[index] ?? {}, after[index] ?? {}];
    const isResized = sizeOf(was) !== sizeOf(now);
    const isHidden = Boolean(was.hd) === Boolean(now.hd) ? undefined : Boolean(now.hd);
    return isResized || isHidden !== undefined ? { index, size: sizeOf(now), isResized, isHidden } : [];
  });
}

/** What no patch can write. */
function layoutOf({ sheets, names, styles }: GridWorkbook) {
  const stylesOf = (lines: Record<number, GridLine>) =>
    [...entriesOf(lines)].flatMap(([index, { s }]) => (s ? [[index, styles[s]]] : []));
  const sheetLayout = (sheet: GridSheet) => [
    [sheet.id, sheet.name, sheet.hidden, sheet.tabColor, sheet.showGridlines],
    stylesOf(sheet.rowData),
    stylesOf(sheet.columnData),
  ];
  return [names, sheets.map(sheetLayout)];
}
