import { type RefObject, useEffect } from 'react';

const SHOWN_MS = 5000;

/** Sets `data-scrolled` on the element while it scrolls and for a few seconds afterwards. */
export function useFadingScrollbar(view: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = view.current!;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = () => {
      clearTimeout(timer);
      timer = setTimeout(() => element.removeAttribute('data-scrolled'), SHOWN_MS);
      element.setAttribute('data-scrolled', '');
    };
    element.addEventListener('scroll', show, { passive: true });
    return () => {
      clearTimeout(timer);
      element.removeEventListener('scroll', show);
    };
  }, [view]);
}
