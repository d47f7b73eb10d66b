/*
 * Breaks things on purpose and checks that the app reports the failure and carries on. Agent and
 * gateway processes are killed or frozen by signals, streams and model calls fail through the
 * wording of the prompt, and a stored list is damaged on disk. Most tests end with a turn that
 * completes, or with a process that is back. They share one window and one set of processes, so
 * each has to leave the app working for the next.
 */
import { readFile, readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { computer, page, setUpJourney } from '../support/journey.ts';
import { ask, headline, signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

setUpJourney();

/**
 * Finds the process that runs in the given role by its command line. The result is undefined while
 * none is running, for instance between a crash and the restart.
 */
const programOf = (role: 'agent' | 'gateway') =>
  processesOf(computer.dir).find(({ command }) => command.includes(`--desktop-run-${role}`));

test('an agent crash fails the turn, and the agent restarts for the next one', async () => {
  await startTask(page, '请 崩溃 一次');
  await headline(page).filter({ hasText: '失败' }).waitFor();
  await ask(page, '现在还好吗');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // The failed question stays in the chat next to the new one, and neither is shown twice.
  expect(await page.getByTestId('chat-user').count()).toBe(2);
});

test('a request sent right after an agent crash waits for the restart', async ({ skip }) => {
  skip(process.platform !== 'linux');
  // Nothing waits for the restart here, so the task below is sent while the agent may still be
  // down.
  process.kill(programOf('agent')!.pid, 'SIGKILL');
  await startTask(page, '重新来过');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('after a turn that broke off between its steps, nobody is told to send its question again', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await startTask(page, '写文件：方案.md');
  // While the approval is pending, no step is running, so the kill falls between two steps.
  await page.getByTestId('approval-card').waitFor();
  process.kill(programOf('agent')!.pid, 'SIGKILL');
  const error = page.getByTestId('chat-error');
  await error.getByText('发送「继续」').waitFor();
  expect(await error.innerText()).not.toContain('重新发送');
});

test('a stop rejected by the agent shows an error and the turn continues', async () => {
  await startTask(page, '拒停 4 列出文件');
  // A stop before the agent has begun would succeed.
  await page.getByTestId('chat-answer').last().waitFor();
  await page.getByTestId('composer-stop').click();
  await page.getByText('停止失败，任务仍在运行').waitFor();
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test.runIf(process.platform === 'linux')('a killed gateway restarts automatically', async () => {
  const before = programOf('gateway');
  process.kill(before!.pid, 'SIGKILL');
  // This already ends when the old process is gone, as undefined also differs from its id. The
  // next line therefore waits for a successor.
  await expect.poll(() => programOf('gateway')?.pid).not.toBe(before!.pid);
  await expect.poll(() => programOf('gateway')).toBeDefined();
});

test.runIf(process.platform === 'linux')('an agent that hangs is reported and can be restarted', async () => {
  await startTask(page, '慢');
  // A task that is stopped before the agent has begun is taken back.
  await page.getByTestId('chat-answer').last().waitFor();
  // A frozen process stays alive, so no exit is noticed and only its silence can reveal the
  // problem.
  process.kill(programOf('agent')!.pid, 'SIGSTOP');
  await page.getByTestId('composer-stop').click();
  // The report comes only after the app has waited for an answer in vain, hence the longer limit.
  await page.getByText('助手没有响应').waitFor({ timeout: 40_000 });
  await page.getByRole('button', { name: '一键修复' }).click();
  await headline(page).filter({ hasText: '失败' }).waitFor();
  await ask(page, '现在还好吗');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
});

test('a dropped stream and a model error are both shown, and the partial answer is kept', async () => {
  await startTask(page, '断线');
  await headline(page).filter({ hasText: '失败' }).waitFor();
  await page.getByText('这段回答说到一半').waitFor();
  await ask(page, '模型错误 401');
  // One error for each of the two failed turns: the second must not replace the first.
  await expect.poll(() => page.getByTestId('chat-error').count()).toBe(2);
  expect(await headline(page).textContent()).toContain('失败');
});

test('a corrupt workspace list is reported and backed up, and tasks still run', async () => {
  const users = join(computer.dataDir, 'pelvoDevuDebug/users');
  const [user] = await readdir(users);
  const root = join(users, user!);
  // The list is read at each sign-in.
  await page.getByRole('button', { name: /^账号：/ }).click();
  await page.getByRole('menuitem', { name: '退出登录' }).click();
  await page.getByRole('button', { name: '确认退出', exact: true }).click();
  await page.getByRole('button', { name: '登录 Quendra 账号' }).waitFor();
  // Written while nobody is signed in, so the next sign-in reads it. The text breaks off inside a
  // string and cannot be parsed.
  await writeFile(join(root, 'workspaces.json'), '[{"id": "ws-');
  await signIn(page);
  await page.getByText('工作空间列表已损坏').first().waitFor();
  await startTask(page, '列出文件');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // The dot at the end of the prefix leaves out workspaces.json itself, so only a backup matches.
  const kept = (await readdir(root)).find((name) => name.startsWith('workspaces.json.'));
  expect(await readFile(join(root, kept!), 'utf8')).toBe('[{"id": "ws-');
});

test('a pasted megabyte is sent and the window stays responsive', async () => {
  const pasted = JSON.stringify(
    Array.from({ length: 12_000 }, (_, id) => ({ id, 名称: `第 ${id} 行`, 内容: '数据'.repeat(20) })),
  );
  // The rows come to about 914,000 characters, and to more bytes in UTF-8, where each Chinese
  // character takes three. The check keeps the input large if the rows are changed.
  expect(pasted.length).toBeGreaterThan(900_000);
  await startTask(page, pasted);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  // Measures only the way to a usable input after the turn has completed, not the sending.
  const started = Date.now();
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByRole('textbox', { name: '任务描述' }).waitFor();
  expect(Date.now() - started).toBeLessThan(2000);
});
