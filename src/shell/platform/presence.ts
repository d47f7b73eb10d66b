export interface PresenceOptions {
  /** How the application calls itself towards the user. */
  name: string;
  /** How the system knows it. */
  appId: string;
  /** The class through which the system reports clicks on notifications. */
  activatorId: string;
  /** A picture in PNG. */
  iconPath: string;
  dataDir: string;
  /** What starts the application: a program and its arguments. */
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
  /** Comes back with the click. */
  key: string;
}

/** What the desktop shows of the application beside its window. Where a desktop can't, nothing is shown. */
export interface DesktopPresence {
  notify(notification: DesktopNotification): void;
  /** Lets the task bar's button of a process's window flash until the user comes to it. */
  flashWindow(pid: number): void;
  dispose(): void;
}

/** Takes what the program behind the icon reports: "tray", "menu 1" or "notification KEY". */
export function hearPresence(line: string, options: PresenceOptions): void {
  const [, event, detail = ''] = /^(\w+) ?(.*)$/.exec(line) ?? [];
  if (event === 'tray') options.onTrayClick();
  else if (event === 'menu') options.trayMenu[Number(detail)]?.choose();
  else if (event === 'notification') options.onNotificationClick(detail);
}
