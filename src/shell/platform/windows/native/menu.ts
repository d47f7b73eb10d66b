import { windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  CreatePopupMenu: 'intptr_t ()',
  AppendMenuW: 'int32_t (intptr_t menu, uint32_t flags, uintptr_t id, str16 label)',
  TrackPopupMenu:
    'int32_t (intptr_t menu, uint32_t flags, int32_t x, int32_t y, int32_t reserved, intptr_t window, void *area)',
  DestroyMenu: 'int32_t (intptr_t menu)',
  SetForegroundWindow: 'int32_t (intptr_t window)',
  PostMessageW: 'int32_t (intptr_t window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
});

const NO_MESSAGE = 0;
const [RIGHT_BUTTON, NO_COMMANDS, RETURN_CHOICE] = [0x2, 0x80, 0x100];

/** Shows a menu at a place on the screen. Returns the index of the label that the user chooses, or undefined. */
export function chooseFromMenu(window: number, labels: string[], x: number, y: number): number | undefined {
  const menu = user32.CreatePopupMenu() as number;
  labels.forEach((label, index) => user32.AppendMenuW(menu, 0, index + 1, label));
  // Otherwise the menu stays open when the user clicks elsewhere.
  user32.SetForegroundWindow(window);
  const flags = RIGHT_BUTTON | NO_COMMANDS | RETURN_CHOICE;
  const chosen = user32.TrackPopupMenu(menu, flags, x, y, 0, window, null) as number;
  // Otherwise the next menu may close at once.
  user32.PostMessageW(window, NO_MESSAGE, 0, 0);
  user32.DestroyMenu(menu);
  return chosen ? chosen - 1 : undefined;
}
