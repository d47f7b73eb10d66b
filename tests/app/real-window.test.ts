/*
 * Drives the application in a visible window of an X screen, with keys and mouse clicks sent by
 * xdotool, so that the window manager and the browser handle them as they would a person's.
 * Playwright reads the page and does the steps that need no real input. The tests share one screen
 * and one data folder and depend on their order: the first signs in, the third ends the process,
 * and the fourth starts it again beside a tray and leaves the file card that the fifth uploads.
 * After the window has been closed to the tray, attachToWindow() has to run before the page is
 * used again.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Locator } from 'playwright-core';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { wordPane } from '../editors/word-files.ts';
import { LinkedFiles } from '../previews/linked-files.ts';
import { lengthenClickGuards } from '../support/click-guards.ts';
import { switchDockPlugins } from '../support/dock-plugins.ts';
import { attachToWindow, computer, control, page, setUpJourney, startApp } from '../support/journey.ts';
import { wordDocument } from '../support/office.ts';
import { approve, askToSignIn, headline, signIn, startTask } from '../support/person.ts';
import { processesOf } from '../support/processes.ts';
import { Screen, canShowWindows } from '../support/screen.ts';

const PATIENT = { timeout: 20_000 };
const screen = new Screen();

/**
 * A resize reaches the window some time after the command that asks for it, so the size is polled
 * rather than read once.
 */
const expectSize = (size: string) => expect.poll(() => screen.activeSize(), PATIENT).toBe(size);
const resize = (size: string) => screen.xdotool(`getactivewindow windowsize ${size}`);
/**
 * Linux keeps a folder in /proc for each process, so this tells whether the application itself
 * lives, whatever has become of its window.
 */
const isRunning = () => existsSync(`/proc/${computer.pid}`);
const composer = () => page.getByRole('textbox', { name: '任务描述' });

/**
 * Returns once the browser has ended and the helper has dropped its window. Callers can then open
 * a new window and attach to it without meeting the old one.
 */
async function closeToTray(): Promise<void> {
  await screen.xdotool('key alt+F4');
  // The core runs from the same folder and must survive the close, so a process counts as the
  // browser only if its command names the profile folder.
  const browsers = () => processesOf(computer.dir).filter(({ command }) => command.includes(computer.profileDir));
  await expect.poll(browsers, PATIENT).toEqual([]);
  await computer.forgetWindow();
}

describe.runIf(canShowWindows)('in a real window', () => {
  afterAll(() => screen.dispose());
  setUpJourney({
    app: 'signed-out',
    async prepare() {
      await screen.start();
      // xdotool reaches X11 windows only, so the application is given the display of this screen
      // and an X11 session type.
      return { ZARN_HEADLESS: '0', DISPLAY: screen.display, WAYLAND_DISPLAY: '', XDG_SESSION_TYPE: 'x11' };
    },
  });

  test('the login and authorization layouts are fixed, and the normal one has a minimum size', async () => {
    await expectSize('716x690');
    // The desktop must not take it for one of the user's browser windows.
    const id = (await screen.xdotool('getactivewindow')).trim();
    expect(await screen.run('xprop', '-id', id, 'WM_CLASS')).toContain('"PelvoDevu"');
    await resize('900 500');
    await expectSize('716x690');

    // The wait begins before the click that opens the popup, because an event that fires earlier
    // would be missed.
    const popup = page.context().waitForEvent('page');
    await askToSignIn(page);
    await (await popup).locator('#sign-in').waitFor();
    // The popup is now the active window, so this is its size. Closing it makes the login window
    // active again, still at 716x690.
    await expectSize('1480x960');
    await (await popup).close();
    await expectSize('716x690');

    await signIn(page);
    await expectSize('1440x900');
    // Both numbers lie below the minimum, so the window ends at 1100x650 rather than at the
    // 700x500 asked for.
    await resize('700 500');
    await expectSize('1100x650');
  });

  test('after a click, the user goes on typing, and a click that is too late stops nothing', async () => {
    /** Clicks with the mouse of the screen. */
    const click = async (target: Locator, count = 1) => {
      // Turns the centre of the element into screen coordinates. The page starts below the title
      // bar, whose height is outerHeight minus innerHeight. With screenY 10, outerHeight 900,
      // innerHeight 860 and an element 20 high at top 100, y is 10 + 40 + 100 + 10 = 160.
      const place = await target.evaluate((element) => {
        const { left, top, width, height } = element.getBoundingClientRect();
        return [screenX + left + width / 2, screenY + outerHeight - innerHeight + top + height / 2].map(Math.round);
      });
      await screen.xdotool(`mousemove ${place.join(' ')} click --repeat ${count} --delay 80 1`);
    };
    const type = async (text: string) => {
      // xdotool types into whatever has the focus. Waiting for the composer proves that the click
      // before gave the focus back, and keeps the letters from going elsewhere.
      await page.locator('[data-testid="composer-input"]:focus').waitFor();
      await screen.xdotool(`type ${text}`);
    };
    await startTask(page, '你好');
    const task = page.getByRole('link', { name: '你好', exact: true });
    await click(task);
    await type('one');
    await click(task, 2);
    await type('two');
    await click(page.getByRole('button', { name: '搜索' }));
    await page.getByRole('dialog').waitFor();
    await screen.xdotool('key Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await type('three');
    // The three words stand together in order, so neither the single click, the double click nor
    // the closed search lost a letter or cleared the draft.
    await expect.poll(() => composer().innerText()).toBe('onetwothree');

    await headline(page).filter({ hasText: '已完成' }).waitFor();
    await page.keyboard.insertText('慢慢说');
    // The guards are lengthened before the task starts, so the first click on the stop button
    // surely falls within one.
    const restoreGuards = await lengthenClickGuards();
    await screen.xdotool('key Return');
    const stop = page.getByTestId('composer-stop');
    await stop.waitFor();
    await click(stop);
    await restoreGuards();
    // The answer has gone on to its second line, so the early click stopped nothing. With the
    // guards restored, the next click does stop the task.
    await page.getByText('第 2 秒').waitFor();
    await stop.click();
    await headline(page).filter({ hasText: '已停止' }).waitFor();
  });

  test('without a tray, closing the window asks while a task runs', async () => {
    // Without a listener, Playwright would accept the browser's question.
    page.on('dialog', () => undefined);
    await startTask(page, '慢');
    await page.getByText('第 2 秒').waitFor();
    const question = page.getByRole('dialog', { name: '退出 PelvoDevu？' });
    await screen.xdotool('key ctrl+w');
    await question.getByRole('button', { name: '取消' }).click();
    // The answer counts on past the second it had reached when the question appeared, so
    // cancelling left the task running.
    await page.getByText('第 4 秒').waitFor();

    await screen.xdotool('key ctrl+w');
    // The window may be gone before the click is confirmed.
    await question
      .getByRole('button', { name: '退出' })
      .click()
      .catch(() => undefined);
    await expect.poll(isRunning, PATIENT).toBe(false);
  });

  test('with a tray, a task outlives the window, which the icon or a second launch opens as it was', async () => {
    // The tray must be there before the application starts. The test before ended the process,
    // hence the new start.
    screen.launch('trayer', '--widthtype', 'request', '--align', 'right');
    await startApp();
    // xwininfo indents a window further the deeper it is nested. Six spaces or more leave out the
    // direct children of the root, so the icon matches only once it sits inside another window.
    // The group holds its id.
    const iconInTray = /^ {6,}(0x\w+) .*"tray-icon-\d+"/m;
    // A failed listing becomes an empty text without a match, so waitUntil gets undefined and
    // tries again.
    const findIcon = async () => iconInTray.exec(await screen.run('xwininfo', '-root', '-tree').catch(() => ''))?.[1];
    await vi.waitUntil(findIcon, PATIENT);
    await startTask(page, '写文件：周报.md');
    await page.getByTestId('approval-card').waitFor();
    const task = page.url();

    await closeToTray();
    const icon = await vi.waitUntil(findIcon, PATIENT);
    // The position counts from the corner of the icon's own window, so it holds wherever the tray
    // puts the icon.
    await screen.xdotool(`mousemove --window ${icon} 8 8 click 1`);
    await attachToWindow();
    await page.getByTestId('approval-card').waitFor();
    expect(page.url()).toBe(task);
    await expectSize('1100x650');

    await approve(page);
    await page.getByTestId('file-card').click();
    await page.getByRole('heading', { name: '工作总结' }).waitFor();
    await composer().click();
    await page.keyboard.insertText('还没写完');
    await closeToTray();
    const second = computer.development.startApplication({ ZARN_DATA_DIR: computer.dataDir });
    // Exit code 0 and no signal: the second launch ends by itself, and the running application
    // opens the window.
    expect(await once(second, 'exit')).toEqual([0, null]);
    await attachToWindow();
    await expect.poll(() => composer().innerText(), PATIENT).toBe('还没写完');
    await page.getByTestId('workspace-dock').getByRole('heading', { name: '工作总结' }).waitFor();
  });

  test('closing to the tray asks about a running upload and unsaved changes', async () => {
    await switchDockPlugins(page, { on: ['word-editor'] });
    page.on('dialog', () => undefined);
    control.drive.nextRangeFaults = ['silent'];
    await page.getByTestId('file-card').click({ button: 'right' });
    await page.getByRole('menuitem', { name: '上传到云空间' }).click();
    // The list is empty once the drive has used up the fault, which shows that the upload has
    // begun before the window is closed.
    await expect.poll(() => control.drive.nextRangeFaults, PATIENT).toEqual([]);
    const files = await LinkedFiles.start(page);
    await files.open('草稿.docx', wordDocument(['初稿']));
    await wordPane(page).locator('.docx-line').click();
    await page.keyboard.type('1');
    await wordPane(page).getByText('未保存').waitFor();
    await composer().click();
    // The key closes the tab.
    await screen.xdotool('key ctrl+w');
    await page.getByRole('dialog', { name: '保存修改？' }).getByRole('button', { name: '取消' }).click();
    // Two questions follow one another, first about the upload and then about the unsaved
    // document. The window closes after both are answered.
    await screen.xdotool('key alt+F4');
    await page.getByRole('dialog', { name: '关闭窗口？' }).getByRole('button', { name: '关闭' }).click();
    const closed = page.waitForEvent('close');
    await page
      .getByRole('dialog', { name: '保存修改？' })
      .getByRole('button', { name: '不保存' })
      .click()
      .catch(() => undefined);
    await closed;
    // With the tray still there, losing the window does not end the process, unlike in the test
    // without a tray.
    expect(isRunning()).toBe(true);
  });
});
