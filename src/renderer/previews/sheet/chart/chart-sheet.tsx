/*
 * Draws the first chart of a sheet at the measured size of its own container, or shows a message
 * when the sheet has no chart.
 */
import { useRef } from 'react';
import type { PreviewSheet } from '#shared/workbook/preview-model';
import { PreviewMessage } from '../../preview-message.tsx';
import { useElementSize } from '../../use-element-size.ts';
import { WorkbookChart } from './workbook-chart.tsx';
import styles from './chart-sheet.module.css';

/** A tab without cells, whose chart fills the pane. */
export function ChartSheet({ sheet: { charts } }: { sheet: PreviewSheet }) {
  const ref = useRef<HTMLDivElement>(null);
  // While the width is 0 nothing is drawn, because the chart computes its layout from a size in
  // pixels.
  const { width, height } = useElementSize(ref);
  return (
    <div ref={ref} className={styles.page}>
      {charts[0] ? (
        width > 0 && <WorkbookChart chart={charts[0]} style={{ width, height }} />
      ) : (
        <PreviewMessage>无法显示该图表，请用其他应用打开</PreviewMessage>
      )}
    </div>
  );
}
