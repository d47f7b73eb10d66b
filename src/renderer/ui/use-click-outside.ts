import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/**
 * Closes a popup on a press outside it, on Escape and when the window is resized. Returns the ref for its root.
 * Elements that match `insideSelector` count as part of the popup.
 */
export function useClickOutside<T extends HTMLElement>(
  isOpen: boolean,
  onClose: () => void,
  insideSelector?: string,
): RefObject<T | null> {
  const root = useRef<T>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    if (!isOpen) return undefined;
    const listening = new AbortController();
    const options = { signal: listening.signal };
    const isInside = (target: EventTarget | null) =>
      target instanceof Element &&
      (root.current?.contains(target) || (insideSelector && target.closest(insideSelector)));
    document.addEventListener('mousedown', ({ target }) => !isInside(target) && close(), options);
    document.addEventListener(
      'keydown',
      ({ key, isComposing }) => key === 'Escape' && !isComposing && close(),
      options,
    );
    window.addEventListener('resize', () => close(), options);
    return () => listening.abort();
  }, [isOpen, insideSelector]);

  return root;
}
