/*
 * Drives the application through a fixed series of actions and returns their times and the longest
 * stalls in one flat object. One watcher follows the window's frames and another the core's event
 * loop, from shortly after the start until the idle stretch at the end. The order of the actions
 * matters: typing happens in the long conversation that was opened last, and asking then returns
 * to a short one. Taking a watcher's value before an action separates it from what came earlier.
 */
import { delay } from '#shared/lib/async';
import type { TestComputer } from '../support/application.ts';
import { openInspected } from './core-inspector.ts';
import { HISTORY_TASK, NOTES_TASK, PLAN_TASK, REPORTS_TASK } from './data-tasks.ts';
import type { PageTools } from './page-tools.ts';
import { OPEN_RUNS, OPEN_SCHEDULED } from './scheduled.ts';
import { type Stalls, watchFrames, watchLoop } from './stalls.ts';
import { timeUntil } from './time-until.ts';
import { AGENT_IS_READY, openEmptyPage } from './windows.ts';

/** Covers what follows the start or an action, such as reading the list of tasks again. */
const SETTLE_MS = 2000;
const KEYSTROKES = 20;

/**
 * These are pieces of source text for the page, not elements. They are evaluated anew wherever an
 * expression contains them.
 */
const linkTo = (task: string) => `document.querySelector('[data-testid="task-${task}"] a')`;
const ANSWER = `[...document.querySelectorAll('[data-testid="chat-answer"]')].at(-1)`;
const DIALOG = `document.querySelector('[role="dialog"]')`;

/** All in milliseconds. */
export type Day = Awaited<ReturnType<typeof spendDay>>;

/** Does what a user does all day, from a start of the application until it has quit. */
export async function spendDay(computer: TestComputer) {
  const { page, core, close } = await openInspected(computer);
  const [frames, loop] = [await watchFrames(page), await watchLoop(core)];
  await page.timeWhen(`${AGENT_IS_READY} && ${linkTo(NOTES_TASK)}`);
  await delay(SETTLE_MS);

  const opening = await openTasks(page, frames);
  const typing = await typeInTask(page);
  const turn = await ask(page, frames);
  const searching = await searchTasks(page);
  const pages = await openPages(page);
  await frames.take();
  await loop.take();
  // Both values are read before the idle wait, so they cover the busy part of the day and leave
  // the idle part to the takes below.
  const stalls = { frame: frames.longest, block: loop.longest };
  await delay(SETTLE_MS);
  const idle = { idleFrame: await frames.take(), idleBlock: await loop.take() };
  // An empty action with a condition that already holds shows what timeUntil itself adds to the
  // other times.
  const nextFrame = await timeUntil(page, '', 'true');

  core.detach();
  const quit = await timeOf(close);
  // Closing an empty page gives a time to compare the quitting with.
  const emptyPage = await openEmptyPage(computer);
  const closeEmptyPage = await timeOf(emptyPage.close);
  return {
    ...opening,
    ...typing,
    ...turn,
    ...searching,
    ...pages,
    ...stalls,
    ...idle,
    nextFrame,
    quit,
    closeEmptyPage,
  };
}

async function openTasks(page: PageTools, frames: Stalls) {
  // The first one loads the page's code.
  await openTask(page, PLAN_TASK);
  const notes = await openTask(page, NOTES_TASK);
  // This drops the frames of the tasks before, so that the next value belongs to the reports task
  // alone.
  await frames.take();
  await openTask(page, REPORTS_TASK);
  const reportsFrame = await frames.take();
  const history = await openTask(page, HISTORY_TASK);
  return { notes, reportsFrame, history };
}

/** Returns when the task has long been shown, and the time that this took. */
async function openTask(page: PageTools, task: string): Promise<number> {
  // The last answer is remembered as an element. Another conversation renders another element,
  // which shows that the switch is done. The task must not be the one already open, or the answer
  // could stay the same.
  const click = `const before = ${ANSWER}; ${linkTo(task)}.click()`;
  const time = await timeUntil(page, click, `${ANSWER} && ${ANSWER} !== before`);
  await delay(SETTLE_MS);
  return time;
}

/** Compares the composer with a bare text field. Both leave no text behind. */
async function typeInTask(page: PageTools) {
  const keystroke = await timeOfKeystroke(page);
  await page.evaluate(`document.execCommand('selectAll'), document.execCommand('delete')`);
  // The fixed position takes the field out of the flow, so it doesn't move the rest of the page.
  await page.evaluate(`{
    window.field = document.body.appendChild(document.createElement('textarea'));
    field.style = 'position: fixed; inset: 0 auto auto 0';
    field.focus();
  }`);
  const bareKeystroke = await timeOfKeystroke(page);
  await page.evaluate(`field.remove(), document.querySelector('[data-testid="composer-input"]').focus()`);
  return { keystroke, bareKeystroke };
}

/** The time that the page's main thread works for a character, including layout and paint. */
async function timeOfKeystroke(page: PageTools): Promise<number> {
  // Thread ticks count the processor time of the thread, so the waits between keystrokes are left
  // out.
  await page.send('Performance.enable', { timeDomain: 'threadTicks' });
  const busyMs = async () => {
    const { metrics } = await page.send('Performance.getMetrics');
    // The metric is in seconds.
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000;
  };
  const before = await busyMs();
  for (let done = 0; done < KEYSTROKES; done += 1) {
    await page.send('Input.insertText', { text: '字' });
    // Waiting for a frame gives each character a layout and paint of its own, instead of one for
    // several characters.
    await page.evaluate('new Promise(requestAnimationFrame)');
  }
  // If the thread was busy for 40 ms during the 20 keystrokes, one took 2 ms.
  return ((await busyMs()) - before) / KEYSTROKES;
}

/** In a short conversation, since the development agent sends the model all of a long one. */
async function ask(page: PageTools, frames: Stalls) {
  await openTask(page, PLAN_TASK);
  await page.send('Input.insertText', { text: '接下来做什么？' });
  // All of this has to be in place before Enter is pressed. The capturing listener notes the time
  // before the composer handles the key, and only the first delta sets pushedAt. The answer counts
  // as shown when the last one is a new element and has text.
  await page.evaluate(`{
    window.turn = {};
    const before = ${ANSWER};
    addEventListener('keydown', () => { turn.askedAt = performance.now(); }, { capture: true, once: true });
    zarn.chat.onStream(({ type }) => {
      if (type === 'delta') turn.pushedAt ??= performance.now();
      if (type === 'done') turn.hasEnded = true;
    });
    const look = () => {
      if (${ANSWER} === before || !${ANSWER}.textContent) return requestAnimationFrame(look);
      turn.shownAt = performance.now();
    };
    look();
  }`);
  const enter = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 };
  await page.send('Input.dispatchKeyEvent', { type: 'keyDown', ...enter });
  // The first words appear before the turn ends, so both conditions are needed.
  await page.timeWhen('turn.shownAt && turn.hasEnded');
  // This drops the frames from the streaming. The value taken after the delay covers only what
  // follows the end of the turn.
  await frames.take();
  await delay(SETTLE_MS);
  const turnFrame = await frames.take();
  // Both times start at the key press. With 120 ms until the push and 135 ms until the display,
  // the window itself took 15 ms.
  const [pushedWords, firstWords] = await page.evaluate<[number, number]>(
    '[turn.pushedAt - turn.askedAt, turn.shownAt - turn.askedAt]',
  );
  return { pushedWords, firstWords, turnFrame };
}

/** Only the longest conversation has the words. */
async function searchTasks(page: PageTools) {
  const button = `[...document.querySelectorAll('nav button')].find((each) => each.textContent === '搜索')`;
  // The text is inserted wherever the focus is, so the search field must have it before the first
  // words are added.
  await timeUntil(page, `${button}.click()`, `${DIALOG}?.querySelector('input') === document.activeElement`);
  // Each call adds to the text already in the field. The mark must equal the whole query, so
  // results of the previous query don't end the wait.
  const add = (text: string, word: string) =>
    timeUntil(
      page,
      `document.execCommand('insertText', false, '${text}')`,
      `${DIALOG}.querySelector('mark')?.textContent === '${word}' && ${DIALOG}.querySelector('p[role="status"]')`,
    );
  const search = await add('是第 20', '是第 20');
  const nextSearch = await add(' 轮', '是第 20 轮');
  await timeUntil(page, `${DIALOG}.querySelector('[aria-label="关闭"]').click()`, `!${DIALOG}`);
  return { search, nextSearch };
}

async function openPages(page: PageTools) {
  const tab = `[...document.querySelectorAll('[role="tab"]')].find((each) => each.textContent === '本地文件')`;
  // The address changes without a click, and the wait ends when the tab exists.
  await timeUntil(page, `location.hash = '#/files'`, tab);
  const files = await timeUntil(
    page,
    `${tab}.click()`,
    `document.querySelector('[data-testid="files-page"]').textContent.includes('任务生成的文件，')`,
  );
  // Each constant holds the action and the condition for timeUntil.
  const scheduled = await timeUntil(page, ...OPEN_SCHEDULED);
  const runs = await timeUntil(page, ...OPEN_RUNS);
  return { files, scheduled, runs };
}

async function timeOf(action: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await action();
  return performance.now() - startedAt;
}
