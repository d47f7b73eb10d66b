import { useEffect, useEffectEvent } from 'react';
import { shortcutKey } from '#shared/lib/shortcut-key';

/** While a tab is shown, Ctrl+W closes it instead of the window. A shell deletes a word with it. */
export function useCloseKey(close: (() => void) | undefined): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const isClose = event.ctrlKey && !event.shiftKey && !event.altKey && shortcutKey(event) === 'w';
    if (!isClose || !close || document.activeElement!.closest('[role="dialog"], [data-own-shortcuts]')) return;
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat) close();
  });
  useEffect(() => {
    // The editors would take the key.
    addEventListener('keydown', onKeyDown, true);
    return () => removeEventListener('keydown', onKeyDown, true);
  }, []);
}
