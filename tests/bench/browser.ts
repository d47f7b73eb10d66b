/*
 * Compares the agent's browser tools with Playwright driving a plain browser on the same page of
 * 5,000 elements, then measures how often the pane shows a new picture while the wheel turns. The
 * client needs the environment of a task that the agent has run, so connecting comes first. Along
 * the way, the measurement throws if a click got lost or if a hidden pane still receives frames.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { BrowserClient, browserPane, countFrames } from '../browser/browser-client.ts';
import { launchPlainBrowser } from '../browser/plain-browser.ts';
import type { TestComputer } from '../support/application.ts';
import { approve, headline, startTask } from '../support/person.ts';
import type { Row } from './measure.ts';

const RUNS = 9;
const SCROLL_MS = 3000;

/** Measures the agent's snapshot and click on a large page, and the pane's frame rate. */
export async function measureBrowser(computer: TestComputer): Promise<Row[]> {
  const { web } = computer.development.cloud;
  const page = await computer.start();
  const client = await connect(computer, page);
  const tab = await client.open(`${web}many?count=5000`);
  const plain = await launchPlainBrowser(computer.dir);
  // The reference gets the size of the pane, so that both browsers lay out the page for the same
  // area.
  const reference = await plain.newPage({ viewport: await browserPane(page).boundingBox().then(toViewport) });
  await reference.goto(`${web}many?count=5000`);

  const [snapshot, click] = ['snapshot of 5,000 elements', 'click'].map((what): Row => ({
    what: `Browser: ${what}`,
    unit: 'ms',
    figures: [],
    floor: 'Playwright',
    floors: [],
    aim: { timesFloor: 1.5 },
  })) as [Row, Row];
  for (let run = 0; run < RUNS; run += 1) {
    snapshot.floors.push(await time(() => reference.locator('body').ariaSnapshot()));
    snapshot.figures.push(await time(() => tab.elements()));
    // Each run clicks another button. The two sides number them differently: run 0 clicks the
    // first button by position and the ref e2, run 8 the ninth and e10.
    click.floors.push(await time(() => reference.click(`button:nth-of-type(${run + 1})`)));
    click.figures.push(await time(() => tab.act('click', { ref: `e${run + 2}` })));
  }
  await plain.close();
  // Splitting gives one piece more than there are matches, so nine clicks make ten pieces.
  if ((await tab.text()).split('已点击').length !== RUNS + 1) throw new Error('Not every click arrived');

  await tab.call('navigate', { url: `${web}long?count=5000` });
  const { ticks, shown } = await scroll(page);
  const frames = await countFrames(page);
  await client.open(`${web}clock`);
  await page.getByRole('button', { name: '收起工作区' }).click();
  // Frames that were on their way when the pane was hidden can still arrive in this half second,
  // before the count is read.
  await page.waitForTimeout(500);
  const before = await frames();
  await page.waitForTimeout(SCROLL_MS);
  if ((await frames()) > before) throw new Error('A hidden page sent frames');
  await computer.closeWindow(page);

  const scrolling: Row = {
    what: 'Browser: time per frame while scrolling',
    unit: 'ms',
    figures: [SCROLL_MS / shown],
    floor: "the window's own frames",
    floors: [SCROLL_MS / ticks],
    aim: { figure: 33.4 },
  };
  return [snapshot, click, scrolling];
}

/**
 * A viewport takes whole pixels, but a bounding box can have fractions.
 */
const toViewport = (box: { width: number; height: number } | null) =>
  box && { width: Math.round(box.width), height: Math.round(box.height) };

async function time(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/** Has the agent write down the tool server's address and token. */
async function connect(computer: TestComputer, page: Page): Promise<BrowserClient> {
  const file = join(computer.dir, 'skill-environment.json');
  // The script stands between double quotes in the command, so it may contain only single quotes.
  const script = "require('fs').writeFileSync(process.argv[1], JSON.stringify(process.env))";
  await startTask(page, `运行 \`"${process.execPath}" -e "${script}" "${file}"\``);
  await approve(page);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const env = JSON.parse(await readFile(file, 'utf8')) as Record<string, string>;
  return new BrowserClient(env, decodeURIComponent(page.url().split('/').at(-1)!));
}

/** Turns the wheel in every frame of the window, and counts those frames and the ones that showed a new picture. */
function scroll(page: Page): Promise<{ ticks: number; shown: number }> {
  return browserPane(page)
    .locator('canvas')
    .evaluate(async (canvas: HTMLCanvasElement, ms) => {
      const { left, top } = canvas.getBoundingClientRect();
      const turn = { bubbles: true, deltaY: 20, clientX: left + 50, clientY: top + 200 };
      let ticks = 0;
      const drawnAt = new Set<number>();
      const context = canvas.getContext('2d')!;
      // The proxy hides the context's own method and still draws. The native method needs the
      // context as its receiver, hence the binding. The set holds frame numbers, so several draws
      // in one frame count once.
      context.drawImage = new Proxy(context.drawImage.bind(context), {
        apply(draw, _this, args) {
          drawnAt.add(ticks);
          Reflect.apply(draw, context, args);
        },
      });
      for (const end = performance.now() + ms; performance.now() < end; ticks += 1) {
        canvas.dispatchEvent(new WheelEvent('wheel', turn));
        await new Promise(requestAnimationFrame);
      }
      return { ticks, shown: drawnAt.size };
    }, SCROLL_MS);
}
