/*
 * Writes text to the Windows clipboard. A short-lived window owns the clipboard during the write,
 * and nested finally blocks undo the steps in reverse order, also after an error.
 */
import { windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  CreateWindowExW:
    'intptr_t (uint32_t extendedStyle, str16 className, str16 title, uint32_t style, int32_t x, int32_t y, int32_t width, ' +
    'int32_t height, intptr_t parent, intptr_t menu, intptr_t instance, void *parameter)',
  DestroyWindow: 'int32_t (intptr_t window)',
  OpenClipboard: 'int32_t (intptr_t window)',
  EmptyClipboard: 'int32_t ()',
  SetClipboardData: 'intptr_t (uint32_t format, intptr_t data)',
  CloseClipboard: 'int32_t ()',
});
const kernel32 = windowsLibrary('kernel32.dll', {
  GlobalAlloc: 'intptr_t (uint32_t flags, size_t size)',
  GlobalLock: 'intptr_t (intptr_t memory)',
  GlobalUnlock: 'int32_t (intptr_t memory)',
  GlobalFree: 'intptr_t (intptr_t memory)',
  lstrcpyW: 'void *(intptr_t target, str16 text)',
  Sleep: 'void (uint32_t ms)',
});

const TEXT = 13;
const MOVEABLE = 2;
const MESSAGES_ONLY = -3;
const ATTEMPTS = 20;
const RETRY_MS = 50;

export function writeClipboardText(text: string): void {
  withClipboard(() => {
    // Emptying also makes this window the clipboard's owner, so it comes before the data is set.
    user32.EmptyClipboard();
    // Two bytes for each UTF-16 unit and for the closing zero: "ab" takes 6.
    const memory = kernel32.GlobalAlloc(MOVEABLE, (text.length + 1) * 2) as number;
    kernel32.lstrcpyW(kernel32.GlobalLock(memory), text);
    kernel32.GlobalUnlock(memory);
    // The clipboard owns the memory if it has taken it.
    if (user32.SetClipboardData(TEXT, memory)) return;
    // Reached only if the clipboard refused the memory, which then still belongs to this code.
    kernel32.GlobalFree(memory);
    throw new Error('无法写入剪贴板');
  });
}

function withClipboard<Result>(run: () => Result): Result {
  // Without a window of its own, a thread can't write.
  const window = user32.CreateWindowExW(0, 'Static', null, 0, 0, 0, 0, 0, MESSAGES_ONLY, 0, 0, null) as number;
  try {
    // Another program may be using the clipboard.
    for (let attempt = 1; !user32.OpenClipboard(window); attempt += 1) {
      // With 20 attempts there are 19 pauses of 50 ms, so the thread is blocked for about a second
      // before this fails.
      if (attempt === ATTEMPTS) throw new Error('剪贴板正被其他程序使用');
      kernel32.Sleep(RETRY_MS);
    }
    // Entered only once the clipboard is open, so a failed opening closes nothing.
    try {
      return run();
    } finally {
      user32.CloseClipboard();
    }
  } finally {
    user32.DestroyWindow(window);
  }
}
