import { wordsOf } from '../../wrap-text.ts';

/** Options of the charts' axis labels. */
export interface AxisLabelLayout {
  width?: number;
  overflow?: 'break';
  /** In degrees. */
  rotate?: number;
  /** The number of labels left out after each one shown. */
  interval?: number;
}

interface Measures {
  /** The distance between two labels. */
  room: number;
  lineHeight: number;
  /** What the labels may take from the height of the plot. */
  maxHeight: number;
  widthOf(text: string): number;
}

const MAX_LINES = 3;
const GAP_PX = 4;

/** Wraps labels that would run into each other, turns those that are still too wide, and leaves some out if need be. */
export function layOutAxisLabels(texts: string[], { room, lineHeight, maxHeight, widthOf }: Measures): AxisLabelLayout {
  const width = room - GAP_PX;
  const widest = Math.max(...texts.map(widthOf));
  if (widest <= width) return {};
  const widestWord = Math.max(...texts.flatMap(wordsOf).map((word) => widthOf(word.trimEnd())));
  const lines = Math.ceil(widest / width);
  if (widestWord <= width && lines <= MAX_LINES && lines * lineHeight <= maxHeight) return { width, overflow: 'break' };
  const isTurned = widest * Math.SQRT1_2 <= maxHeight;
  const interval = Math.max(0, Math.ceil((isTurned ? lineHeight : widest + GAP_PX) / room) - 1);
  return isTurned ? { rotate: 45, interval } : { interval };
}
