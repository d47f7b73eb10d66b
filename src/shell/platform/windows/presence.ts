/*
 * Keeps one helper process for the tray icon, notifications and window flashing, and talks to it
 * in lines. Commands go to its stdin as one JSON object per line. Its stdout answers with `ready`
 * once the tray is up, and other lines go to `handlePresenceEvent`. The first `windowOpened`
 * starts the process; commands sent before that are dropped, except the shutdown setting, which is
 * remembered.
 */
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createInterface } from 'node:readline';
import { errorMessage } from '#shared/lib/errors';
import { type DesktopPresence, type PresenceOptions, handlePresenceEvent } from '../presence.ts';
import { brandIcoPath } from './brand-icon.ts';
import { quoteArguments, withoutConsole } from './command-line.ts';
import type { TrayCommand } from './helper/protocol.ts';
import { ensureWindowsNotifyIdentity } from './notify-identity.ts';
import { startHelper } from './start-helper.ts';

/** Bounds the restarts of a helper process that keeps crashing. */
const MAX_RESTARTS = 3;

export const NO_PRESENCE: DesktopPresence = {
  hasTray: async () => false,
  windowOpened() {},
  notify() {},
  clearNotifications() {},
  flashWindow() {},
  askBeforeShutdown() {},
  dispose() {},
};

/** One helper process shows the tray icon and notifications. It starts after the window, so as not to delay it. */
export function openPresence(options: PresenceOptions, appDataDir: string): DesktopPresence {
  // Not awaited, so a failed registration costs a log line and doesn't hold up the window.
  ensureWindowsNotifyIdentity(options, appDataDir).catch((error: unknown) => {
    options.log.warn(`[notify] 系统未登记应用的通知身份: ${errorMessage(error)}`);
  });
  let hasTray = false;
  let restarts = 0;
  let asksBeforeShutdown = false;
  let helper: ChildProcessWithoutNullStreams | undefined;

  function start(): void {
    const { name, appId, dataDir, iconPath, launch, trayMenu, log } = options;
    const command = quoteArguments(withoutConsole(launch));
    const menu = trayMenu.map(({ label }) => label);
    const failed = (reason: string) => log.warn(`[notify] 托盘未能运行: ${reason}`);
    let started: ChildProcessWithoutNullStreams;
    try {
      started = startHelper({ tray: { name, appId, icon: brandIcoPath(dataDir), command, picture: iconPath, menu } });
    } catch (error) {
      return failed(errorMessage(error));
    }
    helper = started;
    // A new process knows nothing of earlier commands, so the setting is repeated after each
    // start. `send` writes to `helper`, which must be assigned first.
    send({ askBeforeShutdown: asksBeforeShutdown });
    started.on('error', (error) => failed(error.message));
    started.on('exit', (code) => {
      // Read before the reset, because only a helper that had reported `ready` is restarted.
      const hadTray = hasTray;
      hasTray = false;
      // `dispose` has ended stdin, so this exit was asked for.
      if (started.stdin.writableEnded) return;
      failed(`辅助进程已退出（代码 ${code}）`);
      // Otherwise the user couldn't get back to a closed window, or learn that a task waits for them.
      if (!hadTray || restarts === MAX_RESTARTS) return;
      // Never reset: after three restarts, the fourth exit is final.
      restarts += 1;
      start();
    });
    createInterface(started.stdout).on('line', (line) => {
      if (line === 'ready') hasTray = true;
      else handlePresenceEvent(line, options);
    });
    createInterface(started.stderr).on('line', (line) => log.warn(`[notify] ${line}`));
  }

  const send = (command: TrayCommand) => void helper?.stdin.write(`${JSON.stringify(command)}\n`);
  return {
    hasTray: async () => hasTray,
    windowOpened(pid) {
      // If starting throws the first time, `helper` stays undefined and the next window tries
      // again.
      if (!helper) start();
      send({ identify: pid });
    },
    notify: (notification) => send({ notify: notification }),
    clearNotifications: () => send({ clear: true }),
    flashWindow: (pid) => send({ flash: pid }),
    askBeforeShutdown(isOn) {
      asksBeforeShutdown = isOn;
      send({ askBeforeShutdown: isOn });
    },
    dispose: () => void helper?.stdin.end(),
  };
}
