/** The disabled control to which the focus returns. */
let waiting: HTMLElement | undefined;

/** The control that has the focus, or gets it back once it is enabled again. */
export const focusedControl = () => (waiting?.isConnected ? waiting : document.activeElement);

/**
 * A control that is disabled, such as a button while its action runs, loses the focus, and keys then go nowhere. This
 * returns it once the control is enabled again, unless the user has gone on meanwhile. Returns a function that stops it.
 */
export function returnFocusWhenEnabled(): () => void {
  const changes = new MutationObserver(([change]) => {
    const control = change!.target as HTMLElement;
    // The user may have scrolled away.
    if (control.matches(':enabled')) control.focus({ preventScroll: true });
  });
  function forget(): void {
    changes.disconnect();
    waiting = undefined;
  }
  const listening = new AbortController();

  function onFocusOut({ target }: FocusEvent): void {
    if (!(target instanceof HTMLElement) || !target.matches(':disabled')) return;
    // Such as a dialog, whose keys must not reach the page behind it, or slides, which the arrow keys turn.
    target.closest<HTMLElement>('[tabindex]:not(:disabled)')?.focus({ preventScroll: true });
    changes.observe(target, { attributeFilter: ['disabled'] });
    waiting = target;
  }

  // Ctrl alone silences a screen reader, and shortcuts that lead somewhere move the focus.
  const onKeyDown = ({ ctrlKey }: KeyboardEvent) => ctrlKey || forget();

  const { signal } = listening;
  addEventListener('focusout', onFocusOut, { signal });
  addEventListener('focusin', forget, { signal });
  addEventListener('pointerdown', forget, { capture: true, signal });
  addEventListener('keydown', onKeyDown, { capture: true, signal });
  return () => {
    forget();
    listening.abort();
  };
}
