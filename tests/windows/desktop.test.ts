// The tray icon, notifications and file dialogs under Wine, on a virtual display.
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type Koffi from 'koffi';
import { expect, onTestFinished, test, vi } from 'vitest';
import { delay } from '#shared/lib/async';
import type { DesktopPresence } from '#shell';
import { Screen, canShowWindows } from '../support/screen.ts';
import { installApplication, startApplication } from './application.ts';
import { type BrowserRelay, startBrowserRelay } from './browser-relay.ts';
import { WindowsPlatform } from './platform/windows-platform.ts';
import { setUpWine, wine } from './set-up.ts';
import { APP_DATA, whyNoWine } from './wine.ts';

const PATIENT = { timeout: 60_000, interval: 100 };

const screen = new Screen();
let relay: BrowserRelay;

setUpWine(
  async () => {
    await screen.start();
    relay = await startBrowserRelay((path) => wine.linuxPath(path));
    return () => {
      relay.close();
      screen.dispose();
    };
  },
  whyNoWine() ?? (canShowWindows ? undefined : 'needs a virtual display'),
);

/**
 * Starts a separate Windows process on the virtual display for one test. It is also ended when the
 * test fails. Some tests dispose of it earlier themselves, so `dispose` has to bear a second call.
 */
async function startPlatform(): Promise<WindowsPlatform> {
  const windows = await WindowsPlatform.start(wine, { DISPLAY: screen.display });
  onTestFinished(() => windows.dispose());
  return windows;
}

test('the tray icon opens the closed window, asks before a shutdown, and 退出 in its menu quits', async () => {
  await installApplication(wine);
  const env = { DISPLAY: screen.display, BROWSER_RELAY_PORT: String(relay.port) };
  const { page, findPage, exited } = await startApplication(wine, APP_DATA, env);
  // Without a desktop environment, Wine shows the tray as a window.
  const tray = await vi.waitUntil(() => screen.xdotool('search --name ^Wine.System.Tray$').catch(() => ''), PATIENT);
  // The coordinates count from the tray window's corner. Button 1 is the left one and 3 the right
  // one.
  const click = (button: number, x: number, y: number) =>
    screen.xdotool(`mousemove --window ${tray.trim()} ${x} ${y} click ${button}`);

  // A second process beside the application. It reaches the application's tray only through window
  // messages, just as the real taskbar would.
  const windows = await startPlatform();
  await simulateTaskbar(windows);
  // Closing the window quits until the application knows that its icon is shown.
  await expect.poll(() => windows.evaluate(() => taskbar.hasIcon()), PATIENT).toBe(true);
  const mayShutDown = () => windows.evaluate(() => taskbar.mayShutDown());
  await page.evaluate(`zarn.window.noteUnsavedDocuments(['报价.docx'])`);
  await expect.poll(mayShutDown, PATIENT).toBe(false);
  // Closes only the window. The application lives on in the tray, and the unsaved document no
  // longer holds up a shutdown.
  await page.close();
  await expect.poll(mayShutDown, PATIENT).toBe(true);
  // Ended here and not at the end of the test, because the last line expects that no program is
  // left.
  windows.dispose();
  await click(1, 10, 10);
  // `findPage` deleted the port file after its first use, so the file it finds now belongs to the
  // reopened window.
  const reopened = await findPage();
  await reopened.getByRole('button', { name: '登录' }).first().waitFor();

  // The right click opens the icon's menu, and the left click after it hits 退出 at a fixed place.
  await click(3, 10, 10);
  await click(1, 30, 38);
  expect(await exited).toBe(0);
  await expect.poll(() => wine.programs(), PATIENT).toEqual([]);
});

/** What Windows' taskbar does with a tray icon, as Wine's doesn't do all of it. */
interface Taskbar {
  /** The text of the balloon that is shown. */
  balloonText(): string;
  clickBalloon(): void;
  hasIcon(): boolean;
  restart(): void;
  /** Asks as Windows does before a shutdown. */
  mayShutDown(): boolean;
}

/** The keys of the clicked notifications, and warnings. */
declare const clicks: string[];
/**
 * This and `taskbar` are globals of the Windows process, set by `showTray` and `simulateTaskbar`.
 * Use them only inside callbacks given to `evaluate`, and only after those functions have run.
 */
declare const presence: DesktopPresence;
declare const taskbar: Taskbar;

/** Lets the process act as the taskbar. */
async function simulateTaskbar(windows: WindowsPlatform): Promise<void> {
  await windows.evaluate(() => {
    const { createRequire } = process.getBuiltinModule('module');
    // The backslash at the end makes Node treat the path as a folder, so packages are looked up
    // from inside `C:\platform`.
    const koffi = createRequire('C:\\platform\\')('koffi') as typeof Koffi;
    const user32 = koffi.load('user32.dll');
    const findWindow = user32.func('intptr_t FindWindowW(str16 type, str16 title)');
    const post = user32.func('int PostMessageW(intptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)');
    // The same function is declared twice, as its last parameter is a buffer to fill here and a
    // plain number in `ask`.
    const getText = user32.func(
      'intptr_t SendMessageW(intptr_t window, uint32_t message, uintptr_t length, _Out_ uint8_t *text)',
    );
    const ask = user32.func(
      'intptr_t SendMessageW(intptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
    );
    const registerMessage = user32.func('uint32_t RegisterWindowMessageW(str16 name)');
    const changeIcon = koffi.load('shell32.dll').func('int Shell_NotifyIconW(uint32_t action, uint8_t *data)');
    // Looked up anew at each use, since the window is a different one after its process has
    // crashed and started again.
    const owner = () => findWindow('PelvoDevuTray', null) as number;
    // Builds the structure that `Shell_NotifyIconW` expects: its own size first, the owner window
    // at offset 8 and the icon's number at 16. The taskbar knows an icon by these last two, so
    // they must match what the application registered. Four bytes are enough for the window, as
    // handles fit into 32 bits and the rest stays zero.
    const icon = () => {
      const data = Buffer.alloc(976);
      data.writeUInt32LE(data.length);
      data.writeUInt32LE(owner(), 8);
      data.writeUInt32LE(1, 16);
      return data;
    };
    const commands: Taskbar = {
      balloonText() {
        const text = Buffer.alloc(512);
        // Both the limit and the result count UTF-16 units, not bytes: 256 units fill the 512
        // bytes, and the five characters of 第一个任务 take up 10.
        const length = getText(findWindow('tooltips_class32', null), 0x0d, 256, text) as number;
        return text.toString('utf16le', 0, length * 2);
      },
      // Posts the message that the icon's owner gets for a click, so that nothing has to be hit on
      // the screen.
      clickBalloon: () => void post(owner(), 0x8000, 0, 0x405),
      // Requests a change without naming anything to change. That succeeds only for an icon that
      // the taskbar has.
      hasIcon: () => changeIcon(1, icon()) !== 0,
      restart() {
        // A new taskbar knows no icons, so the old one is removed before the announcement. Windows
        // gives the registered name the same message number in every process.
        changeIcon(2, icon());
        post(owner(), registerMessage('TaskbarCreated'), 0, 0);
      },
      // Sent and not posted, because the answer is the return value.
      mayShutDown: () => ask(owner(), 0x11, 0, 0) !== 0,
    };
    Object.assign(globalThis, { taskbar: commands });
  });
}

/** Shows the tray icon, and records which notifications are clicked. */
async function showTray(windows: WindowsPlatform): Promise<void> {
  // Wine shows the root of the Linux file system as drive `Z:`, so `/a/icon.png` becomes
  // `Z:/a/icon.png`.
  const iconPath = `Z:${join(import.meta.dirname, '../../src/shell/tray-icon.png')}`;
  await windows.evaluate((platform, picture) => {
    const clicked: string[] = [];
    const shown = platform.openPresence({
      name: 'PelvoDevu',
      appId: 'com.example',
      activatorId: '{8F3B9C21-0000-0000-0000-000000000000}',
      iconPath: picture,
      dataDir: 'C:\\data',
      launch: [process.execPath],
      log: { warn: (message) => clicked.push(message) },
      onTrayClick: () => undefined,
      trayMenu: [],
      onNotificationClick: (key) => clicked.push(key),
    });
    shown.windowOpened(process.pid);
    // Functions can't leave the Windows process, so they stay there as globals for later
    // `evaluate` calls.
    Object.assign(globalThis, { clicks: clicked, presence: shown });
  }, iconPath);
  await simulateTaskbar(windows);
  await expect.poll(() => windows.evaluate(() => presence.hasTray()), PATIENT).toBe(true);
}

test('notifications are shown one after another, and a click belongs to the one that is shown', async () => {
  // Wine shows balloons only at an icon in a real tray.
  screen.launch('trayer', '--widthtype', 'request', '--align', 'right');
  const windows = await startPlatform();
  await showTray(windows);
  await windows.evaluate(() => {
    presence.notify({ title: '任务已完成', body: '第一个任务', key: 'a' });
    // Without a body, the title is the text of the balloon. This one has to wait until the first
    // has been clicked.
    presence.notify({ title: '第二个任务', key: 'b' });
  });
  const balloonText = () => windows.evaluate(() => taskbar.balloonText());
  await expect.poll(balloonText, PATIENT).toBe('第一个任务');
  await windows.evaluate(() => taskbar.clickBalloon());
  await expect.poll(balloonText, PATIENT).toBe('第二个任务');
  await windows.evaluate(() => taskbar.clickBalloon());
  await expect.poll(() => windows.evaluate(() => clicks), PATIENT).toEqual(['a', 'b']);

  // The icon's process doesn't outlive the application.
  windows.dispose();
  await expect.poll(() => wine.programs(), PATIENT).toEqual([]);
});

test('the tray icon comes back after a restart of the taskbar or a crash of its own process, but not forever', async () => {
  const windows = await startPlatform();
  await showTray(windows);
  await windows.evaluate(() => taskbar.restart());
  await expect.poll(() => windows.evaluate(() => taskbar.hasIcon()), PATIENT).toBe(true);

  // `crashes` is also the number of warnings expected so far. After the first three the icon
  // returns, which the next round awaits before it kills the helper again; after the fourth it
  // stays away.
  for (const crashes of [1, 2, 3, 4]) {
    await expect.poll(() => windows.evaluate(() => presence.hasTray()), PATIENT).toBe(true);
    const helper = wine.programs().find(({ command }) => command.includes('desktop-helper'))!;
    process.kill(helper.pid, 'SIGKILL');
    const warnings = Array.from({ length: crashes }, () => expect.stringContaining('托盘未能运行'));
    await expect.poll(() => windows.evaluate(() => clicks), PATIENT).toEqual(warnings);
  }
  expect(await windows.evaluate(() => presence.hasTray())).toBe(false);
});

test('the tray icon appears as soon as a busy taskbar accepts it', async () => {
  const windows = await startPlatform();
  await windows.evaluate(() => {
    const { createRequire } = process.getBuiltinModule('module');
    const koffi = createRequire('C:\\platform\\')('koffi') as typeof Koffi;
    const user32 = koffi.load('user32.dll');
    // Registers a window class under the taskbar's name by copying the built-in `STATIC` class and
    // replacing its size and, at offset 64, the pointer to its name. The copy brings its own
    // window procedure, so no callback into JavaScript is needed.
    const type = Buffer.alloc(80);
    const name = Buffer.from('Shell_TrayWnd\0', 'utf16le');
    user32.func('int GetClassInfoExW(intptr_t instance, str16 name, _Out_ uint8_t *type)')(0, 'STATIC', type);
    type.writeUInt32LE(type.length);
    type.writeBigUInt64LE(koffi.address(name), 64);
    user32.func('uint16_t RegisterClassExW(const uint8_t *type)')(type);
    const create = user32.func(
      'intptr_t CreateWindowExW(uint32_t extendedStyle, str16 type, str16 title, uint32_t style, int x, int y, int width, ' +
        'int height, intptr_t owner, intptr_t menu, intptr_t instance, void *parameter)',
    );
    // In front of the real taskbar, and without an answer until it has gone.
    const busy = create(8, 'Shell_TrayWnd', null, 0x80000000, 0, 0, 0, 0, 0, 0, 0, null) as number;
    const destroy = user32.func('int DestroyWindow(intptr_t window)');
    // The timer runs on after this call has returned, so `showTray` begins while the window is
    // there. Its wait of 60 seconds reaches well past these 10. Only the thread that created a
    // window can destroy it.
    setTimeout(() => destroy(busy), 10_000);
  });
  await showTray(windows);
});

test('file dialogs open in front of the window, with the keyboard focus', async () => {
  const folder = 'C:\\工作 1';
  await mkdir(wine.linuxPath(folder));
  for (const name of ['a.txt', 'b.txt']) await writeFile(wine.linuxPath(`${folder}\\${name}`), '');
  const windows = await startPlatform();
  // Notepad provides the window that the dialogs belong to; they get its process id.
  const pid = await windows.evaluate(() => process.getBuiltinModule('child_process').spawn('notepad.exe').pid!);
  const waitForFocus = (title: string) =>
    vi.waitUntil(
      async () => (await screen.xdotool('getactivewindow getwindowname').catch(() => '')).includes(title),
      PATIENT,
    );
  /** Types into the dialog without clicking it. Its text field may not be ready at once. */
  async function answer<Chosen>(dialog: Promise<Chosen>, title: string, text: string): Promise<Chosen> {
    let isOpen = true;
    void dialog.finally(() => (isOpen = false));
    await waitForFocus(title);
    while (isOpen) {
      // Selects what an earlier round has typed, so that a repeated attempt replaces the text and
      // doesn't add to it.
      await screen.xdotool('key ctrl+a');
      // The text is an argument of its own, as it can contain spaces and quotes.
      await screen.run('xdotool', 'type', text);
      await screen.xdotool('key Return');
      await delay(500);
    }
    return dialog;
  }
  await waitForFocus('Notepad');

  const directory = windows.evaluate((platform, process) => platform.selectDirectory(undefined, process), pid);
  expect(await answer(directory, 'Select Folder', 'C:\\users')).toBe('C:\\users');

  const selectFiles = () =>
    windows.evaluate((platform, start) => platform.selectFiles(start.folder, start.pid), { folder, pid });
  // Only bare names are typed below, so full paths in the result show that the dialog opened in
  // `folder`.
  const paths = ['a.txt', 'b.txt'].map((name) => `${folder}\\${name}`);
  expect(await answer(selectFiles(), 'Open', '"a.txt" "b.txt"')).toEqual(paths);

  const cancelled = selectFiles();
  await waitForFocus('Open');
  await screen.xdotool('key Escape');
  // Cancelling isn't an error: it gives an empty list.
  expect(await cancelled).toEqual([]);
});
