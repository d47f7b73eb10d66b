/*
 * Compares the longest animation frame of the skills page with 30 and with 1,000 extra skills,
 * once while scrolling and once while filtering. Each count has its own start of the application,
 * because the gallery's size is set before the window opens. The scripts that scroll and filter
 * are strings evaluated inside the page, and each returns the `longestFrame` that it has recorded,
 * so both rows come from the same opened windows.
 */
import type { TestComputer } from '../support/application.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 5;
const FEW = 30;
const MANY = 1000;
/**
 * At 400 pixels a frame, one run travels at most 150 × 400 = 60,000 pixels.
 */
const SCROLLED_FRAMES = 150;
const PIXELS_PER_FRAME = 400;

const PAGE = `document.querySelector('[data-testid="skills-page"]')`;
/**
 * Reads the size of the whole list from its first item, so it doesn't depend on how many items are
 * in the document. Without an item the value is NaN, and every comparison with it is false.
 */
const LISTED = `Number(${PAGE}?.querySelector('ul[aria-label="技能"] > li')?.ariaSetSize)`;

/** Measures the frames of a market that lists very many skills. */
export async function measureMarket(computer: TestComputer): Promise<Row[]> {
  const few = await measureWith(computer, FEW);
  const many = await measureWith(computer, MANY);
  // The aim is an absolute 50 ms, so a slow floor doesn't loosen it.
  const common = { unit: 'ms', floor: `with ${FEW} skills`, aim: { figure: 50 } } as const;
  return [
    { ...common, what: 'Scrolling 1,000 skills: longest frame', figures: many.scrolling, floors: few.scrolling },
    { ...common, what: 'Filtering them: longest frame', figures: many.filtering, floors: few.filtering },
  ];
}

async function measureWith(computer: TestComputer, count: number) {
  const { gallery } = computer.development.cloud.control;
  gallery.extraSkills = count;
  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  await page.evaluate(`location.hash = '#/skills'`);
  // The gallery lists other skills besides the extra ones, so the size must exceed the count but
  // stay below its double: 31 to 59 for 30, 1,001 to 1,999 for 1,000.
  await page.timeWhen(`${LISTED} > ${count} && ${LISTED} < ${count * 2}`);
  const frames = { scrolling: [] as number[], filtering: [] as number[] };
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    // The elements are evaluated from left to right, so scrolling has ended and returned to the
    // top before filtering starts.
    const [scrolling, filtering] = [await page.evaluate<number>(SCROLL), await page.evaluate<number>(FILTER)];
    if (run === 0) continue;
    frames.scrolling.push(scrolling);
    frames.filtering.push(filtering);
  }
  await page.evaluate(`location.hash = '#/'`);
  await close();
  // The same computer serves the later measures, which must not find the extra skills.
  gallery.extraSkills = 0;
  return frames;
}

const NEXT_FRAME = 'await new Promise(requestAnimationFrame)';

/** Scrolls down, reversing direction at either end. */
const SCROLL = `(async () => {
  ${RECORD_FRAMES}
  const scroller = ${PAGE};
  for (let frame = 0, step = ${PIXELS_PER_FRAME}; frame < ${SCROLLED_FRAMES}; frame++) {
    const before = scroller.scrollTop;
    scroller.scrollTop += step;
    if (scroller.scrollTop === before) step = -step;
    ${NEXT_FRAME};
  }
  scroller.scrollTop = 0;
  return longestFrame;
})()`;

/** Types a query, deletes it again and goes through the categories. */
const FILTER = `(async () => {
  const pause = () => new Promise((resolve) => setTimeout(resolve, 100));
  await pause();
  ${RECORD_FRAMES}
  const all = ${LISTED};
  ${PAGE}.querySelector('[role="searchbox"]').focus();
  await pause();
  for (const character of '纪要 1') {
    document.execCommand('insertText', false, character);
    await pause();
  }
  if (!(${LISTED} < all)) throw new Error('The query filtered nothing');
  for (let count = 0; count < 4; count++) {
    document.execCommand('delete');
    await pause();
  }
  for (const tab of [...${PAGE}.querySelectorAll('[role="tab"]')].reverse()) {
    tab.click();
    await pause();
  }
  return longestFrame;
})()`;
