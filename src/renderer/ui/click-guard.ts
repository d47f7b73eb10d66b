import { useEffect, useState } from 'react';

/** New content ignores clicks for this long, since they were aimed at whatever was there before. */
const CLICK_GUARD_MS = 400;

/** Returns whether the content has only just appeared. Pass a text that identifies it. */
export function useClickGuard(content: string, guardMs = CLICK_GUARD_MS): boolean {
  const [settled, setSettled] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(setSettled, guardMs, content);
    return () => {
      clearTimeout(timer);
      // The same content may be back before the other one has settled.
      setSettled(undefined);
    };
  }, [content, guardMs]);
  return settled !== content;
}
