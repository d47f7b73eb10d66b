import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { errorMessage } from '#shared/lib/errors';
import { type DesktopPresence, type PresenceOptions, handlePresenceEvent } from '../presence.ts';
import { ensureWindowsNotifyIdentity } from './notify-identity.ts';
import { encodedPowershellArgs } from './powershell.ts';
import { presenceScript, toastXml } from './presence-script.ts';

export const NO_PRESENCE: DesktopPresence = { hasTray: async () => false, notify() {}, flashWindow() {}, dispose() {} };

export function openPresence(options: PresenceOptions, appDataDir: string): DesktopPresence {
  const { log } = options;
  ensureWindowsNotifyIdentity(options, appDataDir).catch((error: unknown) => {
    log.warn(`[notify] 系统未登记应用的通知身份: ${errorMessage(error)}`);
  });
  const reportFailure = (error: unknown) => log.warn(`[notify] 托盘未能启动: ${errorMessage(error)}`);
  try {
    return startHelper(options, reportFailure);
  } catch (error) {
    // `spawn` throws if a policy or a virus scanner blocks PowerShell.
    reportFailure(error);
    return NO_PRESENCE;
  }
}

/** One PowerShell helper handles the tray and notifications for the lifetime of the application. */
function startHelper(options: PresenceOptions, onError: (error: unknown) => void): DesktopPresence {
  // Stops PowerShell from consuming the script's stdin.
  const args = ['-InputFormat', 'None', ...encodedPowershellArgs(presenceScript(options))];
  const script = spawn('powershell.exe', args, { stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true });
  script.on('error', onError);
  script.stdin.on('error', () => undefined);
  let hasTray = false;
  script.on('close', () => (hasTray = false));
  createInterface(script.stdout).on('line', (line) => {
    if (line === 'ready') hasTray = true;
    else handlePresenceEvent(line, options);
  });
  createInterface(script.stderr).on('line', (line) => options.log.warn(`[notify] ${line}`));

  const send = (command: { toast: string } | { flash: number }) =>
    void script.stdin.write(`${JSON.stringify(command)}\n`);
  return {
    hasTray: async () => hasTray,
    notify: (notification) => send({ toast: toastXml(notification) }),
    flashWindow: (pid) => send({ flash: pid }),
    dispose: () => void script.stdin.end(),
  };
}
