/*
 * Draws each series of a radar chart as a closed line around a common centre. The names found in
 * the series set the number of spokes, one value axis serves them all, and place turns a spoke and
 * a value into a point for the grid, the labels and the lines alike.
 */
import { type Box, type PreviewChart, fitText, seriesColor, seriesPoints, valueAxis } from './plot.ts';

const LABEL_WIDTH = 64;

/** Each category has an axis of its own, and all begin in the middle. */
export function RadarPlot({ chart, box }: { chart: PreviewChart; box: Box }) {
  const all = chart.series.map(seriesPoints);
  // The first series with a point at an index names that spoke. An index without any point stays a
  // hole but still counts, which is why the names are read with Array.from: map would skip it.
  const names = all.reduce<(string | undefined)[]>((longest, points) => {
    for (const { index, category } of points) longest[index] ??= category;
    return longest;
  }, []);
  const { minimum, maximum, ticks } = valueAxis(
    all.flat().map(({ value }) => value),
    true,
  );
  const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
  // Leaves room for the names at the sides and above, but never less than a radius of 1.
  const radius = Math.max(1, Math.min(x - box.left - LABEL_WIDTH, y - box.top - 18));
  const place = (index: number, value: number, distance = 0) => {
    // Spoke 0 points up and the others follow clockwise: of 4 spokes, the second has angle 0 and
    // points right.
    const angle = (index / names.length) * 2 * Math.PI - Math.PI / 2;
    // The axis minimum lies in the centre. On an axis from 0 to 10 with a radius of 80, the value
    // 5 lies 40 out; the distance is added unscaled.
    const length = ((value - minimum) / (maximum - minimum)) * radius + distance;
    return { x: x + length * Math.cos(angle), y: y + length * Math.sin(angle) };
  };
  const ring = (places: { x: number; y: number }[]) => `M${places.map((at) => `${at.x} ${at.y}`).join('L')}Z`;
  // Without spokes the angle would be 0 / 0.
  if (!names.length) return null;
  return (
    <>
      <path
        d={ticks.map(({ value }) => ring(Array.from(names, (_, index) => place(index, value)))).join('')}
        fill="none"
        stroke="#e3e3e3"
      />
      {Array.from(names, (name = '', index) => {
        const at = place(index, maximum, 10);
        // The tolerance of 1 absorbs rounding, so names straight above or below stay centred.
        const side = Math.abs(at.x - x) < 1 ? 'middle' : at.x > x ? 'start' : 'end';
        return (
          <text key={index} x={at.x} y={at.y + 4} textAnchor={side}>
            {fitText(name, LABEL_WIDTH)}
          </text>
        );
      })}
      {ticks.map(({ value, label }) => (
        <text key={value} x={x - 4} y={place(0, value).y + 4} textAnchor="end">
          {label}
        </text>
      ))}
      {all.map((points, index) => (
        <path
          key={index}
          d={points.length ? ring(points.map((point) => place(point.index, point.value))) : ''}
          fill="none"
          stroke={seriesColor(chart, index)}
          strokeWidth={2}
        />
      ))}
    </>
  );
}
