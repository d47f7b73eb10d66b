import { windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  ShutdownBlockReasonCreate: 'int32_t (intptr_t window, str16 reason)',
  ShutdownBlockReasonDestroy: 'int32_t (intptr_t window)',
});
const kernel32 = windowsLibrary('kernel32.dll', {
  SetProcessShutdownParameters: 'int32_t (uint32_t level, uint32_t flags)',
});
/** The highest level for applications. */
const FIRST = 0x3ff;

/** Lets this process hear of the end of the session before the others, such as the browser, which exits at once. */
export function hearOfSessionEndFirst(): void {
  kernel32.SetProcessShutdownParameters(FIRST, 0);
}

/**
 * Sets what Windows shows to the user if the window refuses the end of the session. Without a reason, it doesn't ask an
 * invisible window.
 */
export function setShutdownBlockReason(window: number, reason: string | undefined): void {
  if (reason) user32.ShutdownBlockReasonCreate(window, reason);
  else user32.ShutdownBlockReasonDestroy(window);
}
