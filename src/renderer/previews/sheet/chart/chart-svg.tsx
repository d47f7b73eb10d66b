import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { PreviewChart } from './plot.ts';
import { WorkbookChart } from './workbook-chart.tsx';

/** Draws a chart as the text of an SVG file. It measures nothing, so it can be drawn at once and outside the page. */
export function chartSvg(chart: PreviewChart, size: { width: number; height: number }): string {
  const host = document.createElement('div');
  const root = createRoot(host);
  try {
    flushSync(() => root.render(<WorkbookChart chart={chart} style={size} />));
    return new XMLSerializer().serializeToString(host.firstElementChild!);
  } finally {
    root.unmount();
  }
}
