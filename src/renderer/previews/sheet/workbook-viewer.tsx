import { type KeyboardEvent, useState } from 'react';
import type { PreviewSheet, PreviewWorkbook } from '#shared/workbook/preview-model';
import { OmittedNotice } from '../omitted-notice.tsx';
import { PreviewMessage } from '../preview-message.tsx';
import { ChartSheet } from './chart/chart-sheet.tsx';
import { WorksheetGrid } from './grid/worksheet-grid.tsx';
import styles from './workbook-viewer.module.css';

export function WorkbookViewer({ workbook }: { workbook: PreviewWorkbook }) {
  const sheets = workbook.sheets.filter(({ state }) => state === 'visible');
  const [activeId, setActiveId] = useState(workbook.sheets[workbook.activeSheetIndex]?.id);
  const active = sheets.find(({ id }) => id === activeId) ?? sheets[0];
  const [withoutShapes, setWithoutShapes] = useState<PreviewSheet>();
  const omitted = [...(active?.omitted ?? []), ...(active && active === withoutShapes ? ['形状'] : [])];

  function moveByKey(event: KeyboardEvent<HTMLElement>, from: number) {
    const to = { ArrowRight: (from + 1) % sheets.length, ArrowLeft: from - 1, Home: 0, End: -1 }[event.key];
    if (to === undefined) return;
    event.preventDefault();
    setActiveId(sheets.at(to)!.id);
    const tab = [...event.currentTarget.parentElement!.querySelectorAll('button')].at(to);
    requestAnimationFrame(() => tab?.focus());
  }

  return (
    <>
      <div className={styles.tabs} role="tablist" aria-label="工作表">
        {sheets.map((sheet, index) => (
          <button
            key={sheet.id}
            type="button"
            role="tab"
            className={styles.tab}
            title={sheet.name}
            aria-selected={sheet === active}
            tabIndex={sheet === active ? 0 : -1}
            onClick={() => setActiveId(sheet.id)}
            onKeyDown={(event) => moveByKey(event, index)}
          >
            {sheet.name}
          </button>
        ))}
      </div>
      <OmittedNotice names={omitted} />
      <div className={styles.panel} role="tabpanel" aria-label={active?.name} style={workbook.defaultFont}>
        {!active && <PreviewMessage>空工作簿</PreviewMessage>}
        {active &&
          (active.isChart ? (
            <ChartSheet key={active.id} sheet={active} />
          ) : (
            <WorksheetGrid
              key={active.id}
              sheet={active}
              styles={workbook.styles}
              onShapesFailure={() => setWithoutShapes(active)}
            />
          ))}
      </div>
    </>
  );
}
