/*
 * Draws a workbook as a row of tabs with the chosen sheet below, either a chart or a grid. The
 * choice is kept as a sheet object, so when a new workbook arrives it is matched again by name,
 * then by id. Hidden sheets get no tab, and the first visible one stands in when the choice can't
 * be shown. A failure to draw shapes in the grid adds them to the notice of omitted content.
 */
import { type KeyboardEvent, useState } from 'react';
import type { PreviewWorkbook } from '#shared/workbook/preview-model';
import { OmittedNotice } from '../omitted-notice.tsx';
import { PreviewMessage } from '../preview-message.tsx';
import { useDerivedState } from '../use-derived-state.ts';
import { ChartSheet } from './chart/chart-sheet.tsx';
import { WorksheetGrid } from './grid/worksheet-grid.tsx';
import styles from './workbook-viewer.module.css';

export function WorkbookViewer({ workbook }: { workbook: PreviewWorkbook }) {
  const sheets = workbook.sheets.filter(({ state }) => state === 'visible');
  const [chosen, choose] = useState(workbook.sheets[workbook.activeSheetIndex]);
  // Programs may number the sheets anew at each save, so the id only finds a sheet that was renamed.
  const found =
    workbook.sheets.find(({ name }) => name === chosen?.name) ?? workbook.sheets.find(({ id }) => id === chosen?.id);
  // Setting state while rendering makes React render again at once. It ends there, since `chosen`
  // is then the sheet that was found.
  if (found && found !== chosen) choose(found);
  const active = found?.state === 'visible' ? found : sheets[0];
  const [lacksShapes, setLacksShapes] = useDerivedState<boolean>(active?.shapes);
  const omitted = [...(active?.omitted ?? []), ...(lacksShapes ? ['形状'] : [])];

  function moveByKey(event: KeyboardEvent<HTMLElement>, from: number) {
    // With three tabs, ArrowRight on the last gives 3 % 3 = 0, and ArrowLeft on the first gives
    // -1, which `at` takes as the last. Other keys give undefined and keep their usual effect.
    const to = { ArrowRight: (from + 1) % sheets.length, ArrowLeft: from - 1, Home: 0, End: -1 }[event.key];
    if (to === undefined) return;
    event.preventDefault();
    choose(sheets.at(to));
    // Looked up before the frame, because `currentTarget` is cleared once the event is handled.
    // The buttons stand in the order of `sheets`, so one index serves both.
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
            onClick={() => choose(sheet)}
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
            <ChartSheet key={active.name} sheet={active} />
          ) : (
            <WorksheetGrid
              key={active.name}
              sheet={active}
              styles={workbook.styles}
              onShapesFailure={() => setLacksShapes(true)}
            />
          ))}
      </div>
    </>
  );
}
