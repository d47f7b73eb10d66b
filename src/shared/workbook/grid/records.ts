// A workbook as the sheet editor's grid holds it. The short names and the codes are the grid's own, and rows and
// columns count from 0.

import type { Table } from './table-references.ts';

export interface GridColor {
  rgb?: string | null;
}

export interface GridBorderSide {
  /** An index into `BORDER_STYLES`. */
  s: number;
  cl?: GridColor;
}

export interface GridStyle {
  /** Font family, size in points, bold, italic, underline, strike-through, colour, and sub- or superscript. */
  ff?: string | null;
  fs?: number;
  bl?: number;
  it?: number;
  ul?: { s: number; t?: number };
  st?: { s: number };
  cl?: GridColor | null;
  va?: number | null;
  bg?: GridColor | null;
  bd?: Partial<Record<keyof typeof BORDER_SIDES | 'tl_br' | 'bl_tr', GridBorderSide | null>> | null;
  n?: { pattern: string } | null;
  /** Horizontal and vertical alignment, wrapping, shrinking to fit, and rotation (clockwise, or stacked letters). */
  ht?: number | null;
  vt?: number | null;
  tb?: number | null;
  stf?: number;
  tr?: { a: number; v?: number } | null;
}

export interface TextRun {
  text: string;
  style?: GridStyle;
}

export interface GridCell {
  /** The value or the formula's result, and its `CELL_TYPE`. */
  v?: string | number | boolean;
  t?: number;
  /** Starts with "=". */
  f?: string;
  /** The range that an array formula fills. */
  ref?: string;
  /** Whether the range grows and shrinks with the formula's result. */
  canGrow?: boolean;
  /** A key of the workbook's `styles`. */
  s?: string;
  /** Present if parts of the text have a format of their own. */
  runs?: TextRun[];
}

export interface GridRange {
  startRow: number;
  startColumn: number;
  endRow: number;
  endColumn: number;
}

/** A row or column: its height or width in pixels, whether it is hidden, and its style. */
export interface GridLine {
  h?: number;
  w?: number;
  hd?: number;
  s?: string;
  /** 0 if the row's height doesn't follow its content. */
  ia?: number;
  /** Present if a filter has hidden the row. The grid keeps this with the row wherever it moves. */
  custom?: { isFiltered: true };
}

export interface GridSheet {
  /** Stays the same when the sheet is renamed. */
  id: string;
  name: string;
  /** An index into `SHEET_STATES`. */
  hidden: number;
  tabColor: string;
  showGridlines: number;
  freeze: { xSplit: number; ySplit: number; startRow: number; startColumn: number };
  defaultRowHeight: number;
  defaultColumnWidth: number;
  mergeData: GridRange[];
  rowData: Record<number, GridLine>;
  columnData: Record<number, GridLine>;
  cellData: Record<number, Record<number, GridCell>>;
}

export interface DefinedName {
  name: string;
  /** Without the leading "=". */
  formula: string;
  /** Present if the name applies to one sheet only. */
  sheetId?: string;
}

export interface GridWorkbook {
  sheets: GridSheet[];
  styles: Record<string, GridStyle>;
  defaultStyle: GridStyle;
  names: DefinedName[];
  date1904: boolean;
  activeSheetId: string;
}

export interface LoadedWorkbook extends GridWorkbook {
  tables: Table[];
  /** False if computing the results that the file lacks would take too long. */
  isComputed: boolean;
  /** Whether every formula has a result that is neither missing nor old, or gets one from the grid. */
  isCurrent: boolean;
  /** The cells whose results the file lacked: the index of the sheet, the row and the column. */
  newResults: [sheet: number, row: number, column: number][];
}

export const CELL_TYPE = { text: 1, number: 2, boolean: 3, forcedText: 4 } as const;
export const WRAP = 3;
export const DOUBLE_UNDERLINE = 10;
export const BORDER_SIDES = { l: 'left', r: 'right', t: 'top', b: 'bottom' } as const;

// The file's name for each of the grid's codes.
export const SHEET_STATES = ['visible', 'hidden', 'veryHidden'] as const;
export const HORIZONTAL = [undefined, 'left', 'center', 'right', 'justify', 'justify', 'distributed'] as const;
export const VERTICAL = [undefined, 'top', 'center', 'bottom'] as const;
export const BASELINES = [undefined, undefined, 'subscript', 'superscript'] as const;
export const BORDER_STYLES = [
  undefined,
  'thin',
  'hair',
  'dotted',
  'dashed',
  'dashDot',
  'dashDotDot',
  'double',
  'medium',
  'mediumDashed',
  'mediumDashDot',
  'mediumDashDotDot',
  'slantDashDot',
  'thick',
] as const;

export const PIXELS_PER_POINT = 4 / 3;
export const PIXELS_PER_CHARACTER = 8;

/** The grid keeps a boolean as 0 or 1. */
export function valueOf({ v, t }: GridCell): GridCell['v'] {
  return t === CELL_TYPE.boolean && v !== undefined ? Boolean(Number(v)) : v;
}

export function* entriesOf<T>(record: Record<number, T>): Generator<[index: number, entry: T]> {
  for (const key in record) yield [Number(key), record[key]!];
}
