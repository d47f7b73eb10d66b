/*
 * Measures the longest frame of the sidebar while it scrolls and while one of its tasks streams an
 * answer, with 30 tasks as the floor and 2,000 as the figure. The tasks are created in the session
 * store before the application opens and deleted after it has closed. Every pass scrolls first and
 * then streams a turn, and each of the two starts its own recording of frames in the page.
 */
import type { TestComputer } from '../support/application.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { openSessions } from './sessions.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 5;
const FEW = 30;
const MANY = 2000;
const SCROLLED_FRAMES = 150;
const PIXELS_PER_FRAME = 400;

const LIST = `document.querySelector('nav[aria-label="任务"]')`;
/**
 * Compares only the beginning of the label, so text after it doesn't matter. Without such a button
 * the expression is undefined, which the wait in measureWith takes as not ready yet.
 */
const SHOW_MORE = `[...${LIST}.querySelectorAll('button')].find((button) => button.textContent.startsWith('查看更多'))`;

/** Measures the frames of a sidebar that lists very many tasks. */
export async function measureSidebar(computer: TestComputer): Promise<Row[]> {
  const few = await measureWith(computer, FEW);
  const many = await measureWith(computer, MANY);
  const common = { unit: 'ms', floor: `with ${FEW} tasks`, aim: { figure: 50 } } as const;
  return [
    { ...common, what: 'Scrolling 2,000 tasks: longest frame', figures: many.scrolling, floors: few.scrolling },
    { ...common, what: 'While one of them streams: longest frame', figures: many.streaming, floors: few.streaming },
  ];
}

async function measureWith(computer: TestComputer, count: number) {
  const store = await openSessions(computer);
  const ids = Array.from({ length: count }, (_, index) => `sidebar-${index}`);
  for (const id of ids) store.create(id, { title: `整理 ${id} 的资料` });

  const { page, close } = await openApplication(computer);
  // Waits for the button as well, since the click on the next line would throw without it. A count
  // too small for the list to offer the button would never meet this condition.
  await page.timeWhen(`${AGENT_IS_READY} && ${SHOW_MORE}`);
  await page.evaluate(`${SHOW_MORE}.click()`);
  const frames = { scrolling: [] as number[], streaming: [] as number[] };
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    // The scrolling is awaited before the turn is sent, so the two don't disturb each other. Each
    // pass takes another task from the end, so no turn meets an earlier one: with 30 tasks, pass 0
    // uses sidebar-29 and pass 5 uses sidebar-24.
    const [scrolling, streaming] = [await page.evaluate<number>(SCROLL), await streamTurn(page, ids.at(-1 - run)!)];
    if (run === 0) continue;
    frames.scrolling.push(scrolling);
    frames.streaming.push(streaming);
  }
  await close();
  for (const id of ids) store.delete(id);
  return frames;
}

/** Includes the end of the turn, when the whole list is read again. */
async function streamTurn(page: PageTools, id: string): Promise<number> {
  await page.evaluate(`location.hash = '#/chat/${id}'`);
  await page.timeWhen(`document.querySelector('[data-testid="task-${id}"][data-open="true"]')`);
  // Recording starts half a second after the task is open, which keeps the frames of opening it
  // out of the figure. The loop then asks every 100 ms until no turn is open, and the last 1.5
  // seconds catch the frames of reading the list again.
  return page.evaluate(`(async () => {
    const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));
    await pause(500);
    ${RECORD_FRAMES}
    await zarn.chat.send('${id}', '介绍一下季度总结的写法', { permissionProfile: 'default' });
    while ((await zarn.chat.listOpenTurns()).length > 0) await pause(100);
    await pause(1500);
    return longestFrame;
  })()`);
}

/** Scrolls down, reversing direction at either end, and resolves with the longest frame time. */
const SCROLL = `new Promise((resolve) => {
  ${RECORD_FRAMES}
  const list = ${LIST};
  let step = ${PIXELS_PER_FRAME};
  let frames = 0;
  const scroll = () => {
    const before = list.scrollTop;
    list.scrollTop += step;
    if (list.scrollTop === before) step = -step;
    frames += 1;
    if (frames < ${SCROLLED_FRAMES}) return requestAnimationFrame(scroll);
    list.scrollTop = 0;
    resolve(longestFrame);
  };
  requestAnimationFrame(scroll);
})`;
