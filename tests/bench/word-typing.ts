/*
 * Finds the longest frame a Word editor page produces while text is typed into its first line. One
 * page is prepared once, then idle and typing measurements alternate on it. Both go through the
 * same helper, which resets and reads the page's `longestFrame` variable, so the frame recorder
 * has to be installed before the first run. The idle figures are returned as the floor of the
 * typing figures.
 */
import type { Page } from 'playwright-core';
import { wordPane } from '../editors/word-files.ts';
import { LinkedFiles } from '../previews/linked-files.ts';
import type { TestComputer } from '../support/application.ts';
import { switchDockPlugins } from '../support/dock-plugins.ts';
import { wordDocument } from '../support/office.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';

const RUNS = 7;
const PARAGRAPHS = 600;
/**
 * Sets both the typing pace and the length of the idle wait: 22 characters at 80 ms make 1760 ms
 * for each.
 */
const KEY_DELAY_MS = 80;
const TYPED = 'quarterly report 2026 ';

/** Measures typing at the top of a long document, where every new line moves all that follows. */
export async function measureWordTyping(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  await switchDockPlugins(page, { on: ['word-editor'] });
  const files = await LinkedFiles.start(page);
  const text = '本季度各地区的销售额都有增长，其中华东地区增长最快，新客户贡献了三成收入。'.repeat(3);
  await files.open('长文.docx', wordDocument(Array.from({ length: PARAGRAPHS }, (_, index) => `${index} ${text}`)));
  const pane = wordPane(page);
  // The pattern needs at least two digits, so a page count below 10, shown while the layout is
  // still growing, does not end the wait.
  await pane.getByText(/共 \d\d+ 页/).waitFor({ timeout: 120_000 });
  await pane.locator('.docx-pages[contenteditable="true"] .docx-line').first().click();
  await page.evaluate(RECORD_FRAMES);

  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // The idle wait lasts about as long as the typing, so both have the same time in which a slow
    // frame can occur.
    floors.push(await longestFrameDuring(page, () => page.waitForTimeout(TYPED.length * KEY_DELAY_MS)));
    figures.push(await longestFrameDuring(page, () => page.keyboard.type(TYPED, { delay: KEY_DELAY_MS })));
  }
  await page.keyboard.press('Control+s');
  await pane.getByText('已保存').waitFor();
  await switchDockPlugins(page, {});
  await computer.closeWindow(page);
  const what = `Word editor: longest frame while typing, ${PARAGRAPHS} paragraphs`;
  return [{ what, unit: 'ms', figures, floor: 'without typing', floors, aim: { figure: 50 } }];
}

async function longestFrameDuring(page: Page, action: () => Promise<void>): Promise<number> {
  // A string is evaluated because `longestFrame` exists only in the page. The reset keeps frames
  // from before the action out of its figure.
  await page.evaluate('longestFrame = 0');
  await action();
  return page.evaluate<number>('longestFrame');
}
