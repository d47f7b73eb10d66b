/*
 * Fills a new git repository with 17,000 untracked files, opens the code review on it, and times
 * how long a refresh takes to show one more file. Plain `git status` on the same folder is the
 * floor for that time. The page records its longest frame throughout, and reading the value also
 * resets it, so each reading covers only the time since the last one.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { LinkedFiles } from '../previews/linked-files.ts';
import type { TestComputer } from '../support/application.ts';
import { stopBridgeReports } from './bridge-reports.ts';
import { writeFiles } from './file-tree.ts';
import { RECORD_FRAMES } from './frames.ts';
import type { Row } from './measure.ts';

const RUNS = 3;
const PACKAGES = 170;
const FILES_PER_PACKAGE = 100;
const SHOWN_TIMEOUT_MS = 120_000;

/** Measures the code review of a project whose 17,000 dependency files aren't ignored. */
export async function measureReview(computer: TestComputer): Promise<Row[]> {
  let page = await computer.start();
  // The application is started again afterwards, so that it starts with this setting in place. The
  // setting is removed at the end.
  await page.evaluate(() => localStorage.setItem('zarn.dockPluginEnabled', '["git"]'));
  await computer.closeWindow(page);
  page = await computer.start();
  const files = await LinkedFiles.start(page);
  await stopBridgeReports(page);
  // The status lists thousands of paths, and output above the default limit would make the call
  // throw.
  const git = (...args: string[]) => execFileSync('git', args, { cwd: files.folder, maxBuffer: Infinity });
  git('init', '--quiet');
  for (let index = 0; index < PACKAGES; index += 1) {
    await writeFiles(join(files.folder, 'node_modules', `package-${index}`), FILES_PER_PACKAGE, (file) => `${file}.js`);
  }
  await page.getByRole('button', { name: '新建标签页' }).click();
  await page.getByRole('button', { name: '代码审查' }).click();
  const pane = page.getByTestId('code-review');
  const shown = (count: number) => pane.getByText(`${count} 个文件`).waitFor({ timeout: SHOWN_TIMEOUT_MS });
  // The folder also has the file that links to the others.
  let count = PACKAGES * FILES_PER_PACKAGE + 1;
  // Waits for 170 × 100 + 1 = 17,001 files, so the first load isn't part of any figure.
  await shown(count);
  await page.evaluate(RECORD_FRAMES);
  // The array is built from left to right, so its first element is the value before the reset.
  const takeLongestFrame = () => page.evaluate<number>('[longestFrame, (longestFrame = 0)][0]');

  const [times, floors, frames, idle]: [number[], number[], number[], number[]] = [[], [], [], []];
  for (let run = 0; run < RUNS; run += 1) {
    // Drops the frames so far, so that the idle figure covers just the 300 ms that follow.
    await takeLongestFrame();
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));
    idle.push(await takeLongestFrame());
    const floorStart = performance.now();
    // Lists each untracked file, where the default would name only their folder.
    git('status', '--porcelain', '--untracked-files=all');
    floors.push(performance.now() - floorStart);
    // A new name in each run raises the count to 17,002, 17,003 and 17,004. With an unchanged
    // count, the text already on screen would end the wait at once.
    await files.write(`src/${run}.js`, 'changed');
    const start = performance.now();
    await pane.getByRole('button', { name: '刷新' }).click();
    await shown((count += 1));
    times.push(performance.now() - start);
    // Covers everything since the idle reading, including the refresh.
    frames.push(await takeLongestFrame());
  }
  await page.evaluate(() => localStorage.removeItem('zarn.dockPluginEnabled'));
  await computer.closeWindow(page);
  return [
    {
      what: 'review: 17,000 changed files shown',
      unit: 'ms',
      figures: times,
      floor: 'git status',
      floors,
      aim: { timesFloor: 10 },
    },
    {
      what: 'review: longest frame meanwhile',
      unit: 'ms',
      figures: frames,
      floor: 'idle page',
      floors: idle,
      aim: { figure: 50 },
    },
  ];
}
