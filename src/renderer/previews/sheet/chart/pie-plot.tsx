/*
 * Draws pies and doughnuts from full discs. PiePlot chooses the centre and the radii, and Sectors
 * divides one series into coloured wedges with labels. A doughnut is a pile of discs with a white
 * circle on top, so the painting order matters.
 */
import type { ChartSeries } from '#shared/workbook/drawings/types';
import { sectorPath } from './geometry.ts';
import { type Box, type PreviewChart, hasLabels, pointLabel, readableOn, sectorColor, seriesPoints } from './plot.ts';

/** The part of a doughnut's radius that is its hole. */
const HOLE = 0.5;

interface Disc {
  chart: PreviewChart;
  series: ChartSeries;
  x: number;
  y: number;
  radius: number;
  /** Where the labels stand. */
  labelRadius: number;
}

/** A pie shows one series. A doughnut shows each in a ring of its own, the first one inside. */
export function PiePlot({ chart, box }: { chart: PreviewChart; box: Box }) {
  const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
  const room = Math.min(x - box.left, y - box.top);
  if (!chart.isDoughnut) {
    // Labels of a pie stand outside the disc, so the radius gives up 16 for them.
    const radius = Math.max(1, room - (hasLabels(chart) ? 16 : 0));
    return chart.series
      .slice(0, 1)
      .map((series) => <Sectors key={0} {...{ chart, series, x, y, radius }} labelRadius={radius + 7} />);
  }
  const radius = Math.max(1, room);
  // With a radius of 100 and two series, a ring is 25 wide: the discs reach 75 and 100, and their
  // labels stand at 62.5 and 87.5.
  const width = (radius * (1 - HOLE)) / chart.series.length;
  // Each ring covers the middle of the next larger one.
  const rings = chart.series.map((series, index) => {
    const outside = radius * HOLE + width * (index + 1);
    return <Sectors key={index} {...{ chart, series, x, y }} radius={outside} labelRadius={outside - width / 2} />;
  });
  // SVG paints later elements on top, so the largest disc must come first and the hole last.
  return (
    <>
      {rings.toReversed()}
      <circle cx={x} cy={y} r={radius * HOLE} fill="#fff" />
    </>
  );
}

function Sectors({ chart, series, x, y, radius, labelRadius }: Disc) {
  // Zero and negative values have no angle. Each point keeps its original index, so the colours
  // don't shift when some are left out.
  const points = seriesPoints(series).filter(({ value }) => value > 0);
  const total = points.reduce((sum, { value }) => sum + value, 0);
  // Only a label inside its ring needs a colour that is readable on the sector.
  const isInside = labelRadius < radius;
  const sectors = [];
  // The first sector starts at twelve o'clock. Values 1 and 3 give a quarter that ends at angle 0,
  // then three quarters back to the top.
  let start = -Math.PI / 2;
  for (const point of points) {
    const end = start + (point.value / total) * 2 * Math.PI;
    sectors.push({ ...point, start, end });
    start = end;
  }

  // A lone sector is drawn as a circle, because the two ends of its arc would coincide and the arc
  // would vanish.
  return sectors.map((sector) => {
    const middle = (sector.start + sector.end) / 2;
    const fill = sectorColor(chart, sector.index, series);
    return (
      <g key={sector.index}>
        {sectors.length === 1 ? (
          <circle cx={x} cy={y} r={radius} fill={fill} />
        ) : (
          <path d={sectorPath(x, y, radius, sector.start, sector.end)} fill={fill} stroke="#fff" />
        )}
        <text
          x={x + labelRadius * Math.cos(middle)}
          y={y + labelRadius * Math.sin(middle) + 4}
          textAnchor={isInside ? 'middle' : Math.cos(middle) >= 0 ? 'start' : 'end'}
          fill={isInside ? readableOn(fill) : undefined}
        >
          {pointLabel(chart, series, sector, total)}
        </text>
      </g>
    );
  });
}
