import { sectorPath } from './geometry.ts';
import { type Box, type PreviewChart, hasLabels, pointLabel, sectorColor, seriesPoints } from './plot.ts';

export function PiePlot({ chart, box }: { chart: PreviewChart; box: Box }) {
  const [series] = chart.series;
  const points = series ? seriesPoints(series).filter(({ value }) => value > 0) : [];
  const total = points.reduce((sum, { value }) => sum + value, 0);
  const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
  const radius = Math.max(1, Math.min(x - box.left, y - box.top) - (hasLabels(chart) ? 16 : 0));
  const sectors = [];
  let start = -Math.PI / 2;
  for (const point of points) {
    const end = start + (point.value / total) * 2 * Math.PI;
    sectors.push({ ...point, start, end });
    start = end;
  }

  return sectors.map((sector) => {
    const middle = (sector.start + sector.end) / 2;
    const fill = sectorColor(chart, sector.index);
    return (
      <g key={sector.index}>
        {sectors.length === 1 ? (
          <circle cx={x} cy={y} r={radius} fill={fill} />
        ) : (
          <path d={sectorPath(x, y, radius, sector.start, sector.end)} fill={fill} stroke="#fff" />
        )}
        {series && (
          <text
            x={x + (radius + 6) * Math.cos(middle)}
            y={y + (radius + 8) * Math.sin(middle) + 4}
            textAnchor={Math.cos(middle) >= 0 ? 'start' : 'end'}
          >
            {pointLabel(chart, series, sector, total)}
          </text>
        )}
      </g>
    );
  });
}
