import { shareForeground } from './foreground.ts';
import { windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  CreateWindowExW:
    'intptr_t (uint32_t extendedStyle, str16 type, str16 title, uint32_t style, int32_t x, int32_t y, int32_t width, ' +
    'int32_t height, intptr_t owner, intptr_t menu, intptr_t instance, void *parameter)',
  GetWindowRect: 'int32_t (intptr_t window, _Out_ int32_t *edges)',
  ShowWindow: 'int32_t (intptr_t window, int32_t command)',
  SetForegroundWindow: 'int32_t (intptr_t window)',
});

const POPUP = 0x80000000;
const TOPMOST = 8;
const HIDE = 0;

/**
 * Creates an invisible window whose dialogs open with the keyboard focus and stay in front of another program's window,
 * or of all windows if that is 0. A dialog that belonged to the other window itself would disable it, for good if this
 * process died.
 */
export function createDialogOwner(window: number): number {
  const edges = [0, 0, 0, 0];
  if (window) user32.GetWindowRect(window, edges);
  const [left, top, right, bottom] = edges as [number, number, number, number];
  const size = [right - left, bottom - top] as const;
  const style = window ? 0 : TOPMOST;
  const owner = user32.CreateWindowExW(style, 'STATIC', '', POPUP, left, top, ...size, window, 0, 0, null) as number;
  // Windows hides the first window that a process shows if the process was started without a console window.
  user32.ShowWindow(owner, HIDE);
  shareForeground();
  user32.SetForegroundWindow(owner);
  return owner;
}
