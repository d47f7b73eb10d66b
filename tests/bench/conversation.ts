/*
 * Writes a conversation of 20 turns and one of 2,000, then opens and scrolls them in turn in the
 * same window, with the short one as the floor. The timing happens inside the page, in expressions
 * that are built as strings, so the round trips to the page don't count. Opening has to come
 * before scrolling, which moves the list that is then on display.
 */
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';
import { type ConversationSpec, endOf, openSessions, writeConversation } from './sessions.ts';
import { openApplication } from './windows.ts';

const RUNS = 5;
const SHORT = { id: 'bench-short', turns: 20 };
const LONG = { id: 'bench-long', turns: 2000 };
const WINDOW_SETTLES_MS = 500;
/**
 * With 300 pixels per frame, the 150 frames cover at most 45,000 pixels.
 */
const SCROLLED_FRAMES = 150;
const PIXELS_PER_FRAME = 300;

/** Measures opening and scrolling a long conversation against a short one. */
export async function measureConversation(computer: TestComputer): Promise<Row[]> {
  const store = await openSessions(computer);
  // Both are written before the application opens, since each measurement waits for their links in
  // the window.
  for (const spec of [SHORT, LONG]) writeConversation(store, spec);

  const { page, close } = await openApplication(computer);
  const measure = async ({ id, turns }: ConversationSpec) => {
    // Reload to clear the window's conversation cache.
    await page.evaluate('window.isOld = true');
    await page.send('Page.reload');
    await page.timeWhen(`!window.isOld && document.querySelector('[data-testid="task-${id}"]')`);
    await delay(WINDOW_SETTLES_MS);
    const opening = await page.evaluate<number>(open(id, endOf(turns)));
    return { opening, longestFrame: await page.evaluate<number>(SCROLL_UP) };
  };

  const shorts = [];
  const longs = [];
  // The first run is a warm-up.
  for (let run = 0; run <= RUNS; run += 1) {
    // Taking both in each run spreads a drift in the machine's load over the two lists.
    const [short, long] = [await measure(SHORT), await measure(LONG)];
    if (run === 0) continue;
    shorts.push(short);
    longs.push(long);
  }
  await close();
  return [
    {
      what: 'Opening a conversation of 2,000 turns',
      unit: 'ms',
      figures: longs.map(({ opening }) => opening),
      floor: 'one of 20 turns',
      floors: shorts.map(({ opening }) => opening),
      aim: { timesFloor: 2 },
    },
    {
      what: 'Scrolling through it: longest frame',
      unit: 'ms',
      figures: longs.map(({ longestFrame }) => longestFrame),
      floor: 'one of 20 turns',
      floors: shorts.map(({ longestFrame }) => longestFrame),
      aim: { figure: 50 },
    },
  ];
}

/** Returns an expression for the milliseconds from the click until the last answer is rendered. */
function open(id: string, lastText: string): string {
  // Only an answer with the expected text ends the wait, so a list that is still partly rendered
  // doesn't count. One more frame follows, which lets the browser paint the answer before the time
  // is taken. The text stands between single quotes in the expression and must not contain any.
  return `new Promise((resolve) => {
    const startedAt = performance.now();
    document.querySelector('[data-testid="task-${id}"] a').click();
    const poll = () => requestAnimationFrame(() => {
      const answers = document.querySelectorAll('[data-testid="chat-answer"]');
      if (!answers[answers.length - 1]?.textContent.includes('${lastText}')) return poll();
      requestAnimationFrame(() => resolve(performance.now() - startedAt));
    });
    poll();
  })`;
}

/** Scrolls up, reversing direction at either end, and resolves with the longest frame time. */
const SCROLL_UP = `new Promise((resolve) => {
  ${RECORD_FRAMES}
  const view = document.querySelector('[data-testid="chat-list"]');
  let step = -${PIXELS_PER_FRAME};
  let frames = 0;
  const scroll = () => {
    const before = view.scrollTop;
    view.scrollTop += step;
    if (view.scrollTop === before) step = -step;
    frames += 1;
    if (frames < ${SCROLLED_FRAMES}) requestAnimationFrame(scroll);
    else resolve(longestFrame);
  };
  requestAnimationFrame(scroll);
})`;
