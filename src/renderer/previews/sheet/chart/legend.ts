/*
 * Reserves room for a legend before the plot is drawn. The entries go into a grid of equal slots
 * along one side of the box, and the plot gets the box without that strip. Text widths are
 * estimated from the characters, so no page is needed.
 */
import { type Box, type PreviewChart, fitText, sectorColor, seriesColor, seriesPoints, textWidth } from './plot.ts';

const LINE_HEIGHT = 18;
export const SWATCH_WIDTH = 14;

/**
 * A pie lists the points of its first series, other charts their series. Each entry keeps its
 * index from before the filter, because colours and the unlisted entries refer to that place.
 */
function legendEntries(chart: PreviewChart) {
  const [first] = chart.series;
  const entries =
    chart.type === 'pie' && first
      ? seriesPoints(first).map(({ category, index }) => ({ index, text: category, color: sectorColor(chart, index) }))
      : chart.series.map(({ name }, index) => ({
          index,
          text: name ?? `系列${index + 1}`,
          color: seriesColor(chart, index),
        }));
  // An area without a colour only lifts others.
  return entries.filter(({ index, color }) => color !== 'none' && !chart.unlisted?.includes(index));
}

/** Places as many entries as fit along one side of the box, and returns the rest of the box for the plot. */
export function layOutLegend(chart: PreviewChart, box: Box) {
  const position = chart.legendPosition;
  const all = position === 'none' ? [] : legendEntries(chart);
  if (!all.length) return { entries: [], plot: box };
  const [width, height] = [box.right - box.left, box.bottom - box.top];
  const isBeside = position === 'left' || position === 'right';
  const widest = all.reduce((most, { text }) => Math.max(most, textWidth(text)), 0);
  // One long name may not take more than a third of the width; it is shortened below.
  const textRoom = Math.min(widest, width / 3);
  const slot = SWATCH_WIDTH + textRoom + 10;
  const maxRows = isBeside ? Math.max(1, Math.floor(height / LINE_HEIGHT)) : 3;
  // Beside the plot, a second column is used only when the first is full.
  const wanted = isBeside ? Math.ceil(all.length / maxRows) : all.length;
  // Beside the plot, the legend takes at most half the width unless even one column needs more.
  // Below it, 5 entries with 40 of text need slots of 64, so a width of 400 has room for 6 and all
  // stand in one row.
  const columns = Math.max(1, Math.min(wanted, Math.floor((isBeside ? width / 2 : width) / slot)));
  const rows = Math.min(Math.ceil(all.length / columns), maxRows);
  const [legendWidth, legendHeight] = [columns * slot, rows * LINE_HEIGHT];

  // Starts centred in both directions. The branches then move one coordinate to the edge and cut
  // the same strip off the plot.
  let left = box.left + (width - legendWidth) / 2;
  let top = box.top + (height - legendHeight) / 2;
  const plot = { ...box };
  if (position === 'left') [left, plot.left] = [box.left, box.left + legendWidth];
  else if (position === 'right') left = plot.right = box.right - legendWidth;
  else if (position === 'top') [top, plot.top] = [box.top, box.top + legendHeight];
  else top = plot.bottom = box.bottom - legendHeight;

  // Entries beyond the grid are dropped. The others fill it row by row: with 3 columns, index 4
  // stands in the second column of the second row.
  const entries = all.slice(0, rows * columns).map(({ text, color }, index) => ({
    text: fitText(text, textRoom),
    color,
    x: left + (index % columns) * slot,
    y: top + Math.floor(index / columns) * LINE_HEIGHT,
  }));
  return { entries, plot };
}
