/** With Ctrl: print, save, source, open, history, downloads, new window or tab, bookmarks, find, reload and zoom. */
const CTRL_KEYS = new Set('p s u o h j n t d f g r l e k + = - _ 0'.split(' '));
/** With Ctrl+Shift: developer tools, bookmarks, tab search, profiles and clearing data. */
const CTRL_SHIFT_KEYS = new Set(['i', 'c', 'b', 'a', 'm', 'delete']);
const FUNCTION_KEYS = new Set(['f1', 'f3', 'f5', 'f7', 'f12']);

function isBrowserShortcut({ key, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean {
  const name = String(key).toLowerCase();
  if (FUNCTION_KEYS.has(name)) return true;
  // AltGr is reported as Ctrl+Alt on Windows, and types a character.
  return ctrlKey && !altKey && (CTRL_KEYS.has(name) || (shiftKey && CTRL_SHIFT_KEYS.has(name)));
}

/** Hides the browser's context menu and shortcuts. The page's own handlers still get the events. */
export function suppressBrowserDefaults(): void {
  addEventListener('contextmenu', cancelAfterHandlers, true);
  addEventListener('keydown', (event) => isBrowserShortcut(event) && cancelAfterHandlers(event), true);
}

/** Editors and menus ignore a cancelled event, so it is cancelled at the end of its way, wherever that is. */
function cancelAfterHandlers(event: Event): void {
  const done = new AbortController();
  const cancelIfLast = ({ currentTarget }: Event) => {
    if (event.cancelBubble || currentTarget === window) event.preventDefault();
  };
  for (const target of event.composedPath()) {
    for (const capture of [true, false]) {
      target.addEventListener(event.type, cancelIfLast, { capture, signal: done.signal });
    }
  }
  setTimeout(() => done.abort());
}
