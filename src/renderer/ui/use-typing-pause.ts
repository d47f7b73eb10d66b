import { useEffect, useRef, useState } from 'react';

const PAUSE_MS = 500;

/**
 * For a dialog that opens by itself: returns true once it is wanted and the user isn't typing. The next keys would go to
 * the dialog and not to their text, and Enter or a space would answer it unread.
 */
export function useTypingPause(isWanted: boolean): boolean {
  const lastKeyAt = useRef(-Infinity);
  const [hasPaused, setPaused] = useState(false);
  useEffect(() => {
    const noteKey = () => void (lastKeyAt.current = performance.now());
    addEventListener('keydown', noteKey, true);
    return () => removeEventListener('keydown', noteKey, true);
  }, []);
  useEffect(() => {
    if (!isWanted) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    function check(): void {
      const missingMs = lastKeyAt.current + PAUSE_MS - performance.now();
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
