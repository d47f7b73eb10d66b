import { ComObject, checkResult, guid } from './com.ts';
import { loadKoffi, windowsLibrary } from './library.ts';
import { APP_MODEL, PROPERTY_STORE, WINDOW_TEXT, commitProperties, setProperty } from './property-store.ts';

const shell32 = windowsLibrary('shell32.dll', {
  SHGetPropertyStoreForWindow: 'int32_t (intptr_t window, const uint8_t *interfaceId, _Out_ void **store)',
});
const user32 = windowsLibrary(
  'user32.dll',
  { FlashWindowEx: 'int32_t (const FlashInfo *info)' },
  { FlashInfo: { size: 'uint32_t', window: 'intptr_t', flags: 'uint32_t', count: 'uint32_t', timeoutMs: 'uint32_t' } },
);

const [BUTTON, UNTIL_FOREGROUND] = [2, 12];

/** What the taskbar shows for a window, and starts if the user pins it. */
export interface WindowIdentity {
  appId: string;
  name: string;
  /** An icon file. */
  icon: string;
  /** A command line. */
  command: string;
}

/** Makes the taskbar treat a window, which may be another program's, as this application's. */
export function setWindowIdentity(window: number, { appId, name, icon, command }: WindowIdentity): void {
  const store = ComObject.receive((object) =>
    checkResult(shell32.SHGetPropertyStoreForWindow(window, guid(PROPERTY_STORE), object) as number),
  );
  setProperty(store, WINDOW_TEXT, [APP_MODEL, 2, command]);
  setProperty(store, WINDOW_TEXT, [APP_MODEL, 3, `${icon},0`]);
  setProperty(store, WINDOW_TEXT, [APP_MODEL, 4, name]);
  setProperty(store, WINDOW_TEXT, [APP_MODEL, 5, appId]);
  commitProperties(store);
  store.release();
}

/** Flashes the window's taskbar button until the window is in the foreground. */
export function flashButton(window: number): void {
  user32.FlashWindowEx({ size: loadKoffi().sizeof('FlashInfo'), window, flags: BUTTON | UNTIL_FOREGROUND });
}
