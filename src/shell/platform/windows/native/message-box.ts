const ICON_ERROR = 0x10;
const SET_FOREGROUND = 0x10000;

/** Resolves when the user has closed the message. */
export async function showError(title: string, text: string): Promise<void> {
  const { default: koffi } = await import('koffi');
  const messageBox = koffi
    .load('user32.dll')
    .func('int32_t MessageBoxW(intptr_t window, str16 text, str16 title, uint32_t type)');
  messageBox(0, text, title, ICON_ERROR | SET_FOREGROUND);
}
