/*
 * Opens a workbook of 100,000 cells in the sheet editor and measures the longest frame while
 * typing and while dragging, and the time to save one changed cell. Idle frames of the same page
 * are the floor for the frames, and unzipping and zipping the same workbook is the floor for
 * saving. Each run goes through selecting, idling, typing, dragging and saving in that order, and
 * every reading of the longest frame also starts the next one from zero.
 */
import { unzipSync, zipSync } from 'fflate';
import { sheetEditor, switchOnSheetEditor } from '../editors/sheet-grid.ts';
import { LinkedFiles } from '../previews/linked-files.ts';
import type { TestComputer } from '../support/application.ts';
import { stopBridgeReports } from './bridge-reports.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';
import { buildWorkbook } from './workbook.ts';

const RUNS = 5;
const OPEN_TIMEOUT_MS = 120_000;
const NAME = '明细.xlsx';

/** Measures typing into a workbook of 100,000 cells, and saving one changed cell. */
export async function measureSheetEditor(computer: TestComputer): Promise<Row[]> {
  let page = await computer.start();
  await switchOnSheetEditor(page);
  await computer.closeWindow(page);
  page = await computer.start();
  const files = await LinkedFiles.start(page);
  await stopBridgeReports(page);
  const editor = sheetEditor(page);
  const bytes = await buildWorkbook();
  await files.open(NAME, bytes);
  await editor.canvas.waitFor({ timeout: OPEN_TIMEOUT_MS });
  await editor.ready();
  await page.evaluate(RECORD_FRAMES);
  // The array reads the value before it resets it, in one expression, so no frame is lost in
  // between: a longest frame of 37 is returned as 37 and leaves 0 behind.
  const takeLongestFrame = () => page.evaluate<number>('[longestFrame, (longestFrame = 0)][0]');
  const pause = () => page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 700)));

  const [saves, floors, idle, typing, dragging]: [number[], number[], number[], number[], number[]] = [
    [],
    [],
    [],
    [],
    [],
  ];
  for (let run = 0; run < RUNS; run += 1) {
    // Runs use A1 to A5, so each one changes a cell that no earlier run has typed into.
    await editor.select(`A${run + 1}`);
    await pause();
    // Throws away the frames of the selection, so that the idle figure covers only the pause that
    // follows.
    await takeLongestFrame();
    await pause();
    idle.push(await takeLongestFrame());
    await page.keyboard.type('one changed cell\n', { delay: 80 });
    await pause();
    typing.push(await takeLongestFrame());

    const { x, y } = (await editor.canvas.boundingBox())!;
    await page.mouse.move(x + 80, y + 200);
    await page.mouse.down();
    await page.mouse.move(x + 400, y + 500, { steps: 30 });
    await page.mouse.up();
    // The typing figure was taken just before the mouse moved, so this covers the 30 steps of the
    // drag and the press and release around them.
    dragging.push(await takeLongestFrame());

    saves.push(await editor.pane.getByRole('button', { name: '保存', exact: true }).evaluate(timeSaving));
    const start = performance.now();
    // Runs in this process on the bytes as they were before any edit, so the work is the same in
    // each run.
    zipSync(unzipSync(bytes));
    floors.push(performance.now() - start);
  }
  await page.evaluate(() => localStorage.removeItem('zarn.dockPluginEnabled'));
  await computer.closeWindow(page);
  const frames = { unit: 'ms', floor: 'idle page', floors: idle, aim: { figure: 50 } } as const;
  return [
    {
      what: 'sheet editor: one cell of 100,000 saved',
      unit: 'ms',
      figures: saves,
      floor: 'unzip and zip',
      floors,
      aim: { timesFloor: 2 },
    },
    { what: 'sheet editor: longest frame while typing', figures: typing, ...frames },
    { what: 'sheet editor: longest frame while dragging', figures: dragging, ...frames },
  ];
}

/**
 * Runs inside the page, so it can't use anything from this module. It needs an unsaved change: if
 * the state still read 已保存 right after the click, the loop would end at once. It looks again once
 * per frame, so the time is exact to about a frame.
 */
async function timeSaving(button: HTMLElement): Promise<number> {
  const state = document.querySelector('[data-testid="editor-save-state"]')!;
  const start = performance.now();
  button.click();
  while (state.textContent !== '已保存') await new Promise(requestAnimationFrame);
  return performance.now() - start;
}
