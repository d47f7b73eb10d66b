/*
 * Exercises the dock beside a conversation: tabs for files, the file tree, a terminal, its width,
 * its plug-ins and links from answers. The tests form one sequence in one application. The first
 * has the agent write a file and keeps its path in a shared variable, from which the others derive
 * the folder of the task; they also build on the tabs, folders and settings left before them.
 * Changes are often made directly on disk, to see whether the dock notices them.
 */
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { audit } from '../support/audit.ts';
import { computer, fakeProgram, page, restartApp, setUpJourney } from '../support/journey.ts';
import { approve, ask, headline, startTask } from '../support/person.ts';

const opened = () => join(computer.dir, 'opened');
setUpJourney({ prepare: () => fakeProgram('xdg-open', `echo "$1" > '${opened()}'`) });

const TASK = '写文件：季度总结.md';
/**
 * Set by the first test from the title of the file card. The tests that use it can't run alone.
 */
let file: string;

const dock = () => page.getByTestId('workspace-dock');
/**
 * The panes of the other tabs stay in the document but are inert, so without this condition a
 * search could find text that the user can't see.
 */
const pane = () => dock().locator('[role="tabpanel"]:not([inert])');
const button = (name: string) => page.getByRole('button', { name, exact: true });
const tabs = () => dock().getByRole('tab').allTextContents();
/**
 * A box may have fractions of a pixel, which would upset the exact comparisons of widths.
 */
const width = async () => Math.round((await page.getByTestId('dock-panel').boundingBox())!.width);
const openTask = () => page.getByRole('link', { name: '季度总结' }).first().click();

async function openTool(name: string): Promise<void> {
  await button('新建标签页').click();
  await pane().getByRole('button', { name }).click();
}

test('a file card opens a tab that follows the file', async () => {
  await startTask(page, TASK);
  await approve(page);
  await headline(page).filter({ hasText: '已完成' }).waitFor();
  const card = page.getByTestId('file-card');
  file = (await card.getAttribute('title'))!;
  await card.click();
  await pane().getByRole('heading', { name: '工作总结' }).waitFor();

  await ask(page, `${TASK}，第二版`);
  await approve(page);
  // The tab is already open and must show the new text by itself, without another click on the
  // card.
  await pane().getByText('第二版').waitFor();
  // There are two cards for the file now. Opening it again must lead to the tab that exists, not
  // add a second.
  await card.first().click();
  expect(await tabs()).toEqual(['季度总结.md']);
});

test('at the usual size of the window, the file tree stays beside the file', async () => {
  await mkdir(join(dirname(file), '资料'));
  await writeFile(join(dirname(file), '资料', '明细.txt'), '华东 2140');
  await button('新建标签页').click();
  await pane().getByRole('button', { name: '季度总结.md' }).click();
  await pane().getByRole('heading', { name: '工作总结' }).waitFor();
  await button('新建标签页').click();
  expect(await pane().getByRole('button', { name: '代码审查' }).count()).toBe(0);
  await pane().getByRole('button', { name: '工作空间文件' }).click();
  await pane().getByRole('button', { name: '资料' }).click();
  await pane().getByRole('button', { name: '明细.txt' }).click();
  await pane().getByText('华东 2140').waitFor();
  // The file opened from the list went to its existing tab, and the one chosen in the tree is
  // shown inside the tab of the tree. So there are still two tabs.
  expect(await tabs()).toEqual(['季度总结.md', '工作空间文件']);

  await writeFile(join(dirname(file), '资料', '附表.txt'), '');
  // Any turn will do: the tree must show the new file after the agent has been at work.
  await ask(page, '列出文件');
  await pane().getByRole('button', { name: '附表.txt' }).waitFor();

  // The user renames a file in another program and comes back.
  await rename(join(dirname(file), '资料', '附表.txt'), join(dirname(file), '资料', '附件.txt'));
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await pane().getByRole('button', { name: '附件.txt' }).waitFor();

  // Such as from a terminal in another tab.
  await page.getByRole('tab', { name: '季度总结.md' }).click();
  await writeFile(join(dirname(file), '资料', '目录.txt'), '');
  await page.getByRole('tab', { name: '工作空间文件' }).click();
  await pane().getByRole('button', { name: '目录.txt' }).waitFor();
});

test.runIf(process.platform === 'linux')('a terminal runs in the workspace and ends with its tab', async () => {
  await openTool('终端');
  const title = page.getByRole('tab', { name: '终端' }).getByText('终端', { exact: true });
  // There is room for all of it.
  expect(await title.evaluate((text) => text.scrollWidth <= text.clientWidth)).toBe(true);
  // Waits for the prompt of the shell, a $, # or % at the end of a line, so that nothing is typed
  // before it is ready.
  await pane()
    .locator('.xterm-rows')
    .getByText(/[$#%] *$/)
    .waitFor();
  // The line as typed shows done$((1 + 1)), and only its output shows done2, so the wait below
  // can't be met by the echo of the command. The process number is saved to watch the shell later.
  await page.keyboard.type('echo $$ > pid; ls; stty size; echo done$((1 + 1))\n');
  await pane().getByText('done2').waitFor();
  await pane().getByText('季度总结.md').waitFor();
  // stty size prints rows and columns. The shell must know the size of this pane, which isn't 30
  // by 120.
  expect(await pane().getByText('30 120').count()).toBe(0);
  await audit('terminal');
  // Prints a link by the terminal's escape sequence for links. The shell joins li''nk into one
  // word, so the exact text link appears in the output but not in the typed command. String.raw
  // leaves the backslashes to printf.
  await page.keyboard.type(String.raw`printf '\e]8;;https://example.com/a\e\\%s\e]8;;\e\\\n' li''nk`);
  await page.keyboard.press('Enter');
  // The terminal's own layer receives the mouse.
  await pane().getByText('link', { exact: true }).click({ force: true });
  await expect.poll(() => readFile(opened(), 'utf8').catch(() => '')).toBe('https://example.com/a\n');
  // The shell gets Tab.
  expect(await page.getByRole('textbox', { name: '终端，按 F6 离开' }).count()).toBe(1);
  await page.keyboard.press('F6');
  expect(await pane().locator(':focus').count()).toBe(0);

  // The keys that lead along the tabs aren't meant for the shell.
  const tab = page.getByRole('tab', { name: '终端' });
  await tab.press('ArrowLeft');
  await page.keyboard.press('ArrowRight');
  await pane().locator('.xterm-rows').waitFor();
  // Coming back along the tabs must leave the focus on the tab, or the next arrow key would go to
  // the shell.
  expect(await tab.evaluate((element) => element === document.activeElement)).toBe(true);

  // On returning to the task, the user writes a message and not a command.
  await button('新建任务').click();
  await openTask();
  // The output is still there, so the terminal has outlived the visit to another page.
  await pane().getByText('done2').waitFor();
  await page.locator('[data-testid="composer-input"]:focus').waitFor();

  const pid = Number(await readFile(join(dirname(file), 'pid'), 'utf8'));
  await pane().locator('.xterm-screen').click();
  await page.keyboard.type('sleep 600\n');
  // Linux lists the child processes of the shell here. Something in the file means that sleep has
  // started, and only then is closing the tab expected to ask.
  await expect.poll(() => readFile(`/proc/${pid}/task/${pid}/children`, 'utf8')).not.toBe('');
  const question = page.getByRole('dialog', { name: '结束正在运行的程序？' });
  await button('关闭 终端').click();
  await question.getByRole('button', { name: '取消' }).click();
  await pane().locator('.xterm-screen').click();
  await page.keyboard.press('Control+c');
  // Until sleep has ended, the shell wouldn't act on the next keys.
  await expect.poll(() => readFile(`/proc/${pid}/task/${pid}/children`, 'utf8')).toBe('');
  // The shell deletes a word.
  await page.keyboard.type('echo kept lost');
  await page.keyboard.press('Control+w');
  await page.keyboard.type('> words\n');
  // Ctrl+W removes lost, which leaves echo kept > words. Had the tab taken the key, there would be
  // no such file.
  await expect.poll(() => readFile(join(dirname(file), 'words'), 'utf8').catch(() => '')).toBe('kept\n');
  // Nor does the key close it from the message, where the user may expect the same.
  await page.getByTestId('composer-input').press('Control+w');
  await pane().locator('.xterm-rows').waitFor();
  await page.getByRole('tab', { name: '终端' }).press('Control+w');
  const current = dock().getByRole('tab', { selected: true });
  // The focus must move to the tab that is now selected instead of being lost with the closed one.
  await expect.poll(() => current.evaluate((tab) => tab === document.activeElement)).toBe(true);
  // The directory of a process disappears with it, so a failed read shows that the shell has
  // ended. No question came this time, as nothing was running in it.
  await expect.poll(() => readFile(`/proc/${pid}/stat`).catch(() => 'gone')).toBe('gone');
});

test('tabs, panes and the width belong to their conversation', async () => {
  const before = await width();
  const handle = (await dock().getByRole('separator').boundingBox())!;
  await page.mouse.move(handle.x + 3, 300);
  await page.mouse.down();
  // Starts 3 pixels inside the handle and ends 60 further right. The dock lies to the right of the
  // handle, so it becomes 60 narrower.
  await page.mouse.move(handle.x + 63, 300, { steps: 3 });
  await page.mouse.up();
  await expect.poll(width).toBe(before - 60);

  await startTask(page, '列出文件');
  await button('展开工作区').click();
  await dock().getByTestId('dock-new-tab').getByText('暂无', { exact: true }).waitFor();
  expect(await tabs()).toEqual([]);
  // Changes the width in this conversation only. The first one must still have its own afterwards.
  await dock().getByRole('separator').press('ArrowRight');

  await openTask();
  await pane().getByRole('button', { name: '明细.txt' }).waitFor();
  expect(await width()).toBe(before - 60);

  await button('全屏').click();
  await expect.poll(width).toBeGreaterThan(before + 500);
  await button('退出全屏').click();
  // Full screen is entered a second time to leave it in another way, by moving the focus to the
  // message.
  await button('全屏').click();
  // Nobody types into a message that the dock covers.
  await page.getByTestId('composer-input').focus();
  await expect.poll(width).toBe(before - 60);
  await dock().getByRole('tab', { name: '季度总结.md' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: '关闭其他标签页' }).click();
  await pane().getByText('第二版').waitFor();
  expect(await tabs()).toEqual(['季度总结.md']);

  const focused = () => page.evaluate(() => document.activeElement!.ariaLabel);
  await button('收起工作区').press('Enter');
  // The button just pressed gives way to its counterpart, which must take over the focus so that a
  // second Enter undoes the first.
  await expect.poll(focused).toBe('展开工作区');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe('收起工作区');
});

test('a path and an answer can be copied, and a deleted artifact is reported', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
  await button('收起工作区').click();
  await page.getByTestId('file-card').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '复制路径' }).click();
  await page.getByRole('menu').waitFor({ state: 'detached' });
  await expect.poll(clipboard).toBe(file);

  await page.getByText('已经写好').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '复制' }).click();
  await expect.poll(clipboard).toContain('文件 季度总结.md 已经写好');

  // Deleted behind the application's back: the list of artifacts still has the file, and the click
  // has to find out.
  await rm(file);
  await page.getByTestId('chat-view-all-artifacts').last().click();
  const row = page.getByTestId('chat-task-panel-artifacts').getByRole('button', { name: '季度总结.md' });
  await row.click();
  await page.getByText('文件已被重命名或删除').first().waitFor();
  expect(await row.getAttribute('title')).toBe(`${file}（文件已被重命名或删除）`);
});

test('plug-ins are switched on and off for the next start', async () => {
  await button('设置').click();
  await button('工作区插件').click();
  await page.getByRole('switch', { name: '代码审查' }).click();
  await page.getByRole('switch', { name: '浏览器' }).click();
  await expect.poll(() => page.getByText('下次启动时生效', { exact: true }).count()).toBe(2);
  await restartApp();
  await openTask();
  // The dock was collapsed in the test before, and the conversation remembers this across the
  // restart.
  await button('展开工作区').click();
  await dock().getByRole('button', { name: '代码审查' }).waitFor();
  expect(await dock().getByRole('button', { name: '浏览器' }).count()).toBe(0);
  await dock().getByRole('button', { name: '代码审查' }).click();
  await dock().locator('[data-plugin="git"] > *').first().waitFor();
});

test('a link to a file in an answer opens in the dock', async () => {
  await ask(page, '[看看](资料/明细.txt)');
  await page.getByTestId('chat-page').getByRole('link', { name: '看看', exact: true }).click();
  await dock().getByRole('tab', { name: '明细.txt' }).waitFor();
  await pane().getByText('华东 2140').waitFor();

  // The task has a file of that name, but the link means another folder.
  await ask(page, '[原稿](../季度总结.md)');
  await page.getByTestId('chat-page').getByRole('link', { name: '原稿', exact: true }).click();
  await pane().getByText('文件已被移动、改名或删除').waitFor();

  // Two files with the same name, and a link that names no folder. Either may be opened, but the
  // user must be told which one it is.
  for (const folder of ['一月', '二月']) {
    await mkdir(join(dirname(file), folder));
    await writeFile(join(dirname(file), folder, '汇总.txt'), folder);
  }
  await ask(page, '[汇总](汇总.txt)');
  await page.getByTestId('chat-page').getByRole('link', { name: '汇总', exact: true }).click();
  await page.getByText(/还有其他同名文件，打开的是 [一二]月.汇总\.txt/).waitFor();

  await ask(page, '[二月的文件](二月/)');
  await page.getByTestId('chat-page').getByRole('link', { name: '二月的文件', exact: true }).click();
  await page.getByTestId('project-tree').getByText('汇总.txt').waitFor();
});

test('deleting a task closes its panes', async () => {
  const panes = () => dock().locator('[data-plugin]').count();
  // Counts the panes of all tabs, hidden ones too. The number follows from what the tests above
  // leave open and changes with them.
  expect(await panes()).toBe(5);
  await page.getByRole('link', { name: '季度总结' }).first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await expect.poll(panes).toBe(0);
});
