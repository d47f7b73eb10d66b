import { windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  SendInput: 'uint32_t (uint32_t count, const uint8_t *inputs, int32_t size)',
  AllowSetForegroundWindow: 'int32_t (uint32_t pid)',
});

/** A mouse event that neither moves nor clicks. */
const NO_INPUT = Buffer.alloc(40);
const ANY_PROCESS = 0xffffffff;

/**
 * Lets every process, such as the browser, bring its window to the front until the user's next input. Windows gives that
 * right to the process that the last input came from, so this one first sends an input that does nothing.
 */
export function shareForeground(): void {
  user32.SendInput(1, NO_INPUT, NO_INPUT.length);
  user32.AllowSetForegroundWindow(ANY_PROCESS);
}
