/*
 * Times the first page of a 5-page and a 500-page PDF, then scrolls through the long one to see
 * how much memory that adds. Both files go through the same timing function, which finds them by
 * their page count. The scrolling works on whatever the preview shows, so the long PDF must be the
 * last one opened.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { LinkedFiles } from '../previews/linked-files.ts';
import { pdfOf } from '../previews/pane-fixtures.ts';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';

const RUNS = 5;
const LONG = 500;
const SHORT = 5;
const LINES_PER_PAGE = 32;

/** Measures opening a long PDF, and scrolling through it. */
export async function measurePdf(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  const files = await LinkedFiles.start(page);
  for (const count of [SHORT, LONG]) {
    const pages = Array.from(
      { length: count },
      (_, index) => `第 ${index + 1} 页：各地区第四季度销售额 Sales by region\n`,
    );
    // Each line ends with a line break, so repeating it 32 times fills a page with separate lines
    // of text to draw.
    await files.write(`${count}.pdf`, pdfOf(pages.map((line) => line.repeat(LINES_PER_PAGE))));
  }
  // The first one also loads the viewer.
  await timeFirstPage(files, SHORT);
  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // Taking turns spreads any drift in the machine's speed over both lists. The long PDF goes
    // second, which leaves it open for the scrolling.
    floors.push(await timeFirstPage(files, SHORT));
    figures.push(await timeFirstPage(files, LONG));
  }
  // Taken with the long PDF already open, so the difference covers the scrolling and not the
  // opening.
  const before = await browserMegabytes(page);
  await scrollThrough(files);
  const after = await browserMegabytes(page);
  await computer.closeWindow(page);
  return [
    {
      what: `PDF: first of ${LONG} pages`,
      unit: 'ms',
      figures,
      floor: `first of ${SHORT}`,
      floors,
      aim: { timesFloor: 1.5 },
    },
    {
      what: 'PDF: memory added by scrolling through',
      unit: 'MB',
      figures: [after - before],
      floor: 'the browser before',
      floors: [before],
      aim: { figure: 300 },
    },
  ];
}

async function timeFirstPage(files: LinkedFiles, count: number): Promise<number> {
  const link = await files.linkTo(`${count}.pdf`);
  // The clock runs inside the page, so the round trips to the browser aren't counted. The result
  // is accurate to about one frame.
  return link.evaluate(async (anchor: HTMLElement) => {
    const start = performance.now();
    anchor.click();
    while (!document.querySelector('[data-page="1"] canvas')) await new Promise(requestAnimationFrame);
    return performance.now() - start;
  });
}

/** Waits for every page to be drawn. */
function scrollThrough(files: LinkedFiles): Promise<void> {
  return files.preview.evaluate(async (preview) => {
    // Waiting for each page's text layer before moving on keeps fast scrolling from skipping pages
    // that were never drawn.
    for (const sheet of preview.querySelectorAll('.pdf-page')) {
      sheet.scrollIntoView();
      while (!sheet.querySelector('.pdf-text-layer')) await new Promise(requestAnimationFrame);
    }
  });
}

/** The proportional memory of all the browser's processes. Linux only. */
async function browserMegabytes(page: Page): Promise<number> {
  // The list of processes belongs to the browser as a whole, so a session of a single page isn't
  // enough.
  const session = await page.context().browser()!.newBrowserCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const kilobytes = processInfo.map(({ id }) =>
    Number(/^Pss:\s*(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, 'utf8'))?.[1] ?? 0),
  );
  // Pss divides shared memory among the processes that use it, so the sum doesn't count it twice.
  // It is in kilobytes: 307,200 become 300 MB.
  return kilobytes.reduce((sum, size) => sum + size) / 1024;
}
