import { useCallback, useState } from 'react';

const MARGIN = '600px';

/** Whether the element that gets the ref is in view, or would be after a little scrolling. */
export function useIsNearView(): [isNear: boolean, ref: (element: Element | null) => (() => void) | undefined] {
  const [isNear, setNear] = useState(false);
  const ref = useCallback((element: Element | null) => {
    if (!element) return undefined;
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)!.isIntersecting), {
      rootMargin: MARGIN,
      scrollMargin: MARGIN,
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return [isNear, ref];
}
