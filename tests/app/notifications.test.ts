import { existsSync } from 'node:fs';
import { mkdir, readFile, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { chooseEnvironment, startCloudTask } from '../support/cloud-tasks.ts';
import {
  attachToWindow,
  computer,
  fakeProgram,
  page,
  programsDir,
  setUpJourney,
  startApp,
} from '../support/journey.ts';
import { holdModel } from '../support/model.ts';
import { ask, headline, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';

declare const zarn: ZarnApi;

/** Fake desktop tool: records its arguments, then prints the user's choice when a ".choice" file appears. */
const TOOL = `
name="$(dirname "$0")/shown/$(basename "$0")-$$"
printf '%s\\n' "$@" > "$name.new" && mv "$name.new" "$name"
while true; do
  while [ ! -e "$name.choice" ]; do sleep 0.05; done
  cat "$name.choice" && rm "$name.choice"
  case "$name" in *notify-send*) rm "$name"; exit ;; esac
done
`;

setUpJourney({
  async prepare() {
    for (const tool of ['notify-send', 'yad']) await fakeProgram(tool, TOOL);
    // Lists the icon's window as nested in a tray.
    await fakeProgram('xwininfo', `echo "        0x1 (\\"yad\\" \\"tray-icon-$PPID\\")"`);
    await mkdir(join(programsDir(), 'shown'));
  },
});

const minimize = () => page.evaluate(() => zarn.window.minimize());

async function windowState(): Promise<string | undefined> {
  const session = await page.context().newCDPSession(page);
  const { bounds } = await session.send('Browser.getWindowForTarget');
  await session.detach();
  return bounds.windowState;
}

interface Shown {
  text: string;
  choose(what: string): Promise<void>;
}

async function shownBy(tool: 'notify-send' | 'yad', text = ''): Promise<Shown[]> {
  const names = (await readdir(join(programsDir(), 'shown'))).filter(
    (name) => name.startsWith(tool) && !name.includes('.'),
  );
  const all = names.map(async (name) => {
    const file = join(programsDir(), 'shown', name);
    const choose = async (what: string) => {
      await writeFile(`${file}.new`, `${what}\n`);
      await rename(`${file}.new`, `${file}.choice`);
    };
    return { text: await readFile(file, 'utf8'), choose };
  });
  return (await Promise.all(all)).filter((each) => each.text.includes(text));
}

function notification(text: string): Promise<Shown> {
  return vi.waitUntil(async () => (await shownBy('notify-send', text))[0], { timeout: 20_000, interval: 50 });
}

async function quitFromTray(): Promise<void> {
  const [tray] = await shownBy('yad');
  await tray!.choose('menu 1');
  await expect.poll(() => existsSync(`/proc/${computer.pid}`)).toBe(false);
}

/** Starts a task and closes the window until the task has ended. Returns its address and the notifications so far. */
async function runWithoutWindow(prompt: string, queued?: string) {
  const answer = holdModel();
  await startTask(page, prompt);
  await headline(page).filter({ hasText: '正在思考' }).waitFor();
  if (queued) await ask(page, queued);
  const task = page.url();
  await page.getByRole('button', { name: '新建任务' }).click();
  const finished = () => shownBy('notify-send', '任务已完成');
  const earlier = (await finished()).length;
  await page.close();
  const browsers = () => processesOf(computer.dir).filter(({ command }) => command.includes(computer.profileDir));
  await expect.poll(browsers).toEqual([]);
  await computer.forgetWindow();
  answer();
  await vi.waitUntil(async () => (await finished()).length > earlier, 30_000);
  return { task, notifications: await finished() };
}

test('a finished task notifies while the window is minimized, and a click opens the task', async ({ skip }) => {
  skip(process.platform !== 'linux');
  await startTask(page, '第一个任务');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(await shownBy('notify-send')).toEqual([]);

  await minimize();
  await startTask(page, '第二个任务');
  const task = page.url();
  await page.getByRole('button', { name: '新建任务' }).click();
  await page.getByRole('button', { name: '设置' }).click();
  const finished = await notification('任务已完成，您可以回到PelvoDevu查看结果。');
  expect(await windowState()).toBe('minimized');
  await finished.choose('default');
  await page.waitForURL(task);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  expect(await page.getByRole('dialog').count()).toBe(0);
  await expect.poll(windowState).toBe('normal');
});

test.runIf(process.platform === 'linux').each([
  ['on this computer', startTask, '崩溃'],
  ['in the cloud', startCloudTask, '云端调用错误'],
] as const)('a task that fails %s notifies, and a click opens it', async (_, start, prompt) => {
  await minimize();
  await start(page, prompt);
  const task = page.url();
  await page.getByRole('button', { name: '新建任务' }).click();
  const failed = await notification('任务未能完成，您可以回到PelvoDevu查看原因。');
  await failed.choose('default');
  await page.waitForURL(task);
  await page.getByTestId('chat-error').waitFor();
  await page.getByRole('button', { name: '新建任务' }).click();
  await chooseEnvironment(page, '本地');
});

test.runIf(process.platform === 'linux')('pending approvals and questions trigger notifications', async () => {
  await minimize();
  await startTask(page, '写文件：周报.md');
  const approval = await notification('任务等待你的授权');
  expect(approval.text).toContain('权限审批：写入 周报.md');
  const task = page.url();
  await startTask(page, '提问');
  expect((await notification('任务等待你的回答')).text).toContain('结果用什么格式？');

  await page.getByRole('button', { name: '设置' }).click();
  await page.getByRole('button', { name: '模型服务' }).click();
  await page.getByText('自定义', { exact: true }).click();
  await page.getByLabel('接口地址').fill('https://model.example/v1');
  await approval.choose('default');
  await page.waitForURL(task);
  expect(await page.getByLabel('接口地址').inputValue(), 'half-filled form').toBe('https://model.example/v1');
  await page.getByRole('button', { name: '关闭', exact: true }).click();
  await page.getByRole('button', { name: '放弃', exact: true }).click();
});

test.runIf(process.platform === 'linux')('a notification shows its question in the task that is open', async () => {
  const card = page.getByTestId('ask-user-card');
  const isInView = () => card.evaluate((element) => element.getBoundingClientRect().top < innerHeight);
  await startTask(page, '季度总结怎么写');
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  await minimize();
  const earlier = (await shownBy('notify-send', '任务等待你的回答')).length;
  await ask(page, '提问');
  await card.waitFor();
  await page.getByTestId('chat-list').evaluate((list) => list.scrollTo({ top: 0 }));
  await expect.poll(isInView).toBe(false);
  const asked = () => shownBy('notify-send', '任务等待你的回答');
  await vi.waitUntil(async () => (await asked()).length > earlier, 20_000);
  await (await asked()).at(-1)!.choose('default');
  await expect.poll(isInView).toBe(true);
});

test.runIf(process.platform === 'linux')(
  'a notification opens the closed window at its task, and its queue goes on',
  async () => {
    const { task, notifications } = await runWithoutWindow('关窗之后', '接着做');
    // The earlier ones have been clicked already and no longer listen.
    for (const shown of notifications) await shown.choose('default');
    await attachToWindow();
    await page.getByTestId('chat-user').filter({ hasText: '接着做' }).waitFor();
    await headline(page).filter({ hasText: '已完成' }).waitFor();
    expect(page.url()).toBe(task);
  },
);

test.runIf(process.platform === 'linux')(
  'a task that ended while the window was closed is marked as unread, even after a restart',
  async () => {
    await runWithoutWindow('没人看见');
    await quitFromTray();
    // The next start shows an icon of its own.
    await rm(join(programsDir(), 'shown'), { recursive: true });
    await mkdir(join(programsDir(), 'shown'));
    await startApp();
    const task = page.getByRole('listitem').filter({ hasText: '没人看见' });
    await task.getByRole('img', { name: '未读' }).waitFor();
    await task.getByRole('link').click();
    await task.getByRole('img', { name: '未读' }).waitFor({ state: 'detached' });
  },
);

test.runIf(process.platform === 'linux')('the tray icon restores the window and quits the app', async () => {
  const [tray] = await shownBy('yad');
  await minimize();
  await tray!.choose('tray');
  await expect.poll(windowState).toBe('normal');

  await quitFromTray();
});
