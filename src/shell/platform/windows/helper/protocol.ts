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
export type TrayCommand = { notify: DesktopNotification } | { flash: number } | { identify: number };

/** What the helper's process is for, as JSON in its first argument. */
export type HelperTask = { tray: TrayOptions } | { dialog: FileDialogOptions & { windowPid?: number } };
