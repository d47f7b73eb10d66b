/*
 * Collects the visible top-level windows without an owner, one for each process. EnumWindows calls
 * the visitor before it returns, so the map is complete right after the call.
 */
import { loadKoffi, windowsLibrary } from './library.ts';

const user32 = windowsLibrary('user32.dll', {
  EnumWindows: 'int32_t (void *visit, intptr_t parameter)',
  GetWindow: 'intptr_t (intptr_t window, uint32_t relation)',
  IsWindowVisible: 'int32_t (intptr_t window)',
  GetWindowThreadProcessId: 'uint32_t (intptr_t window, _Out_ uint32_t *pid)',
});
const OWNER = 4;

/**
 * Kept between calls, because koffi refuses to define a second type of the same name.
 */
let visitor: object | undefined;

/** Returns the topmost main window of each process that shows one, by process id. */
export function listMainWindows(): Map<number, number> {
  const koffi = loadKoffi();
  visitor ??= koffi.proto('int32_t VisitWindow(intptr_t window, intptr_t parameter)');
  const windows = new Map<number, number>();
  const visit = (window: number) => {
    const pid: [number] = [0];
    user32.GetWindowThreadProcessId(window, pid);
    const isMain = user32.IsWindowVisible(window) && !user32.GetWindow(window, OWNER);
    // Windows goes from the top window down, so the first one found for a process is its topmost
    // and later ones must not replace it.
    if (isMain && !windows.has(pid[0])) windows.set(pid[0], window);
    // Zero would end the enumeration.
    return 1;
  };
  user32.EnumWindows(koffi.as(visit, 'VisitWindow *'), 0);
  return windows;
}
