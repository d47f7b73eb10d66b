import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { JobTable } from '../../dev/agent/job-table.ts';
import type { TestComputer } from '../support/application.ts';
import type { Row } from './measure.ts';
import type { PageTools } from './page-tools.ts';
import { AGENT_IS_READY, openApplication } from './windows.ts';

const RUNS = 7;
const HOUR_MS = 3_600_000;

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

async function measureWith(computer: TestComputer, tasks: number, runs: number) {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const workspace = join(users, (await readdir(users))[0]!, 'rezuvevoviz');
  fill(new JobTable(workspace), tasks, runs);

  const { page, close } = await openApplication(computer);
  await page.timeWhen(AGENT_IS_READY);
  // The core gives every new task a folder.
  await page.evaluate(`(async () => {
    let changedAt = Date.now();
    zarn.cron.onChanged(() => (changedAt = Date.now()));
    await zarn.cron.list();
    while (Date.now() - changedAt < 3000) await new Promise((resolve) => setTimeout(resolve, 100));
  })()`);
  const times = { page: [] as number[], history: [] as number[] };
  // The first run loads the page's code.
  for (let run = 0; run <= RUNS; run += 1) {
    // Without the saved list, the time includes the way to the gateway.
    await page.evaluate(`localStorage.removeItem('zarn.scheduled-tasks')`);
    const opening = await timeOf(page, `location.hash = '#/automation'`, '[data-testid="task-card"]');
    const button = `[...document.querySelectorAll('button')].find((each) => each.textContent === '全部运行记录')`;
    const history = await timeOf(page, `${button}.click()`, '[role="dialog"] li');
    await timeOf(page, `location.hash = '#/'`, '[data-testid="home-page"]');
    if (run === 0) continue;
    times.page.push(opening);
    times.history.push(history);
  }
  await close();
  fill(new JobTable(workspace), 0, 0);
  return times;
}

async function timeOf(page: PageTools, action: string, selector: string): Promise<number> {
  return page.evaluate(`(async () => {
    await new Promise((resolve) => setTimeout(resolve, 200));
    const start = performance.now();
    ${action};
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector('${selector}'));
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  })()`);
}

function fill(table: JobTable, tasks: number, runs: number): void {
  const now = Date.now();
  table.jobs = Array.from({ length: tasks }, (_, index) => ({
    id: `job-${index}`,
    name: `第 ${index} 份简报`,
    description: '汇总昨天的新文件和没有完成的待办，写成一页简报。',
    cron_expr: `${index % 60} 9 * * 1-5`,
    enabled: false,
    created_at: now / 1000,
  }));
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
