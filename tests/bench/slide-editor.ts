/*
 * Opens a presentation of 100 slides in the slide editor and measures the longest frame while
 * dragging and typing, and the time to save a changed text. Each run takes an idle figure, drags
 * the title, saves, types into the title and then times a second save. The rows are created empty
 * at the start and filled by the runs, so they are complete only after the loop.
 */
import { unzipSync, zipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { deckOf } from '../editors/slide-deck.ts';
import { slideEditor } from '../editors/slide-editor.ts';
import { LinkedFiles } from '../previews/linked-files.ts';
import { table, textShape } from '../previews/slide-fixtures.ts';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';

const RUNS = 5;
const SLIDES = 100;
const STEPS = 30;

/** Measures typing, dragging and saving in a long presentation. */
export async function measureSlideEditor(computer: TestComputer): Promise<Row[]> {
  const page = await computer.start();
  const files = await LinkedFiles.start(page);
  const rows = Array.from({ length: 5 }, (_, index) => [`地区 ${index + 1}`, '第四季度', `${index * 70} 万元`]);
  // Each slide has a title and a table of five rows, so the size of the file grows evenly with
  // SLIDES.
  const deck = deckOf(
    Array.from(
      { length: SLIDES },
      (_, index) => textShape(`各地区销售额 ${index + 1}`, [80, 60, 1120, 100]) + table(rows, [80, 200, 1110, 400]),
    ),
  );
  await files.open('编辑.pptx', deck);
  const editor = slideEditor(page);
  const title = editor.element('各地区销售额');
  const frames = (what: string): Row => ({
    what: `Slide editor: longest frame while ${what}`,
    unit: 'ms',
    figures: [],
    floor: 'when idle',
    floors: [],
    aim: { figure: 50 },
  });
  const [typing, dragging] = [frames('typing'), frames('dragging')];
  const what = `Slide editor: saving a text in ${SLIDES} slides`;
  const saving: Row = { what, unit: 'ms', figures: [], floor: 'unzip and zip', floors: [], aim: { timesFloor: 2 } };

  for (let run = 0; run < RUNS; run += 1) {
    const idle = await longestFrame(page, async () => undefined);
    // One idle figure per run serves both rows, so typing and dragging have the same floors.
    for (const row of [typing, dragging]) row.floors.push(idle);
    const box = (await title.boundingBox())!;
    await page.mouse.move(box.x + 20, box.y + 10);
    await page.mouse.down();
    // The button is held down during all steps. Steps count from 0 to 29, so the pointer moves one
    // pixel per frame and ends 29 pixels to the right of where it was pressed.
    dragging.figures.push(await longestFrame(page, (step) => page.mouse.move(box.x + 20 + step, box.y + 10)));
    await page.mouse.up();
    // Saves the move now, so that the save timed below has only the typed text to write.
    await editor.save();

    await title.dblclick();
    typing.figures.push(await longestFrame(page, () => page.keyboard.insertText('字')));
    await editor.clearSelection();
    saving.figures.push(await timeSave(page));
    const start = performance.now();
    zipSync(unzipSync(deck));
    saving.floors.push(performance.now() - start);
  }
  await computer.closeWindow(page);
  return [saving, typing, dragging];
}

/** Takes one step per frame. */
async function longestFrame(page: Page, takeStep: (step: number) => Promise<void>): Promise<number> {
  // The handle keeps the state in the page, so the recorder goes on there while this process sends
  // one step after another.
  const watch = await page.evaluateHandle(() => {
    const state = { longest: 0, last: performance.now(), isOver: false };
    const tick = () => {
      state.longest = Math.max(state.longest, performance.now() - state.last);
      state.last = performance.now();
      if (!state.isOver) requestAnimationFrame(tick);
    };
    tick();
    return state;
  });
  for (let step = 0; step < STEPS; step += 1) {
    await takeStep(step);
    // Waits for a frame of the page after each step. Otherwise several steps could fall into the
    // same frame.
    await page.evaluate('new Promise(requestAnimationFrame)');
  }
  // Object.assign returns the state it has changed, so one call both ends the ticking and reads
  // the longest frame.
  return watch.evaluate((state) => Object.assign(state, { isOver: true }).longest);
}

/** From the shortcut until the file and its backup are on disk. */
function timeSave(page: Page): Promise<number> {
  return slideEditor(page).state.evaluate(
    (state) =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        // An observer reports only changes, so a 已保存 still shown from the save before doesn't
        // count. Other texts on the way are passed over.
        const observer = new MutationObserver(() => {
          if (state.textContent !== '已保存') return;
          observer.disconnect();
          resolve(performance.now() - start);
        });
        observer.observe(state, { childList: true, characterData: true, subtree: true });
        // Sent only once the observer is listening, so that no change is missed. The event has to
        // bubble to reach a handler further up than the state element.
        state.dispatchEvent(new KeyboardEvent('keydown', { key: 's', ctrlKey: true, bubbles: true }));
      }),
  );
}
