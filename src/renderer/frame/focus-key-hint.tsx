import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { FOCUS_KEY_HINT } from '../ui/focus-key.ts';
import styles from './focus-key-hint.module.css';

/** Shows keyboard users how to leave a field that uses Tab itself. Screen readers know it from the field's name. */
export function FocusKeyHint() {
  const [pane, setPane] = useState<Element | null>();

  useEffect(() => {
    const listening = new AbortController();
    let isByKey = false;
    function follow({ target }: FocusEvent): void {
      const isHinted = isByKey && target instanceof Element && target.ariaLabel?.endsWith(FOCUS_KEY_HINT);
      setPane(isHinted ? target.closest('[role="tabpanel"], [role="dialog"]') : undefined);
    }
    function followPointer(): void {
      isByKey = false;
      setPane(undefined);
    }
    const { signal } = listening;
    addEventListener('keydown', () => (isByKey = true), { capture: true, signal });
    addEventListener('pointerdown', followPointer, { capture: true, signal });
    addEventListener('focusin', follow, { signal });
    return () => listening.abort();
  }, []);

  return (
    pane &&
    createPortal(
      <p className={styles.hint} aria-hidden>
        {FOCUS_KEY_HINT}
      </p>,
      pane,
    )
  );
}
