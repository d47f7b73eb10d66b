/*
 * Tests scheduled tasks on the user's own computer, from creation through their runs to removal.
 * Most tasks are created and started through the bridge in the page, while conversations are
 * followed in the interface and leftovers are searched for on the disk. The order of the tests
 * matters: the second expects the first one's conversation in the list, and the third removes the
 * task and conversation that the second made. Where timing counts, a test starts the run itself
 * and holds back the model's answer until it has seen the state in between.
 */
import { readFile, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import type { TaskSchedule } from '#shared/cron/cron';
import { REJECTED_FILE } from '../../dev/cloud/safety.ts';
import { computer, page, restartApp, setUpJourney } from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { approve, ask, headline } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { NOT_TODAY } from '../support/schedule.ts';
import { soon } from './tasks-page.ts';

declare const zarn: ZarnApi;

setUpJourney();

/** The task runs at once by default. */
const createTask = (name: string, prompt: string, schedule: TaskSchedule = soon()) =>
  page.evaluate((input) => zarn.cron.create(input), { name, prompt, schedule });
const listTasks = () => page.evaluate(() => zarn.cron.list());
const taskRow = (name: string) => page.getByRole('link', { name, exact: true });

/**
 * Sorted by name, so that the removal test can take the first folder as the one that has to stay.
 */
async function taskFolders(): Promise<string[]> {
  const names = await readdir(join(computer.dataDir, 'Documents/PelvoDevu工作空间'));
  return names.filter((name) => name.startsWith('定时任务-')).toSorted();
}

/** Returns the user's files whose path or content contains the text. */
async function tracesOf(text: string): Promise<string[]> {
  const roots = [join(computer.dataDir, 'pelvoDevuDebug/users'), join(computer.dataDir, 'Documents')];
  const entries = await Promise.all(roots.map((root) => readdir(root, { recursive: true, withFileTypes: true })));
  const paths = entries.flat().map((entry) => ({ isFile: entry.isFile(), path: join(entry.parentPath, entry.name) }));
  // A database keeps deleted rows in its files until it needs the space.
  const isText = ({ isFile, path }: (typeof paths)[number]) => isFile && !/\.db(?:-wal|-shm)?$/.test(path);
  // The whole path is searched, so a folder whose name contains the text is a trace too. A file
  // that cannot be read, perhaps because it has just been deleted, counts as empty.
  const holds = async (entry: (typeof paths)[number]) =>
    entry.path.includes(text) || (isText(entry) && (await readFile(entry.path, 'utf8').catch(() => '')).includes(text));
  const found = await Promise.all(paths.map(async (entry) => ((await holds(entry)) ? entry.path : [])));
  return found.flat();
}

/**
 * SIGKILL cannot be caught, so the gateway gets no chance to clean up or save anything.
 */
function killGateway(): void {
  const gateway = processesOf(computer.dir).find(({ command }) => command.includes('--desktop-run-gateway'));
  process.kill(gateway!.pid, 'SIGKILL');
}

test('a due task runs in its own conversation and folder', async () => {
  const task = await createTask('晨间简报', '写文件：简报-7f3a.md');
  expect(task).toMatchObject({ name: '晨间简报', enabled: true, scope: 'my-pc', schedule: { kind: 'once' } });
  await taskRow('晨间简报').click();
  // Finishes without an approval prompt.
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await page.getByTestId('file-card').waitFor();
  // A task that runs once disappears from the list after its run, but its run stays on record, as
  // the end of this test checks.
  await expect.poll(listTasks).toEqual([]);
  // Other files may mention the name as well, such as those that hold the prompt. Only paths that
  // end in it are kept, and there must be exactly one, in a task's folder.
  const files = (await tracesOf('7f3a')).filter((path) => path.endsWith('简报-7f3a.md'));
  expect(files).toEqual([expect.stringContaining('定时任务-')]);
  const runs = await page.evaluate(() => zarn.cron.listRuns());
  expect(runs).toEqual([expect.objectContaining({ taskId: task.id, status: 'success', taskName: '晨间简报' })]);
});

test('a run is shown live, and later runs use the same conversation', async () => {
  const { id } = await createTask('整点提醒', '喝水-5c1d', NOT_TODAY);
  const runNow = () => page.evaluate((taskId) => zarn.cron.runNow(taskId), id);
  const questions = page.getByTestId('chat-user').filter({ hasText: '喝水-5c1d' });
  for (const runs of [1, 2]) {
    // The model is held before the run starts, or the answer could be finished before the thinking
    // state is seen.
    const answer = holdModel();
    await runNow();
    // The conversation is opened in the first round only. The second question then has to appear
    // in the one already open, which proves that it is used again.
    if (runs === 1) await taskRow('整点提醒').click();
    await questions.nth(runs - 1).waitFor();
    await headline(page).filter({ hasText: '正在思考' }).waitFor();
    answer();
    await headline(page).filter({ hasText: '已完成' }).waitFor();
  }
  expect(await taskRow('整点提醒').count()).toBe(1);
  // The list keeps its order while the mouse is over it.
  await headline(page).hover();
  expect(
    await page
      .getByRole('region', { name: /定时任务/ })
      .getByRole('link')
      .allTextContents(),
  ).toEqual(['整点提醒', '晨间简报']);
});

test('a removed task leaves only its meta and list of runs behind, even if the gateway crashes', async ({ skip }) => {
  skip(process.platform !== 'linux');
  // Two folders are expected, one for each of the tasks so far. The first must survive the
  // removal, and the other must go with its task.
  const [withFile, ...others] = await taskFolders();
  expect(others).toHaveLength(1);
  const [task] = await listTasks();
  expect(task).toMatchObject({ name: '整点提醒', schedule: NOT_TODAY });
  // The gateway is killed right before the removal, which therefore cannot count on that process
  // still running.
  killGateway();
  await page.evaluate((id) => zarn.cron.remove(id), task!.id);
  expect(await listTasks()).toEqual([]);

  // The task's conversation is kept until the user deletes it.
  expect(await tracesOf('喝水-5c1d')).not.toEqual([]);
  await taskRow('整点提醒').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除' }).click();
  await page.getByRole('button', { name: '删除', exact: true }).click();
  await taskRow('整点提醒').waitFor({ state: 'detached' });
  // The list of runs is meant to stay, so it is left out. Beyond that, the conversation's id must
  // vanish completely, while the prompt and the task's id may remain in the meta file alone.
  const tracesBesideRuns = async (text: string) =>
    (await tracesOf(text)).filter((path) => !path.endsWith('cron_runs.json'));
  await expect.poll(() => tracesBesideRuns(task!.conversationId!)).toEqual([]);
  for (const trace of ['喝水-5c1d', task!.id]) {
    await expect.poll(() => tracesBesideRuns(trace)).toEqual([expect.stringMatching(/cron-job-meta\.json$/)]);
  }
  await expect.poll(taskFolders).toEqual([withFile]);
});

test('a file delivered by a task is moderated, and a rejected one cannot be opened', async () => {
  await createTask('荐书', `写文件：${REJECTED_FILE}.md`);
  // Used before and after a restart of the app, so the verdict on the file has to outlast the
  // session. The file's button must be there but disabled.
  const expectRejected = async () => {
    await taskRow('荐书').click();
    const card = page.getByRole('button', { name: `打开 ${REJECTED_FILE}.md`, disabled: true });
    await card.filter({ hasText: '文件非法，暂不支持加载' }).waitFor();
  };
  await expectRejected();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await restartApp();
  await expectRejected();
});

test('a run that comes during a question waits for its answer, and ends one that waits for the user', async () => {
  // NOT_TODAY keeps the schedule from starting runs of its own, which would upset the counts
  // below.
  const { id } = await createTask('午间提醒', '喝水-8d2e', NOT_TODAY);
  const runNow = () => page.evaluate((taskId) => zarn.cron.runNow(taskId), id);
  const runs = page.getByTestId('chat-user').filter({ hasText: '喝水-8d2e' });
  await runNow();
  await taskRow('午间提醒').click();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const answer = holdModel();
  await ask(page, '多少');
  await headline(page).filter({ hasText: '正在思考' }).waitFor();
  await runNow();
  // The refused run, and then its repetition.
  await expect.poll(() => runs.count()).toBe(2);
  // Once the question is answered, the run that was held up is repeated, which takes the count
  // from 2 to 3.
  answer();
  await expect.poll(() => runs.count()).toBe(3);
  await headline(page).filter({ hasText: '已完成' }).waitFor();

  await ask(page, '写文件：午间.md');
  await page.getByTestId('approval-card').waitFor();
  // A question that waits for approval does not hold the run up. The run comes in as the fourth,
  // and the approval card of the abandoned question must be gone at the end.
  await runNow();
  await expect.poll(() => runs.count()).toBe(4);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(await page.getByTestId('approval-card').count()).toBe(0);
});

test("a task that the agent creates in a project's conversation finds the project's files", async () => {
  const project = await page.evaluate(() => zarn.workspaces.create('季度项目'));
  // The project was created through the bridge, so the page is reloaded before it is picked in the
  // menu.
  await page.reload();
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByTestId('composer-workspace').click();
  await page.getByRole('menuitem', { name: '季度项目', exact: true }).click();
  await ask(page, '创建定时任务：写文件：季报.md');
  await approve(page);
  await expect.poll(async () => (await listTasks()).map(({ prompt }) => prompt)).toContain('写文件：季报.md');
  const task = (await listTasks()).find(({ prompt }) => prompt === '写文件：季报.md');
  // Lets the agent's own turn end first, so that the run started below does not meet a question in
  // progress.
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // The project's id in the stored jobs is what ties the task to the project.
  await expect.poll(() => tracesOf(project.id)).toContainEqual(expect.stringMatching(/cron_jobs\.json$/));
  await page.evaluate((id) => zarn.cron.runNow(id), task!.id);
  // The comparison is exact: the run must write into the project's folder and leave nothing else
  // there.
  await expect.poll(() => readdir(project.hostPath)).toEqual(['季报.md']);
});
