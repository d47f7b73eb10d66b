import type { DesktopNotification } from '../../presence.ts';
import type { FileDialogOptions } from '../native/file-dialog.ts';
import type { WindowIdentity } from '../native/taskbar.ts';

export interface TrayOptions extends WindowIdentity {
  /** The tray icon's picture. */
  picture: string;
  /** The labels of its menu. */
  menu: string[];
}

/** One line of JSON on the tray process's standard input. Windows are named by the process that shows them. */
export type TrayCommand =
  | { notify: DesktopNotification }
  | { clear: true }
  | { flash: number }
  | { identify: number }
  | { askBeforeShutdown: boolean };

/** One line of JSON on standard input: the proxy script to run, and the URL to run it for. */
export interface ProxyQuestion {
  id: number;
  script: string;
  url: string;
}

/** One line of JSON on standard output. Without a proxy, the connection is direct. */
export interface ProxyAnswer {
  id: number;
  proxy?: string;
  error?: string;
}

/** What the helper's process is for, as JSON in its first argument. */
export type HelperTask =
  | { tray: TrayOptions }
  | { dialog: FileDialogOptions & { windowPid?: number } }
  | { answersProxies: true }
  | { detectsProxyScript: true };
