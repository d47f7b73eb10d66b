// What the spreadsheet worker sends to the preview: cells as display text and CSS. Sizes are in pixels.
import type { CellAddress, CellRange } from './address.ts';
import type { SheetArtifacts } from './drawings/types.ts';
import type { SheetState } from './model.ts';

/** CSS properties, and `textRotation`: degrees anticlockwise, or "vertical" for upright letters below each other. */
export type PreviewStyle = Record<string, string | number>;

export interface FormattedNumber {
  value: number;
  format: string;
}

export interface PreviewCell extends CellAddress {
  text: string;
  /** Only if the text doesn't tell it, such as 1234.5678 in the format "#,##0". */
  number?: FormattedNumber;
  formula?: string;
  hyperlink?: string;
  alignRight: boolean;
  styleId: number;
}

export interface PreviewRow {
  index: number;
  styleId: number;
  cells: PreviewCell[];
}

/** A size of 0 hides the row or column. */
export interface AxisSize {
  index: number;
  size: number;
}

export interface PreviewSheet extends SheetArtifacts {
  id: number;
  name: string;
  state: SheetState;
  /** The tab shows its first chart instead of cells. */
  isChart?: true;
  rowCount: number;
  columnCount: number;
  defaultRowHeight: number;
  defaultColumnWidth: number;
  rowSizes: AxisSize[];
  columnSizes: AxisSize[];
  rowStyleIds: { index: number; styleId: number }[];
  columnStyleIds: { index: number; styleId: number }[];
  rows: PreviewRow[];
  merges: CellRange[];
  showGridLines: boolean;
  autoFilter?: CellRange;
}

export interface PreviewWorkbook {
  activeSheetIndex: number;
  sheets: PreviewSheet[];
  /** Indexed by style id. Entry 0 is the empty style. */
  styles: PreviewStyle[];
  /** The font of cells whose style names none. */
  defaultFont?: PreviewStyle;
}
