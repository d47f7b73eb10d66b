/** With Ctrl: print, save page, view source, open file, history and downloads. */
const BROWSER_SHORTCUT_KEYS = new Set(['p', 's', 'u', 'o', 'h', 'j']);

/** Hides the browser's context menu and shortcuts. Listens while events bubble, so the page's handlers run first. */
export function suppressBrowserDefaults(): void {
  addEventListener('contextmenu', (event) => event.preventDefault());
  addEventListener('keydown', (event) => {
    // AltGr is reported as Ctrl+Alt on Windows, and types a character.
    if (event.ctrlKey && !event.altKey && BROWSER_SHORTCUT_KEYS.has(event.key.toLowerCase())) event.preventDefault();
  });
}
