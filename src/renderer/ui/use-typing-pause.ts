import { useEffect, useRef, useState } from 'react';
import { delay } from '#shared/lib/async';

const PAUSE_MS = 500;

/** Follows the user's typing until the signal aborts. Returns a function that resolves once they have paused. */
export function watchTyping(signal: AbortSignal): () => Promise<void> {
  let lastKeyAt = -Infinity;
  /** Where an input method waits for the user's choice. Taking the focus would leave its letters in the text. */
  let composedField: EventTarget | null | undefined;
  function noteKey(event: Event): void {
    lastKeyAt = performance.now();
    // A composition that the program has cut off has no end. Any later key or text tells that it is over.
    const isComposing = 'isComposing' in event ? event.isComposing : event.type === 'compositionstart';
    composedField = isComposing ? event.target : undefined;
  }
  for (const type of ['keydown', 'input', 'compositionstart', 'compositionend'])
    addEventListener(type, noteKey, { capture: true, signal });
  const missingMs = () =>
    composedField === document.activeElement ? PAUSE_MS : lastKeyAt + PAUSE_MS - performance.now();
  return async () => {
    // If the window was busy, keys may still be waiting, which come before the end of any delay.
    do await delay(Math.max(0, missingMs()));
    while (missingMs() > 0);
  };
}

/**
 * For a dialog that opens by itself: returns true once it is wanted and the user isn't typing. The next keys would go to
 * the dialog and not to their text, and Enter or a space would answer it unread.
 */
export function useTypingPause(isWanted: boolean): boolean {
  const waitForPause = useRef(() => Promise.resolve());
  const [hasPaused, setPaused] = useState(false);
  useEffect(() => {
    const watching = new AbortController();
    waitForPause.current = watchTyping(watching.signal);
    return () => watching.abort();
  }, []);
  useEffect(() => {
    if (!isWanted) return undefined;
    let isCurrent = true;
    void waitForPause.current().then(() => isCurrent && setPaused(true));
    return () => {
      isCurrent = false;
      setPaused(false);
    };
  }, [isWanted]);
  return isWanted && hasPaused;
}
