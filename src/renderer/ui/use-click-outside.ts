import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/** Closes a popup on a press outside it, on Escape and when the window is resized. Returns the ref for its root. */
export function useClickOutside<T extends HTMLElement>(isOpen: boolean, onClose: () => void): RefObject<T | null> {
  const root = useRef<T>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    if (!isOpen) return undefined;
    const listening = new AbortController();
    const options = { signal: listening.signal };
    document.addEventListener('mousedown', ({ target }) => !root.current?.contains(target as Node) && close(), options);
    document.addEventListener(
      'keydown',
      ({ key, isComposing }) => key === 'Escape' && !isComposing && close(),
      options,
    );
    window.addEventListener('resize', () => close(), options);
    return () => listening.abort();
  }, [isOpen]);

  return root;
}
