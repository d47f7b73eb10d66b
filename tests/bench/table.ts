/*
 * Turns measured rows into a text table with aligned columns, comparing the median of the figures
 * with the median of the floors and marking each aim as ok or missed.
 */
import { type Row, median } from './measure.ts';

const HEAD = ['', 'figure', 'floor', '', 'ratio', 'aim', ''];

export function formatTable(rows: readonly Row[]): string {
  const lines = [HEAD, ...rows.map(cells)];
  const widths = HEAD.map((_, column) => Math.max(...lines.map((line) => line[column]!.length)));
  // Names and floors line up on the left, all other columns on the right so that their digits do.
  const isText = (column: number) => column === 0 || column === 3;
  return lines
    .map((line) =>
      line
        .map((cell, column) => (isText(column) ? cell.padEnd(widths[column]!) : cell.padStart(widths[column]!)))
        .join('  '),
    )
    .join('\n');
}

function cells({ what, unit, figures, floor, floors, aim }: Row): string[] {
  const figure = median(figures);
  const least = median(floors);
  const ratio = figure / least;
  // Only a value below the aim reaches it: medians of 30 and 20 give a ratio of 1.50, which misses
  // an aim of 1.5.
  const [text, isReached] =
    'timesFloor' in aim
      ? [`< ${aim.timesFloor} ×`, ratio < aim.timesFloor]
      : [`< ${aim.figure} ${unit}`, figure < aim.figure];
  return [
    what,
    amount(figure, unit),
    amount(least, unit),
    floor,
    `${ratio.toFixed(2)} ×`,
    text,
    isReached ? 'ok' : 'missed',
  ];
}

/** Percentages and small sizes need a decimal to be compared with their aim. */
function amount(value: number, unit: Row['unit']): string {
  // 4.26 MB becomes 4.3 MB, but 42.6 MB becomes 43 MB, and milliseconds have no decimal at any
  // size.
  return `${value.toFixed(value < 10 && (unit === '%' || unit === 'MB') ? 1 : 0)} ${unit}`;
}
