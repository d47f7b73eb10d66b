import { DISABLE_AUTO_FOCUS_KEY } from '@univerjs/preset-sheets-core';
import { IContextService } from '@univerjs/presets';
import type { GridParts } from './create-grid.ts';

/**
 * The grid takes the focus whenever its selection or content changes. That is needed while the user works in it, but
 * the agent's writes must not interrupt a message being typed. Returns a function that stops watching.
 */
export function watchFocus({ services }: GridParts, container: HTMLElement, onSaveKey: () => void): () => void {
  const stop = new AbortController();
  const listening = { capture: true, signal: stop.signal };
  const application = container.closest('body > *');
  let isInGrid = false;

  function follow({ target }: Event): void {
    // The invisible fields that take the grid's keys stay in the document on every page, and Tab would never leave them.
    for (const field of document.querySelectorAll<HTMLElement>('[data-u-comp="editor"]')) field.tabIndex = -1;
    // The grid's menus and the input of its formula bar lie outside the application's root.
    if (!application?.contains(target as Node)) return;
    isInGrid = container.contains(target as Node);
    services.get(IContextService).setContextValue(DISABLE_AUTO_FOCUS_KEY, !isInGrid);
  }

  // Keys typed into the grid's inputs never reach our React handlers.
  function saveOnShortcut(event: KeyboardEvent): void {
    const isSave =
      (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && event.key.toLowerCase() === 's';
    if (!isSave || !isInGrid || !container.checkVisibility()) return;
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat) onSaveKey();
  }

  document.addEventListener('pointerdown', follow, listening);
  document.addEventListener('focusin', follow, listening);
  document.addEventListener('keydown', saveOnShortcut, listening);
  return () => stop.abort();
}
