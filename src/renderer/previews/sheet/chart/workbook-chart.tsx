/*
 * Draws a complete chart as one SVG element of a given size. The steps depend on each other: the
 * number of title lines sets the top of the box, the legend takes its strip from that box, and the
 * plot component gets the rest. The background comes first, so that everything else is painted
 * over it.
 */
import type { ComponentType, CSSProperties } from 'react';
import { AxisPlot } from './axis-plot.tsx';
import { SWATCH_WIDTH, layOutLegend } from './legend.ts';
import { PiePlot } from './pie-plot.tsx';
import { type Box, FONT_SIZE, type PreviewChart, fitLines } from './plot.ts';
import { RadarPlot } from './radar-plot.tsx';

interface Props {
  chart: PreviewChart;
  /**
   * Both must be numbers, since the layout calculates with them.
   */
  style: CSSProperties & { width: number; height: number };
}

const MARGIN = 10;
const TITLE_SIZE = 15;
const TITLE_LINE_HEIGHT = 20;
/** The rest of a small chart's height is left to its plot. */
const MAX_TITLE_SHARE = 0.3;

/**
 * Types that are not listed fall back to AxisPlot.
 */
const PLOTS: Partial<Record<PreviewChart['type'], ComponentType<{ chart: PreviewChart; box: Box }>>> = {
  pie: PiePlot,
  radar: RadarPlot,
};

/** Uses attributes instead of style sheets, so that the serialised drawing looks the same. */
export function WorkbookChart({ chart, style }: Props) {
  const { width, height } = style;
  const Plot = PLOTS[chart.type] ?? AxisPlot;
  // Text is measured at the normal font size but the title is drawn larger, so the width is scaled
  // down: a chart 400 wide offers 380 * 11 / 15, about 279.
  const titleWidth = ((width - 2 * MARGIN) * FONT_SIZE) / TITLE_SIZE;
  // A chart 300 high allows 4 lines, and one lower than 67 allows none.
  const maxLines = Math.floor((height * MAX_TITLE_SHARE) / TITLE_LINE_HEIGHT);
  const title = chart.title ? fitLines(chart.title, titleWidth, maxLines) : [];
  // The gap of 6 is added only below a title: two lines put the top at 10 + 40 + 6 = 56, none at
  // 10.
  const top = MARGIN + (title.length > 0 ? title.length * TITLE_LINE_HEIGHT + 6 : 0);
  const { entries, plot } = layOutLegend(chart, { left: MARGIN, top, right: width - MARGIN, bottom: height - MARGIN });
  return (
    <svg
      xmlns="http://www.w3.org/2000/svg"
      role="img"
      aria-label={chart.title ?? '图表'}
      style={style}
      width={width}
      height={height}
      fill="#595959"
      fontFamily="'Microsoft YaHei', sans-serif"
      fontSize={FONT_SIZE}
    >
      <rect width={width} height={height} fill="#fff" stroke="#d0d0d0" strokeWidth={2} />
      {title.map((line, index) => (
        <text
          key={index}
          x={width / 2}
          y={MARGIN + TITLE_SIZE + index * TITLE_LINE_HEIGHT}
          fontSize={TITLE_SIZE}
          fill="#333"
          textAnchor="middle"
        >
          {line}
        </text>
      ))}
      <Plot chart={chart} box={plot} />
      {entries.map(({ text, color, x, y }, index) => (
        <g key={index} transform={`translate(${x} ${y})`}>
          <rect y={5} width={9} height={9} fill={color} />
          <text x={SWATCH_WIDTH} y={13.5}>
            {text}
          </text>
        </g>
      ))}
    </svg>
  );
}
