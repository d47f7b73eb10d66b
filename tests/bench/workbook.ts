/*
 * Builds a large workbook, then repeatedly opens it from a link, scrolls it and closes it in one
 * page. Each run first times the spreadsheet library alone in a worker, which is the floor for the
 * opening time, and then an idle stretch, which is the floor for the frame figures. The stages
 * share one `longestFrame` counter in the page, and taking its value also clears it, so their
 * order decides which frames belong to which figure.
 */
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import ExcelJS from 'exceljs';
import type { Page } from 'playwright-core';
import { LinkedFiles } from '../previews/linked-files.ts';
import type { TestComputer } from '../support/application.ts';
import { stopBridgeReports } from './bridge-reports.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';

const RUNS = 5;
const ROWS = 10_000;
const COLUMNS = 10;
const NAME = '明细.xlsx';

/** Measures opening a workbook of 100,000 cells, and scrolling through it. */
export async function measureWorkbook(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  const files = await LinkedFiles.start(page);
  await stopBridgeReports(page);
  const bytes = await buildWorkbook();
  await files.write(NAME, bytes);
  await page.evaluate(RECORD_FRAMES);
  // Reads and clears the counter in one step. Array elements are evaluated from left to right, so
  // with a longest frame of 34 the result is 34 and the counter is left at 0.
  const takeLongestFrame = () => page.evaluate<number>('[longestFrame, (longestFrame = 0)][0]');

  const [figures, floors, idle, opening, scrolling]: [number[], number[], number[], number[], number[]] = [
    [],
    [],
    [],
    [],
    [],
  ];
  for (let run = 0; run < RUNS; run += 1) {
    const link = await files.linkTo(NAME);
    floors.push(await timeLibrary(page, bytes));
    // The value is dropped on purpose: it covers the library run and the making of the link, which
    // would otherwise count as idle frames.
    await takeLongestFrame();
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));
    idle.push(await takeLongestFrame());
    figures.push(await link.evaluate(timeOpening));
    opening.push(await takeLongestFrame());
    await page.evaluate(scrollGrid);
    scrolling.push(await takeLongestFrame());
    // `timeOpening` looks for row 20 in the whole document, so this grid has to be gone before the
    // next run, or the wait would end at once.
    await page.getByRole('tab', { name: NAME }).click({ button: 'middle' });
  }
  await computer.closeWindow(page);
  const frames = { unit: 'ms', floor: 'idle page', floors: idle, aim: { figure: 50 } } as const;
  return [
    {
      what: 'workbook: 100,000 cells shown',
      unit: 'ms',
      figures,
      floor: 'exceljs alone',
      floors,
      aim: { timesFloor: 1.5 },
    },
    { what: 'workbook: longest frame while opening', figures: opening, ...frames },
    { what: 'workbook: longest frame while scrolling', figures: scrolling, ...frames },
  ];
}

export async function buildWorkbook(): Promise<Buffer> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet('明细');
  // Columns count from 1 here, so this is the column with index 1 below. Its value in row 1234 is
  // 1234.25, shown as 1,234.25.
  sheet.getColumn(2).numFmt = '#,##0.00';
  for (let row = 1; row <= ROWS; row += 1) {
    // Indexes 0, 3, 6 and 9 hold text and the other six hold numbers: row 2 has 8.25 at index 4,
    // from 2 * 4 + 0.25.
    sheet.addRow(Array.from({ length: COLUMNS }, (_, column) => (column % 3 ? row * column + 0.25 : `客户 ${row}`)));
  }
  return Buffer.from(await workbook.xlsx.writeBuffer());
}

/** Times the library's `load` alone, in a new worker of the same browser. */
async function timeLibrary(page: Page, bytes: Buffer): Promise<number> {
  const library = await readFile(createRequire(import.meta.url).resolve('exceljs/dist/exceljs.min.js'), 'utf8');
  // The library's text is placed before the script, so the worker has nothing to import. The bytes
  // travel as base64 inside the source and are decoded before the clock starts, which leaves only
  // `load` in the figure.
  const source = `${library}
    const bytes = Uint8Array.from(atob('${bytes.toString('base64')}'), (character) => character.charCodeAt(0));
    const start = performance.now();
    new ExcelJS.Workbook().xlsx.load(bytes).then(() => postMessage(performance.now() - start));`;
  return page.evaluate(async (script) => {
    const worker = new Worker(URL.createObjectURL(new Blob([script], { type: 'text/javascript' })));
    const { data } = await new Promise<MessageEvent<number>>((resolve, reject) => {
      worker.addEventListener('message', resolve);
      worker.addEventListener('error', ({ message }) => reject(new Error(message)));
    });
    worker.terminate();
    return data;
  }, source);
}

/**
 * Runs inside the page through `link.evaluate`, so it may use browser globals but nothing from
 * this module.
 */
export async function timeOpening(link: HTMLElement): Promise<number> {
  const start = performance.now();
  link.click();
  // Checks once per frame until row 20 exists. The extra frame after it gives the browser a chance
  // to paint the rows before the clock is read.
  while (!document.querySelector('[role="gridcell"][aria-rowindex="20"]')) await new Promise(requestAnimationFrame);
  await new Promise(requestAnimationFrame);
  return performance.now() - start;
}

async function scrollGrid(): Promise<void> {
  // The grid's parent is the element that scrolls. 120 steps of 240 pixels cover up to 28,800
  // pixels, one step per frame.
  const grid = document.querySelector('[role="grid"]')!.parentElement!;
  for (let frame = 0; frame < 120; frame += 1) {
    grid.scrollBy(0, 240);
    await new Promise(requestAnimationFrame);
  }
}
