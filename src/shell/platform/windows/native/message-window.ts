import { loadKoffi, windowsLibrary } from './library.ts';

const user32 = windowsLibrary(
  'user32.dll',
  {
    SetThreadDpiAwarenessContext: 'intptr_t (intptr_t context)',
    RegisterClassExW: 'uint16_t (const WindowClass *type)',
    CreateWindowExW:
      'intptr_t (uint32_t extendedStyle, str16 type, str16 title, uint32_t style, int32_t x, int32_t y, int32_t width, ' +
      'int32_t height, intptr_t owner, intptr_t menu, intptr_t instance, void *parameter)',
    DefWindowProcW: 'intptr_t (intptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
    RegisterWindowMessageW: 'uint32_t (str16 name)',
    GetMessageW: 'int32_t (_Out_ uint8_t *message, intptr_t window, uint32_t first, uint32_t last)',
    DispatchMessageW: 'intptr_t (const uint8_t *message)',
    PostMessageW: 'int32_t (intptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
    PostQuitMessage: 'void (int32_t code)',
    SetTimer: 'uintptr_t (intptr_t window, uintptr_t id, uint32_t delayMs, void *callback)',
    KillTimer: 'int32_t (intptr_t window, uintptr_t id)',
  },
  {
    WindowClass: {
      size: 'uint32_t',
      style: 'uint32_t',
      procedure: 'void *',
      classBytes: 'int32_t',
      windowBytes: 'int32_t',
      instance: 'intptr_t',
      icon: 'intptr_t',
      cursor: 'intptr_t',
      background: 'intptr_t',
      menuName: 'str16',
      name: 'str16',
      smallIcon: 'intptr_t',
    },
  },
);

const MESSAGE_BYTES = 48;
const POPUP = 0x80000000;
const PER_MONITOR_V2 = -4;

/** Messages of Windows, and our own from 0x8000. */
export const [CLOSE, SESSION_ENDS, TIMER, TRAY, INPUT] = [0x10, 0x11, 0x113, 0x8000, 0x8001];
/** Sent to all windows when the taskbar has started, also after a crash. It has lost all icons. */
export const taskbarCreated = () => user32.RegisterWindowMessageW('TaskbarCreated') as number;

/** Otherwise Windows scales up this thread's menus and dialogs, which blurs them. Call before the first window. */
export function disableScaling(): void {
  user32.SetThreadDpiAwarenessContext(PER_MONITOR_V2);
}

/** What to do for each message, and its reply if that isn't 0. Windows handles the others. */
export type MessageHandlers = Record<number, (wParam: number, lParam: number) => number | void>;

/** Creates an invisible window, which receives messages during `runMessages`, and returns its handle. */
export function createMessageWindow(
  name: string,
  title: string,
  handlers: MessageHandlers,
  onError: (error: unknown) => void,
): number {
  const koffi = loadKoffi();
  const receive = (window: number, message: number, wParam: number, lParam: number): number => {
    const handle = handlers[message];
    if (!handle) return user32.DefWindowProcW(window, message, wParam, lParam) as number;
    try {
      return handle(wParam, lParam) ?? 0;
    } catch (error) {
      onError(error);
      return 0;
    }
  };
  const type = koffi.proto('intptr_t (intptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)');
  const procedure = koffi.register(receive, koffi.pointer(type));
  const { RegisterClassExW } = user32;
  RegisterClassExW({ size: koffi.sizeof('WindowClass'), procedure, name });
  const window = user32.CreateWindowExW(0, name, title, POPUP, 0, 0, 0, 0, 0, 0, 0, null) as number;
  if (!window) throw new Error('这台电脑不能显示窗口');
  return window;
}

/** Handles messages until `endMessages`. */
export function runMessages(): void {
  const message = Buffer.alloc(MESSAGE_BYTES);
  while ((user32.GetMessageW(message, 0, 0, 0) as number) > 0) user32.DispatchMessageW(message);
}

export function endMessages(): void {
  user32.PostQuitMessage(0);
}

/** May be called on any thread. */
export function postMessage(window: number, message: number): void {
  user32.PostMessageW(window, message, 0, 0);
}

/** Makes the window receive `TIMER` with the timer's id repeatedly. Replaces the last timer with that id. */
export function setTimer(window: number, id: number, delayMs: number): void {
  user32.SetTimer(window, id, delayMs, null);
}

export function stopTimer(window: number, id: number): void {
  user32.KillTimer(window, id);
}
