import { loadIcon } from './icon.ts';
import { loadKoffi, windowsLibrary } from './library.ts';

const shell32 = windowsLibrary(
  'shell32.dll',
  {
    Shell_NotifyIconW: 'int32_t (uint32_t action, const TrayIconData *data)',
    SetCurrentProcessExplicitAppUserModelID: 'int32_t (str16 appId)',
  },
  {
    TrayIconData: {
      size: 'uint32_t',
      window: 'intptr_t',
      id: 'uint32_t',
      flags: 'uint32_t',
      message: 'uint32_t',
      icon: 'intptr_t',
      tip: 'char16_t[128]',
      state: 'uint32_t',
      stateMask: 'uint32_t',
      balloonText: 'char16_t[256]',
      version: 'uint32_t',
      balloonTitle: 'char16_t[64]',
      balloonFlags: 'uint32_t',
      guid: 'uint8_t[16]',
      balloonIcon: 'intptr_t',
    },
  },
);
const user32 = windowsLibrary('user32.dll', { GetSystemMetrics: 'int32_t (int32_t index)' });

const [ADD, CHANGE, REMOVE, SET_VERSION] = [0, 1, 2, 4];
const [HAS_MESSAGE, HAS_ICON, HAS_TIP, HAS_BALLOON, SHOW_TIP] = [0x1, 0x2, 0x4, 0x10, 0x80];
const [OWN_ICON, LARGE_ICON] = [0x4, 0x20];
/** Windows then says where the menu belongs, and reports the keyboard too. */
const VERSION = 4;
const [SMALL_ICON_WIDTH, ICON_WIDTH] = [49, 11];

/** What the user did with the icon, as the low word of its message's `lParam`. */
export const TRAY_EVENTS = {
  contextMenu: 0x7b,
  select: 0x400,
  keySelect: 0x401,
  balloonHidden: 0x403,
  balloonTimedOut: 0x404,
  balloonClicked: 0x405,
};

export interface BalloonTexts {
  title: string;
  text: string;
}

export interface TrayIconOptions {
  /** Receives `message` for each event. */
  window: number;
  message: number;
  /** The text that the mouse shows over the icon. */
  name: string;
  /** A picture file. */
  picture: string;
  /** The application that notifications are shown for. */
  appId: string;
}

export class TrayIcon {
  readonly #options: TrayIconOptions;
  readonly #icon: number;
  readonly #largeIcon: number;

  constructor(options: TrayIconOptions) {
    shell32.SetCurrentProcessExplicitAppUserModelID(options.appId);
    this.#options = options;
    this.#icon = loadIcon(options.picture, user32.GetSystemMetrics(SMALL_ICON_WIDTH) as number);
    this.#largeIcon = loadIcon(options.picture, user32.GetSystemMetrics(ICON_WIDTH) as number);
  }

  /** Returns false if there is no taskbar yet. */
  show(): boolean {
    const { message, name } = this.#options;
    const flags = HAS_MESSAGE | HAS_ICON | HAS_TIP | SHOW_TIP;
    const data = { flags, message, tip: name, icon: this.#icon };
    // A busy taskbar may have added the icon and still report a failure.
    const isShown = this.#send(ADD, data) || this.#send(CHANGE, data);
    if (isShown) this.#send(SET_VERSION, { version: VERSION });
    return isShown;
  }

  showBalloon({ title, text }: BalloonTexts): void {
    const data = { flags: HAS_BALLOON | SHOW_TIP, balloonTitle: title, balloonText: text };
    const picture = { balloonFlags: OWN_ICON | LARGE_ICON, balloonIcon: this.#largeIcon };
    // Windows refuses a picture that isn't of the size it expects, which depends on the screen.
    if (!this.#send(CHANGE, { ...data, ...picture })) this.#send(CHANGE, data);
  }

  remove(): void {
    this.#send(REMOVE, {});
  }

  #send(action: number, data: object): boolean {
    const size = loadKoffi().sizeof('TrayIconData');
    return Boolean(shell32.Shell_NotifyIconW(action, { size, window: this.#options.window, id: 1, ...data }));
  }
}
