import { createContext, type RefObject, use, useLayoutEffect } from 'react';

export interface ReadingPlace {
  /** How far the reader of a file has scrolled, as a share of its height. */
  current: number;
  /** The zoom that they have chosen for a PDF. */
  zoom?: number;
}

export const ReadingPlaceContext = createContext<ReadingPlace>({ current: 0 });

/**
 * Lets a viewer begin where the former one was: a Word document that was converted to PDF is drawn by the window after a
 * change, if the next conversion takes too long.
 */
export function useReadingPlace(scroller: RefObject<HTMLElement | null>, isReady: boolean): void {
  const place = use(ReadingPlaceContext);
  useLayoutEffect(() => {
    if (!isReady) return;
    const element = scroller.current!;
    const remember = () => {
      // What was replaced by an error keeps its place.
      if (element.scrollHeight > element.clientHeight) place.current = element.scrollTop / element.scrollHeight;
    };
    // Its first call comes when the frame has been laid out. Until then, new pages may have no height.
    const observer = new ResizeObserver(() => {
      observer.disconnect();
      if (place.current > 0) element.scrollTo({ top: place.current * element.scrollHeight });
      element.addEventListener('scroll', remember, { passive: true });
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', remember);
    };
  }, [place, scroller, isReady]);
}
