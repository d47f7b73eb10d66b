import { join } from 'node:path';
import { APP_DISPLAY_NAME, APP_USER_MODEL_ID, TOAST_ACTIVATOR_CLSID, type Log, auditShellCrash } from '#core/base';
import { IPC } from '#shared/bridge/contract';
import { type Instance, type Platform, type Shell, type ShellOptions, openShell } from '#shell';
import { createPartitionStore } from '../embedded/partition-store.ts';
import { TaskNotifications } from '../notifications/task-notifications.ts';
import { MainWindow } from './main-window.ts';
import { UiPrefs } from './ui-prefs.ts';

export interface DesktopDeps extends Pick<ShellOptions, 'headless' | 'debugPort' | 'proxy'> {
  appDir: string;
  dataDir: string;
  /** The executable and script that launch the application. */
  launch: string[];
  platform: Platform;
  instance: Instance;
  log: Log;
}

export interface Desktop {
  shell: Shell;
  window: MainWindow;
  prefs: UiPrefs;
  notifications: TaskNotifications;
  requestQuit(): void;
  /** Settles when the user closes the window or quits. */
  closed: Promise<void>;
  dispose(): Promise<void>;
}

/** Opens the window and sets up the tray icon and notifications. */
export async function openDesktop(deps: DesktopDeps): Promise<Desktop> {
  const { appDir, dataDir, launch, platform, instance, log, headless, debugPort, proxy } = deps;
  const prefs = new UiPrefs(dataDir);
  const saved = await prefs.getWindowState();
  const shell = await openShell({
    platform,
    instance,
    log,
    pageDir: join(appDir, 'renderer'),
    pageScript: join(appDir, 'page/zarn.js'),
    profileDir: join(dataDir, 'browser'),
    bounds: saved?.bounds,
    headless,
    proxy,
    debugPort,
    embedded: {
      profileDir: join(dataDir, 'embedded-browser'),
      store: createPartitionStore(join(dataDir, 'embedded-sites'), { platform, log }),
    },
    onCrash: (crash) => auditShellCrash(log, crash),
  });
  const window = new MainWindow({
    window: shell.window,
    prefs,
    saved,
    log,
    onMaximizeChanged: (isMaximized) => shell.broadcast(IPC.window.maximizeChanged, isMaximized),
  });

  let requestQuit = () => {};
  const quitRequested = new Promise<void>((resolve) => {
    requestQuit = resolve;
  });
  // A click can arrive just after the window has closed.
  const focusMainWindow = () => void shell.window.focus().catch(() => undefined);
  const presence = platform.openPresence({
    name: APP_DISPLAY_NAME,
    appId: APP_USER_MODEL_ID,
    activatorId: TOAST_ACTIVATOR_CLSID,
    iconPath: join(appDir, 'tray-icon.png'),
    dataDir,
    launch,
    log,
    onTrayClick: focusMainWindow,
    trayMenu: [
      { label: `打开 ${APP_DISPLAY_NAME}`, choose: focusMainWindow },
      { label: '退出', choose: requestQuit },
    ],
    onNotificationClick(conversationId) {
      shell.broadcast(IPC.chat.openRequested, conversationId);
      focusMainWindow();
    },
  });

  return {
    shell,
    window,
    prefs,
    notifications: new TaskNotifications({ presence, window: shell.window, windowPid: shell.windowPid }),
    requestQuit,
    closed: Promise.race([shell.closed, quitRequested]),
    async dispose() {
      presence.dispose();
      await window.dispose();
      await shell.dispose();
    },
  };
}
