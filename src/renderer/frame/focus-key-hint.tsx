import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { FOCUS_KEY_HINT } from '../ui/focus-key.ts';
import styles from './focus-key-hint.module.css';

const usesTab = (target: EventTarget | null): target is Element =>
  target instanceof Element && target.ariaLabel?.endsWith(FOCUS_KEY_HINT) === true;

/** Shows keyboard users how to leave a field that uses Tab itself. Screen readers know it from the field's name. */
export function FocusKeyHint() {
  const [pane, setPane] = useState<Element | null>();

  useEffect(() => {
    const listening = new AbortController();
    let isByKey = false;
    function follow({ target }: FocusEvent): void {
      setPane(isByKey && usesTab(target) ? target.closest('[role="tabpanel"], [role="dialog"]') : undefined);
    }
    function followPointer(): void {
      isByKey = false;
      setPane(undefined);
    }
    const { signal } = listening;
    // After a click into the field, what is typed there doesn't bring the focus, also if the window gets it back.
    addEventListener('keydown', ({ target }) => (isByKey = !usesTab(target)), { capture: true, signal });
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
