import { useLayoutEffect } from 'react';

const PAUSE_MS = 500;

/**
 * For a dialog that opens by itself, perhaps while the user is typing: until they pause, Enter and the space bar don't
 * press its button, which would close the dialog unread.
 */
export function useTypedKeysIgnored(isOpen: boolean): void {
  useLayoutEffect(() => {
    if (!isOpen) return undefined;
    const listening = new AbortController();
    let lastKeyAt = performance.now();
    const ignoreTyped = (event: KeyboardEvent) => {
      const isTyping = performance.now() - lastKeyAt < PAUSE_MS;
      lastKeyAt = performance.now();
      if (!isTyping) listening.abort();
      else if (event.key === 'Enter' || event.key === ' ') event.preventDefault();
    };
    addEventListener('keydown', ignoreTyped, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, [isOpen]);
}
