/*
 * Measures the main thread's work per keystroke in an empty composer and again after dropping
 * files on it. Each run types the floor first, drops the files through a DevTools session, waits
 * for their chips and types again. Work time is used rather than elapsed time, so waiting for
 * frames doesn't count.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';

const RUNS = 7;
const CHIPS = 50;
const KEYSTROKES = 20;

/** Measures typing into a composer that holds many file chips. */
export async function measureKeystroke(computer: TestComputer): Promise<Row[]> {
  const files = Array.from({ length: CHIPS }, (_, index) => join(computer.dir, `附件${index}.txt`));
  await Promise.all(files.map((path) => writeFile(path, path)));
  const page = await computer.start();
  const devTools = await page.context().newCDPSession(page);
  const input = page.getByTestId('composer-input');
  await devTools.send('Performance.enable');

  /** The time the page's main thread has worked, including layout and paint. */
  async function busyMs(): Promise<number> {
    const { metrics } = await devTools.send('Performance.getMetrics');
    // `TaskDuration` is a running total in seconds, so only the difference between two readings is
    // meaningful.
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  }

  async function timeOfKeystroke(): Promise<number> {
    const before = await busyMs();
    for (let done = 0; done < KEYSTROKES; done += 1) await typeAndPaint(page);
    // If the total grows from 1200 to 1260 ms over 20 keys, a keystroke costs 3 ms.
    const time = ((await busyMs()) - before) / KEYSTROKES;
    // Clears text and chips alike after the reading, so the next run's floor starts with an empty
    // composer.
    await input.press('Control+a');
    await input.press('Delete');
    return time;
  }

  const figures: number[] = [];
  const floors: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    await input.click();
    floors.push(await timeOfKeystroke());
    const { x, y } = (await input.boundingBox())!;
    const data = { items: [], files, dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await devTools.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 10, data });
    }
    // The fiftieth finished chip exists only once all are done, so attaching the files isn't part
    // of the typing time.
    await input
      .locator('[data-file-chip-status="done"]')
      .nth(CHIPS - 1)
      .waitFor();
    figures.push(await timeOfKeystroke());
  }
  await computer.closeWindow(page);
  return [
    {
      what: `Keystroke with ${CHIPS} chips`,
      floor: 'in an empty composer',
      unit: 'ms',
      figures,
      floors,
      aim: { timesFloor: 1.5 },
    },
  ];
}

async function typeAndPaint(page: Page): Promise<void> {
  await page.keyboard.press('a');
  // Gives each key a frame of its own; otherwise several keys could share one layout and paint.
  await page.evaluate('new Promise(requestAnimationFrame)');
}
