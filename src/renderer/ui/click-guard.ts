import { useEffect, useState } from 'react';

/**
 * New content ignores clicks for this long, since they were aimed at whatever was there before: by a hand that goes from
 * Enter to the mouse, or that clicks again because nothing seems to happen.
 */
export const CLICK_GUARD_MS = 1000;

/** Returns whether the content has only just appeared. Pass a text that identifies it. */
export function useClickGuard(content: string): boolean {
  const [settled, setSettled] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(setSettled, CLICK_GUARD_MS, content);
    return () => {
      clearTimeout(timer);
      // The same content may be back before the other one has settled.
      setSettled(undefined);
    };
  }, [content]);
  return settled !== content;
}
