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

/** How series are drawn. */
export interface ChartPlot {
  /** "bar" is horizontal and "column" is vertical. */
  type: 'line' | 'area' | 'scatter' | 'radar' | 'pie' | 'bar' | 'column';
  /** The values of a category stand on each other, for "percent" as parts of 100%. */
  stacking?: 'values' | 'percent';
}

/** Both lists are indexed by point and may have holes. A scatter chart has its x values in `categories`. */
export interface ChartSeries {
  name?: string;
  categories: (string | undefined)[];
  values: (number | undefined)[];
  /** "none" for areas that only lift others, as in a waterfall chart. */
  color?: string;
  /** The colours of single points, by their number. */
  pointColors?: Record<number, string>;
  /** The number format of the values, unless it is the general one. */
  format?: string;
  /** Only in a chart whose series are not all labelled alike. */
  labels?: SeriesLabels;
  /** A line or scatter chart may show only the points of a series, or only its labels. */
  hidden?: { line?: true; points?: true };
  /** Only in a chart that combines several kinds. */
  plot?: ChartPlot & { hasSecondAxis: boolean };
}

export type ChartDataLabels = Partial<
  Record<'showSeriesName' | 'showCategoryName' | 'showValue' | 'showPercent', true>
>;

export interface SeriesLabels {
  flags: ChartDataLabels;
  format?: string;
  /** By the number of a point: what its author has written, or flags of its own. */
  points: Record<number, string | ChartDataLabels>;
}

/** Where the author lets an axis begin and end. */
export interface AxisLimits {
  min?: number;
  max?: number;
}

export interface SheetChartModel extends ChartPlot {
  id: string;
  anchor: DrawingAnchor;
  title?: string;
  categoryAxisTitle?: string;
  valueAxisTitle?: string;
  secondAxisTitle?: string;
  /** The number formats of axes that don't take that of their series. */
  categoryAxisFormat?: string;
  valueAxisFormat?: string;
  secondAxisFormat?: string;
  categoryAxisLimits?: AxisLimits;
  valueAxisLimits?: AxisLimits;
  secondAxisLimits?: AxisLimits;
  /** A pie with a hole, which has a ring for each series. */
  isDoughnut?: true;
  /** The numbers of the series, or parts of a pie, that the author has removed from the legend. */
  unlisted?: number[];
  legendPosition: 'right' | 'left' | 'top' | 'bottom' | 'none';
  dataLabels?: ChartDataLabels;
  /** The categories run from right to left, or from top to bottom. */
  isReversed?: true;
  /** Lines go on over missing values. */
  joinsGaps?: true;
  /** For series without a colour of their own. */
  colors: string[];
  series: ChartSeries[];
}

/** By sheet name. */
export type SheetDrawings = Map<string, (SheetChartModel | SheetImage)[]>;

/** Text boxes, groups, diagrams and other shapes, packed as a slide for the renderer of presentations. */
export interface SheetShapes {
  presentation: Uint8Array<ArrayBuffer>;
  /** Every element of a shape has the attribute "anchor" with the position in this list. */
  anchors: DrawingAnchor[];
}

export interface SheetArtifacts {
  comments: SheetComment[];
  charts: SheetChartModel[];
  images: SheetImage[];
  shapes?: SheetShapes;
  /** What the preview can't draw, by its Chinese name. */
  omitted?: string[];
}
