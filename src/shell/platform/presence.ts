export interface PresenceOptions {
  /** The application's display name. */
  name: string;
  /** The id by which the system identifies the application. */
  appId: string;
  /** The COM class that receives notification clicks on Windows. */
  activatorId: string;
  /** A PNG file. */
  iconPath: string;
  dataDir: string;
  /** The program and arguments that start the application. */
  launch: string[];
  log: { warn(message: string): void };
  onTrayClick(): void;
  trayMenu: { label: string; choose(): void }[];
  /** Called with the key of the notification that was clicked. */
  onNotificationClick(key: string): void;
}

export interface DesktopNotification {
  title: string;
  body?: string;
  /** Passed to `onNotificationClick`. */
  key: string;
}

/** What the system shows as the reason when it asks before it shuts down. */
export const UNSAVED_CHANGES = '有没保存的修改';

/** The tray icon, notifications and taskbar flashing. Features that the desktop lacks do nothing. */
export interface DesktopPresence {
  /** Whether the tray icon is really shown, so that the user can get back to a closed window. Never rejects. */
  hasTray(): Promise<boolean>;
  /** Call whenever the window has opened, with the id of its process. */
  windowOpened(pid: number): void;
  notify(notification: DesktopNotification): void;
  /** Takes back the notifications that are still on the screen. */
  clearNotifications(): void;
  /** Flashes the taskbar button of the process's window until it is focused. */
  flashWindow(pid: number): void;
  /** While on, the system asks the user before it shuts down or signs them out. */
  askBeforeShutdown(isOn: boolean): void;
  dispose(): void;
}

/** Dispatches a line from the tray helper: "tray", "menu 1" or "notification KEY". */
export function handlePresenceEvent(line: string, options: PresenceOptions): void {
  const [, event, detail = ''] = /^(\w+) ?(.*)$/.exec(line) ?? [];
  if (event === 'tray') options.onTrayClick();
  else if (event === 'menu') options.trayMenu[Number(detail)]?.choose();
  else if (event === 'notification') options.onNotificationClick(detail);
}
