import { join } from 'node:path';
import {
  APP_DISPLAY_NAME,
  APP_USER_MODEL_ID,
  TOAST_ACTIVATOR_CLSID,
  type Log,
  type UserArea,
  auditShellCrash,
} from '#core/base';
import { type AreaHandlers, IPC } from '#shared/bridge/contract';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type Instance, type Platform, type Shell, type ShellOptions, openShell } from '#shell';
import { sweepLegacyBrowserTabPartitions } from '../embedded/legacy-partitions.ts';
import { createPartitionStore } from '../embedded/partition-store.ts';
import { TaskNotifications } from '../notifications/task-notifications.ts';
import { FileDialogs, type SystemDialogs } from './file-dialogs.ts';
import { MainWindow } from './main-window.ts';
import { UiPrefs } from './ui-prefs.ts';
import { UnsavedDocuments } from './unsaved-documents.ts';

export interface DesktopDeps extends Pick<ShellOptions, 'headless' | 'debugPort' | 'proxy'> {
  appDir: string;
  dataDir: string;
  /** The program and its arguments that launch the application. */
  launch: string[];
  platform: Platform;
  instance: Instance;
  log: Log;
}

export interface Desktop {
  shell: Shell;
  window: MainWindow;
  handlers: AreaHandlers<'window'>;
  userAreas: UserArea[];
  /** To be used in place of the platform's, which may be missing. */
  dialogs: SystemDialogs;
  showSignIn(url: string, callback: string, signal: AbortSignal): Promise<string | null>;
  prefs: UiPrefs;
  notifications: TaskNotifications;
  requestQuit(): void;
  /** For the user, who has decided about unsaved changes. */
  quit(): void;
  /** Settles when the user quits, or closes the window while there is no tray icon. */
  closed: Promise<void>;
  dispose(): Promise<void>;
}

/** Opens the window and sets up the tray icon and notifications. */
export async function openDesktop(deps: DesktopDeps): Promise<Desktop> {
  const { appDir, dataDir, platform, log, headless } = deps;
  const prefs = new UiPrefs(dataDir, log);
  const saved = await prefs.getWindowState();
  const picker = new FileDialogs({
    platform,
    log,
    windowPid: () => shell.windowPid,
    showPicker: (request) => shell.broadcast(IPC.window.pickRequested, request),
  });
  const dialogs = { selectDirectory: picker.selectDirectory, selectFiles: picker.selectFiles };
  /** Tells the user why the window that they have asked for isn't there. */
  const reportFailure = (error: unknown) => {
    if (errorCode(error) !== 'WINDOW_FAILED') return;
    log.warn(`[window] ${errorMessage(error)}`);
    if (!headless) platform.showError(APP_DISPLAY_NAME, errorMessage(error)).catch(() => undefined);
  };
  let dockState: { kept?: string; forReopened?: string } = {};
  let bounds = () => saved?.bounds;
  const shell: Shell = await openShell({
    ...deps,
    platform: { ...platform, ...dialogs },
    pageDir: join(appDir, 'renderer'),
    pageScript: join(appDir, 'page/zarn.js'),
    profileDir: join(dataDir, 'browser'),
    bounds: () => bounds(),
    outlivesWindow: () => presence.hasTray(),
    onReopened() {
      // A reload gets nothing, because a tab may be what crashed the page.
      dockState.forReopened = dockState.kept;
      void window.onReopened();
      void onOpened();
    },
    onShowFailed: reportFailure,
    embedded: {
      profileDir: join(dataDir, 'embedded-browser'),
      store: createPartitionStore(join(dataDir, 'embedded-sites'), { platform, log }),
    },
    onCrash: (crash) => auditShellCrash(log, crash),
  });
  void sweepLegacyBrowserTabPartitions(join(dataDir, 'Partitions'), log);
  const window = new MainWindow({
    window: shell.window,
    prefs,
    saved,
    titleBarHeight: platform.titleBarHeight,
    log,
    onMaximizeChanged: (isMaximized) => shell.broadcast(IPC.window.maximizeChanged, isMaximized),
  });
  bounds = () => window.normalBounds;
  const documents = new UnsavedDocuments(log);
  let hasUnsavedChanges = false;
  shell.onPageGone(() => {
    picker.cancelPick();
    hasUnsavedChanges = false;
    presence.askBeforeShutdown(false);
  });

  let requestQuit = () => {};
  const quitRequested = new Promise<void>((resolve) => {
    requestQuit = resolve;
  });
  // A click can also arrive just after the window has closed.
  const show = (fragment?: string) => void shell.show(fragment).catch(reportFailure);
  const focusMainWindow = () => show();
  const quitFromTray = () => {
    if (!hasUnsavedChanges) return requestQuit();
    show();
    shell.broadcast(IPC.window.quitRequested, null);
  };
  const presence = platform.openPresence({
    ...deps,
    name: APP_DISPLAY_NAME,
    appId: APP_USER_MODEL_ID,
    activatorId: TOAST_ACTIVATOR_CLSID,
    iconPath: join(appDir, 'tray-icon.png'),
    onTrayClick: focusMainWindow,
    trayMenu: [
      { label: `打开 ${APP_DISPLAY_NAME}`, choose: focusMainWindow },
      { label: '退出', choose: quitFromTray },
    ],
    onNotificationClick(conversationId) {
      shell.broadcast(IPC.chat.openRequested, conversationId);
      show(`#/chat/${encodeURIComponent(conversationId)}`);
    },
  });

  const onOpened = async () => {
    // Fails if the window doesn't open, which the shell reports.
    await shell.window.getPlacement().catch(() => undefined);
    if (shell.windowPid) presence.windowOpened(shell.windowPid);
  };
  void onOpened();
  const notifications = new TaskNotifications({ presence, window: shell.window, windowPid: () => shell.windowPid });

  return {
    shell,
    window,
    handlers: {
      ...window.handlers,
      async prepareCloseGuard() {
        // Nobody could answer the question in a window that isn't shown.
        if (headless || (await presence.hasTray())) return false;
        await shell.window.allowCloseGuard();
        return true;
      },
      async setUnsavedChanges(hasUnsaved) {
        hasUnsavedChanges = hasUnsaved;
        if (hasUnsaved) await shell.window.allowCloseGuard();
      },
      noteUnsavedDocuments(names) {
        documents.note(names);
        presence.askBeforeShutdown(names.length > 0);
      },
      takeLostDocuments: () => documents.takeLost(),
      allowLocalFonts: () => shell.window.allowLocalFonts(),
      paste: () => shell.window.paste(),
      finishPick: (id, paths) => picker.finishPick(id, paths),
      keepDockState: (json) => void (dockState.kept = json),
      takeDockState() {
        const json = dockState.forReopened ?? null;
        dockState.forReopened = undefined;
        return json;
      },
    },
    userAreas: [
      {
        // The window may be closed, and open again for another user.
        leave: async () => void (dockState = {}),
      },
      documents,
    ],
    dialogs,
    showSignIn: (url, callback, signal) => shell.showSignIn(url, callback, signal, (popup) => window.coverWith(popup)),
    prefs,
    notifications,
    requestQuit,
    quit() {
      documents.note([]);
      requestQuit();
    },
    closed: Promise.race([shell.closed, quitRequested]),
    async dispose() {
      void notifications.leave();
      presence.dispose();
      window.dispose();
      await Promise.all([prefs.close(), documents.close()]);
      await shell.dispose();
    },
  };
}
