/*
 * Drives the application's window against a second agent, which is bundled and put in place before
 * the journey starts. The tests cover chats, approvals, questions, stopping, parallel tasks,
 * restarts and scheduled jobs. They share one computer and one page and depend on their order: the
 * restart test looks for tasks that earlier tests created, and the last two tests count the jobs
 * and runs that exist by then.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { build } from 'esbuild';
import { beforeAll, expect, test } from 'vitest';
import { AGENT_PACKAGED_RESOURCES, AGENT_PROGRAM, CONFIG_TEMPLATE_FILE } from '#shared/agent/agent-files';
import { programFile } from '#shared/agent/program-command';
import type { ZarnApi } from '#shared/bridge/contract';
import { layOutProgram } from '../../dev/agent/layout.ts';
import { card, openTasksPage, pick, save, startNewTask } from '../cron/tasks-page.ts';
import { computer, page, restartApp, setUpJourney, untilAgentRuns } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';
import { CONFIG_TEMPLATE } from './agent/config.ts';

declare const zarn: ZarnApi;

/** Puts the second agent into the place of the development agent. */
async function installAgent(): Promise<void> {
  const resources = join(computer.dir, 'installation/resources');
  const bundle = join(computer.dir, 'peer/agent.cjs');
  await mkdir(join(computer.dir, 'peer'));
  // One CommonJS file carries all of the agent's modules, so the installed program doesn't depend
  // on the TypeScript sources beside this test.
  await build({
    entryPoints: [join(import.meta.dirname, 'agent/main.ts')],
    outfile: bundle,
    bundle: true,
    platform: 'node',
    format: 'cjs',
  });
  await layOutProgram(join(resources, programFile(AGENT_PROGRAM)), bundle, process.execPath);
  await writeFile(join(resources, AGENT_PACKAGED_RESOURCES, CONFIG_TEMPLATE_FILE), CONFIG_TEMPLATE);
}

setUpJourney({ prepare: installAgent });
// The first start waits for a mark of the agent's settings that this agent doesn't make.
beforeAll(untilAgentRuns, 70_000);

const taskList = () => page.getByRole('navigation', { name: '任务' });
/**
 * Without `exact`, Playwright also accepts a part of a name, so a short title would match longer
 * ones that contain it.
 */
const taskRow = (name: string) => taskList().getByRole('link', { name, exact: true });
/**
 * A task with several questions shows several answers, and the newest stands last.
 */
const answer = () => page.getByTestId('chat-answer').last();
const ended = (how = '已完成') => headline(page).filter({ hasText: how }).waitFor();

test('a question is answered with reasoning', async () => {
  await startTask(page, '说说「甲」');
  await ended();
  await answer().getByText('这是「甲」的答案。', { exact: true }).waitFor();
  expect(await page.getByTestId('chat-thinking').count()).toBe(1);
});

test('a command runs once it is approved, and a question is answered', async () => {
  await startTask(page, '运行命令');
  await page.getByTestId('approval-card').getByText('echo 你好').waitFor();
  await approve(page);
  await ended();
  await answer().getByText('命令已运行。').waitFor();
  await ask(page, '再运行命令');
  // Refusing a command doesn't fail the turn: it still ends as completed, with an answer that says
  // so.
  await approve(page, '拒绝');
  await ended();
  await answer().getByText('命令没有运行。').waitFor();

  await ask(page, '要哪种');
  const question = page.getByTestId('ask-user-card');
  await question.getByText('表格', { exact: true }).click();
  await question.getByText('数据', { exact: true }).click();
  await question.getByText('风险', { exact: true }).click();
  await question.getByRole('button', { name: '提交' }).click();
  await answer().getByText('收到：表格，数据和风险').waitFor();
  await ended();
});

test('a task is stopped, and goes on with the next question', async () => {
  await startTask(page, '慢慢说');
  await answer().getByText('一步一步来').waitFor();
  await page.getByTestId('composer-stop').click();
  await ended('已停止');
  // The agent frees the session as soon as it is interrupted, so this question isn't refused as
  // busy although the stopped turn is still winding down.
  await ask(page, '运行两条命令');
  // The agent confirms the stop only now, which is no reason to take back the new turn's cards.
  await delay(3000);
  // One approval for each of the two commands.
  await approve(page);
  await approve(page);
  await answer().getByText('都处理了。').waitFor();
  await ended();
  await ask(page, '出错');
  await ended('失败');
  // The message may stand in more than one place, and Playwright refuses to wait on a locator with
  // several matches.
  await page.getByText('模型没有回答').first().waitFor();
});

test('several tasks run at once, and each gets its own answer and file', async () => {
  const names = ['丙', '丁', '戊'];
  // The tasks start without waiting for one another. Three fit within the agent's limit of four
  // turns at once.
  for (const name of names) await startTask(page, `写周报文件「${name}」`);
  for (const name of names) {
    await taskRow(`写周报文件「${name}」`).click();
    await ended();
    await answer().getByText(`这是「${name}」的答案。`).waitFor();
    await page.getByTestId('file-card').getByText('周报.txt').waitFor();
  }
});

test('tasks keep their history over a restart, and are renamed and deleted', async () => {
  await restartApp();
  await taskRow('运行命令').click();
  for (const text of ['命令已运行。', '命令没有运行。', '收到：表格，数据和风险']) {
    await page.getByTestId('chat-answer').getByText(text).waitFor();
  }
  // The three are the two requests for a command and the question about the form. The choices
  // submitted on the card don't count as a message.
  expect(await page.getByTestId('chat-user').count()).toBe(3);
  const choose = async (name: string, item: string) => {
    await taskRow(name).click({ button: 'right' });
    await page.getByRole('menuitem', { name: item, exact: true }).click();
  };
  await choose('运行命令', '重命名');
  await page.getByRole('textbox', { name: '任务名称' }).fill('试过的命令');
  await page.keyboard.press('Enter');
  await taskRow('试过的命令').waitFor();
  await choose('慢慢说', '删除');
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  // Waits until the row is gone, so that the restart can't overtake the deletion.
  await taskRow('慢慢说').waitFor({ state: 'detached' });
  await restartApp();
  // This wait shows that the list has loaded. `count()` doesn't wait, so on an empty list the next
  // check would pass without proving anything.
  await taskRow('试过的命令').waitFor();
  expect(await taskRow('慢慢说').count()).toBe(0);
});

test('a task that the agent schedules waits for the user', async () => {
  await startTask(page, '每天提醒我');
  await page.getByText('定时任务「喝水」由助手创建或修改，尚未启用').waitFor();
  // An array must match in length too, so this is also the only job so far.
  expect(await page.evaluate(() => zarn.cron.list())).toMatchObject([{ name: '喝水', enabled: false }]);
});

test('a scheduled task runs at its time and on demand, and may run commands', { timeout: 180_000 }, async () => {
  await openTasksPage();
  await startNewTask('备份', '运行命令做备份');
  // The gateway starts a job when its minute begins. Cutting off the seconds leaves between 20 and
  // 80 of them: at 10:00:50 the sum is 10:02:10, so the job is set for 10:02 and starts 70 seconds
  // later. That is time enough to save it and run it by hand first.
  const soon = new Date(Date.now() + 80_000);
  const digits = (value: number) => String(value).padStart(2, '0');
  await pick('小时', digits(soon.getHours()));
  await pick('分钟', digits(soon.getMinutes()));
  await save();
  await card('备份').getByRole('button', { name: '立即执行' }).click();
  const runs = () => page.evaluate(() => zarn.cron.listRuns());
  // The agent keeps a run at `running` for about two seconds, which is the window for this check.
  await expect.poll(runs).toMatchObject([{ status: 'running' }]);
  await taskRow('备份').click();
  await answer().getByText('定时完成：运行命令做备份').waitFor();
  // The description mentions a command, so the gateway reports `success` only if the settings
  // don't ask for approval.
  await expect.poll(runs, { timeout: 100_000 }).toMatchObject([{ status: 'success' }, { status: 'success' }]);
  // Both answers stand in one task, because the gateway reuses the session of a job's last run.
  await expect.poll(() => page.getByTestId('chat-answer').count()).toBe(2);
});
