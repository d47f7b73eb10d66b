import { windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  MessageBoxW: 'int32_t (intptr_t window, str16 text, str16 title, uint32_t type)',
});
const ICON_ERROR = 0x10;
const SET_FOREGROUND = 0x10000;

/** Returns when the user has closed the message. */
export function showError(title: string, text: string): void {
  user32.MessageBoxW(0, text, title, ICON_ERROR | SET_FOREGROUND);
}
