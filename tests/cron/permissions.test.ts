/*
 * Checks that scheduled tasks get done whatever else the agent is busy with: turns that wait for
 * approval, a stricter turn, a lack of room, or a time when the app was closed. Results are read
 * from the files that a task writes and from the list of runs, which is expected newest first. The
 * set runs once for each of two dialects. Within a dialect the tests share one application, and
 * some count the runs of earlier ones, so their order matters.
 */
import { readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { CRON_JOBS_FILE } from '#shared/agent/agent-files';
import type { ZarnApi } from '#shared/bridge/contract';
import type { TaskSchedule } from '#shared/cron/cron';
import { MINUTE_MS } from '#shared/cron/cron-expression';
import { fixedDateExpression } from '#shared/cron/write-cron';
import { phoneButton, waitForChannel } from '../phone/both-devices.ts';
import { DIALECTS } from '../support/dialects.ts';
import { computer, page, setUpJourney, startApp } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { ask, headline, startTask } from '../support/person.ts';
import { askOnPhone, openPhone } from '../support/phone.ts';
import { soon } from './tasks-page.ts';

declare const zarn: ZarnApi;

/** The usual gateway pushes the start of a run, the other one doesn't. */
describe.each(DIALECTS.slice(0, 2))('$dialect dialect', ({ env }) => {
  setUpJourney({ prepare: async () => env });

  const approvalCard = () => page.getByTestId('approval-card');
  // Compares the end of the path, so a name also finds files with a longer name that ends in the
  // same way.
  const writtenFiles = async (name: string) =>
    (await readdir(join(computer.dataDir, 'Documents'), { recursive: true })).filter((path) => path.endsWith(name));
  const createTask = (name: string, prompt: string, schedule: TaskSchedule) =>
    page.evaluate((input) => zarn.cron.create(input), { name, prompt, schedule });
  const runs = () => page.evaluate(() => zarn.cron.listRuns());

  /**
   * Changes the only job as if it had been due a few minutes ago. The app must be closed. Without its own records, it
   * takes the job for the user's.
   */
  async function letJobBeMissed(): Promise<void> {
    const users = join(computer.dataDir, 'pelvoDevuDebug/users');
    const name = (await readdir(users, { recursive: true })).find((path) => path.endsWith(CRON_JOBS_FILE))!;
    const table = JSON.parse(await readFile(join(users, name), 'utf8')) as { jobs: object[] };
    // The job must look older than its missed time: created five minutes ago, due three minutes
    // ago.
    const [createdAt, runAt] = [Date.now() - 5 * MINUTE_MS, Date.now() - 3 * MINUTE_MS];
    // The table holds seconds, while Date.now gives milliseconds.
    const times = { created_at: createdAt / 1000, updated_at: createdAt / 1000, next_run_at: runAt / 1000 };
    // The expression is built for the same moment as next_run_at, so that the two agree. Each job
    // in the table is changed, so a job left over by another test would come due as well.
    table.jobs = table.jobs.map((job) => ({ ...job, ...times, cron_expr: fixedDateExpression(runAt, createdAt) }));
    await writeFile(join(users, name), JSON.stringify(table));
    const records = (await readdir(users, { recursive: true })).find((path) => path.endsWith('cron-job-meta.json'))!;
    await rm(join(users, records));
  }

  test('a scheduled task writes its file while a task, a phone turn and a team wait for approval', async () => {
    await waitForChannel();
    await startTask(page, '写文件：等审批.md');
    await approvalCard().waitFor();

    const phone = await openPhone();
    await phoneButton(phone, '新建电脑话题').click();
    await askOnPhone(phone, '写文件：手机等审批.md');
    await phone.getByRole('group', { name: '权限审批' }).waitFor();

    await page.evaluate(`location.hash = '#/experts/report-team'`);
    await page.getByRole('button', { name: '召唤', exact: true }).click();
    await page.getByTestId('composer-expert').filter({ hasText: '报告小组' }).waitFor();
    await ask(page, '，请组员动笔');
    await approvalCard().waitFor();
    await page.getByTestId('chat-team-member').filter({ hasText: '撰稿人' }).getByText('等待你的选择').waitFor();

    // By now three turns are waiting for an answer. The task must neither wait behind them nor ask
    // for approval itself.
    await createTask('夜间简报', '写文件：夜间简报.md', soon());
    await expect.poll(() => writtenFiles('夜间简报.md')).toHaveLength(1);
    await expect.poll(runs).toMatchObject([{ status: 'success', taskName: '夜间简报' }]);
    // This covers 手机等审批.md too, as its name has the same ending: neither waiting turn has written
    // anything.
    expect(await writtenFiles('等审批.md')).toEqual([]);
  });

  test('a one-time task that a stricter turn has stopped runs again beside that turn', async () => {
    await startTask(page, '慢慢讲');
    await page.getByText('第 2 秒').first().waitFor();
    await createTask('一次性简报', '写文件：一次性简报.md', soon());
    await expect.poll(() => writtenFiles('一次性简报.md'), { timeout: 40_000 }).toHaveLength(1);
    const failed = { status: 'failed', summary: expect.stringMatching(/「慢慢讲」.*自动重新开始/) };
    // From the newest to the oldest: the second attempt, the first one, which was stopped, and the
    // run left by the test before, of which nothing is asked.
    await expect.poll(runs).toMatchObject([{ status: 'success', taskName: '一次性简报' }, failed, {}]);
    // The other task is still at work.
    await page.getByTestId('composer-stop').click();
    await page.getByRole('link', { name: '一次性简报', exact: true }).click();
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    await page.getByTestId('chat-page').getByText('任务「慢慢讲」也在运行').waitFor();
    await page.getByText('下面的权限只用于你发送的消息').waitFor();
  });

  test('tasks for which the agent has no room at their time run as soon as it has', async () => {
    const names = Array.from({ length: 10 }, (_, index) => `整点 ${index}`);
    // Held answers keep the turns open, so that ten tasks at nearly the same time fill the room
    // that the agent has.
    const answer = holdModel();
    await Promise.all(names.map((name) => createTask(name, name, soon())));
    const outcomes = async (status: string) => {
      const named = (await runs()).filter((run) => run.status === status && run.taskName?.startsWith('整点'));
      // Runs end in any order, so the names are sorted to compare with the list above. This works
      // for the digits 0 to 9; an eleventh name, 整点 10, would sort before 整点 2.
      return named.flatMap(({ taskName }) => taskName ?? []).toSorted((a, b) => a.localeCompare(b));
    };
    // The turns of the other tests may still take up some of the room.
    await expect.poll(async () => (await outcomes('failed')).length, { timeout: 40_000 }).toBeGreaterThanOrEqual(2);
    answer();
    // Each name must appear exactly once: a task that failed for lack of room has run again, and
    // none has succeeded twice.
    await expect.poll(() => outcomes('success'), { timeout: 40_000 }).toEqual(names);
    await expect.poll(() => page.getByRole('img', { name: '执行失败' }).count()).toBe(0);
  });

  test('a run that comes while the last one is at work is skipped', async () => {
    const answer = holdModel();
    // Never due by itself during the test, not even at a full hour.
    const { id } = await createTask('巡检', '巡检', { kind: 'cron', expr: '30 3 1 7 *', timezone: 'Asia/Shanghai' });
    const runNow = () => page.evaluate((taskId) => zarn.cron.runNow(taskId), id);
    await runNow();
    await page.getByRole('link', { name: '巡检', exact: true }).click();
    await headline(page).filter({ hasText: '正在思考' }).waitFor();
    await runNow();
    const outcomes = async () => {
      const own = (await runs()).filter(({ taskId }) => taskId === id);
      // The start of the summary is enough to tell the outcomes apart and keeps a failure message
      // short.
      return own.map(({ status, summary }) => `${status} ${summary?.slice(0, 30)}`);
    };
    const skipped = expect.stringMatching(/^failed .*上一次执行还没有结束/);
    await expect.poll(async () => (await outcomes())[0]).toEqual(skipped);
    answer();
    // The skipped run came second and so stands first. It must not have disturbed the one at work,
    // which still succeeds.
    await expect.poll(outcomes).toEqual([skipped, expect.stringMatching(/^success/)]);
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    // The prompt of the skipped run must not have reached the conversation.
    expect(await page.getByTestId('chat-user').count()).toBe(1);
    // The next test changes the whole table of jobs, so this repeating task must not stay in it.
    await page.evaluate((taskId) => zarn.cron.remove(taskId), id);
  });

  test('a one-time task that was missed while the app was closed writes its file at the next start', async () => {
    // An hour ahead, so that the task can't run before the window is closed. Its time is moved
    // into the past afterwards.
    await createTask('错过的简报', '写文件：错过的简报.md', { kind: 'once', runAt: Date.now() + 60 * MINUTE_MS });
    // The agent still has the permissions of this task when it starts again.
    await startTask(page, '写文件：等审批.md');
    await approvalCard().waitFor();
    await computer.closeWindow(page);
    await letJobBeMissed();
    await startApp();
    await expect.poll(() => writtenFiles('错过的简报.md')).toHaveLength(1);
  });
});
