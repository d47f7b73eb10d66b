import { useEffect, useRef, useState } from 'react';

const PAUSE_MS = 500;

/**
 * For a dialog that opens by itself: returns true once it is wanted and the user isn't typing. The next keys would go to
 * the dialog and not to their text, and Enter or a space would answer it unread.
 */
export function useTypingPause(isWanted: boolean): boolean {
  const lastKeyAt = useRef(-Infinity);
  /** Where an input method waits for the user's choice. Opening a dialog would leave its letters in the text. */
  const composedField = useRef<EventTarget>(undefined);
  const [hasPaused, setPaused] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    function noteKey({ type, target }: Event): void {
      lastKeyAt.current = performance.now();
      if (type !== 'keydown') composedField.current = type === 'compositionstart' ? target! : undefined;
    }
    for (const type of ['keydown', 'compositionstart', 'compositionend'])
      addEventListener(type, noteKey, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, []);
  useEffect(() => {
    if (!isWanted) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    function check(): void {
      const isComposing = composedField.current === document.activeElement;
      const missingMs = isComposing ? PAUSE_MS : lastKeyAt.current + PAUSE_MS - performance.now();
      if (missingMs > 0) timer = setTimeout(check, missingMs);
      else setPaused(true);
    }
    check();
    return () => {
      clearTimeout(timer);
      setPaused(false);
    };
  }, [isWanted]);
  return isWanted && hasPaused;
}
