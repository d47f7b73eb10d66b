import { createContext, type RefObject, use, useLayoutEffect } from 'react';

/** Where the reader of a file is. It outlives the viewer. */
export class ReadingPlace {
  /** How far they have scrolled, as a share of the file's height. */
  current = 0;
  /** The zoom that they have chosen for a PDF. */
  zoom = 1;

  keepZoom(zoom: number): void {
    this.zoom = zoom;
  }
}

export const ReadingPlaceContext = createContext(new ReadingPlace());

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
