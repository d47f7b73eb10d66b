import type { CellAddress } from '../address.ts';

export interface SheetComment extends CellAddress {
  comment: { author?: string; text: string };
}

/** Rows and columns count from 1. Offsets and sizes are in pixels. */
export interface DrawingAnchor {
  fromColumn: number;
  fromRow: number;
  fromColumnOffset: number;
  fromRowOffset: number;
  toColumn?: number;
  toRow?: number;
  toColumnOffset?: number;
  toRowOffset?: number;
  width?: number;
  height?: number;
}

export interface SheetImage {
  id: string;
  anchor: DrawingAnchor;
  alt: string;
  /** A data URL. */
  source: string;
}

/** Both lists are indexed by point and may have holes. A scatter chart has its x values in `categories`. */
export interface ChartSeries {
  name?: string;
  categories: (string | undefined)[];
  values: (number | undefined)[];
  color?: string;
}

export type ChartDataLabels = Partial<
  Record<'showSeriesName' | 'showCategoryName' | 'showValue' | 'showPercent', true>
>;

export interface SheetChartModel {
  id: string;
  anchor: DrawingAnchor;
  /** "bar" is horizontal and "column" is vertical. */
  type: 'line' | 'scatter' | 'pie' | 'bar' | 'column';
  /** The bars of a category stand on each other, for "percent" as parts of 100%. */
  stacking?: 'values' | 'percent';
  title?: string;
  categoryAxisTitle?: string;
  valueAxisTitle?: string;
  legendPosition: 'right' | 'left' | 'top' | 'bottom' | 'none';
  dataLabels?: ChartDataLabels;
  /** For series without a colour of their own. */
  colors: string[];
  series: ChartSeries[];
}

export interface SheetArtifacts {
  comments: SheetComment[];
  charts: SheetChartModel[];
  images: SheetImage[];
}
