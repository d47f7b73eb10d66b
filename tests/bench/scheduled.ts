/*
 * Times how long the page of scheduled tasks and its run history take to open, with 2 tasks and 2
 * runs as the floor and 200 tasks and 500 runs as the figure. For each size the job table is saved
 * before the application starts, the page is opened again and again in one window, and the table
 * is emptied after that window has closed. The table lies in the agent's folder, so the signed-in
 * user's folder must exist before anything is filled.
 */
import { JobTable } from '../../dev/agent/job-table.ts';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { agentFolder } from './sessions.ts';
import { timeUntil } from './time-until.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 7;
const HOUR_MS = 3_600_000;

/** What to do, and the condition that it is done. */
export const OPEN_SCHEDULED = [
  `location.hash = '#/automation'`,
  `document.querySelector('[data-testid="task-card"]')`,
] as const;
export const OPEN_RUNS = [
  `[...document.querySelectorAll('button')].find((each) => each.textContent === '全部运行记录').click()`,
  `document.querySelector('[role="dialog"] li')`,
] as const;

/** Measures how the page of scheduled tasks and its run history grow with their content. */
export async function measureScheduled(computer: TestComputer): Promise<Row[]> {
  const few = await measureWith(computer, 2, 2);
  const many = await measureWith(computer, 200, 500);
  const common = { unit: 'ms', floor: 'with 2 of each', aim: { timesFloor: 2 } } as const;
  return [
    { ...common, what: 'Opening 200 scheduled tasks with 500 runs', figures: many.page, floors: few.page },
    { ...common, what: 'Opening their run history', figures: many.history, floors: few.history },
  ];
}

/**
 * Runs RUNS + 1 passes and drops pass 0, so each returned list holds 7 times, in the order they
 * were taken.
 */
async function measureWith(computer: TestComputer, tasks: number, runs: number) {
  await fillJobTable(computer, tasks, runs);

  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  await waitForTaskFolders(page);
  const times = { page: [] as number[], history: [] as number[] };
  // The first run loads the page's code.
  for (let run = 0; run <= RUNS; run += 1) {
    // Without the saved list, the time includes the way to the gateway.
    await page.evaluate(`localStorage.removeItem('zarn.scheduled-tasks')`);
    // This has to come before the history, because OPEN_RUNS clicks a button of the page that
    // OPEN_SCHEDULED opens.
    const opening = await timeUntil(page, ...OPEN_SCHEDULED);
    const history = await timeUntil(page, ...OPEN_RUNS);
    // Going home takes the cards and the dialog off the screen. If they stayed, the next pass
    // would meet its conditions on the first frame. The time of this step is not kept.
    await timeUntil(page, `location.hash = '#/'`, `document.querySelector('[data-testid="home-page"]')`);
    if (run === 0) continue;
    times.page.push(opening);
    times.history.push(history);
  }
  await close();
  await fillJobTable(computer, 0, 0);
  return times;
}

/** The core gives every new task a folder. */
export async function waitForTaskFolders(page: PageTools): Promise<void> {
  // Each change restarts the clock, so this resolves once 3 seconds have gone by without one. With
  // no change at all it still waits those 3 seconds.
  await page.evaluate(`(async () => {
    let changedAt = Date.now();
    zarn.cron.onChanged(() => (changedAt = Date.now()));
    await zarn.cron.list();
    while (Date.now() - changedAt < 3000) await new Promise((resolve) => setTimeout(resolve, 100));
  })()`);
}

/** Replaces the gateway's tasks and runs. */
export async function fillJobTable(computer: TestComputer, tasks: number, runs: number): Promise<void> {
  const table = new JobTable(await agentFolder(computer));
  const now = Date.now();
  table.jobs = Array.from({ length: tasks }, (_, index) => ({
    id: `job-${index}`,
    name: `第 ${index} 份简报`,
    description: '汇总昨天的新文件和没有完成的待办，写成一页简报。',
    cron_expr: `${index % 60} 9 * * 1-5`,
    enabled: false,
    created_at: now / 1000,
  }));
  // Runs go to the tasks in turn: with 200 tasks, run 450 belongs to job-50. They start one hour
  // apart, the newest an hour ago. With 0 runs the callback isn't called, so 0 tasks cause no
  // remainder by zero; runs without tasks would get the id job-NaN.
  table.runs = Array.from({ length: runs }, (_, index) => ({
    id: `run-${index}`,
    taskId: `job-${index % tasks}`,
    startedAt: now - (index + 1) * HOUR_MS,
    finishedAt: now - (index + 1) * HOUR_MS + 5000,
    status: 'success',
    summary: '**简报**已经写好，共有三项新文件和两项待办。'.repeat(10),
  }));
  table.save();
}
