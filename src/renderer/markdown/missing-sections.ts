import { useEffect, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/** The sections from one index up to another. */
interface Range {
  from: number;
  to: number;
}

/** How many sections at either end of a text are rendered at once. They fill any window. */
const FIRST_RENDERED = 2;
const NONE: Range = { from: 0, to: 0 };

const completions = new Set<() => void>();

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
    const complete = () => setMissing(NONE);
    completions.add(complete);
    return () => void completions.delete(complete);
  }, [isWhole]);

  return missing;
}

/** Renders all missing sections now, also those of lists within them. */
export function completeSections(): void {
  while (completions.size > 0) {
    flushSync(() => {
      for (const complete of completions) complete();
    });
  }
}
