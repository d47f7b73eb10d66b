import { useEffect, useLayoutEffect, useState } from 'react';
import { drawWhenCopied } from '../ui/copied-parts.ts';

/** The sections from one index up to another. */
interface Range {
  from: number;
  to: number;
}

/** How many sections at either end of a text are rendered at once. They fill any window. */
const FIRST_RENDERED = 2;
const NONE: Range = { from: 0, to: 0 };

/**
 * Returns the sections that are not rendered yet. Rendering a long text in one go would freeze the window, so it begins
 * with both ends, and the sections between them follow one by one.
 */
export function useMissingSections(count: number): Range {
  const [missing, setMissing] = useState<Range>({ from: FIRST_RENDERED, to: count - FIRST_RENDERED });
  const isWhole = missing.from >= missing.to;

  useEffect(() => {
    if (isWhole) return;
    const timer = setTimeout(() => setMissing({ from: missing.from + 1, to: missing.to - 1 }));
    return () => clearTimeout(timer);
  }, [missing, isWhole]);

  useLayoutEffect(() => {
    if (isWhole) return;
    return drawWhenCopied({ draw: () => setMissing(NONE) });
  }, [isWhole]);

  return missing;
}
