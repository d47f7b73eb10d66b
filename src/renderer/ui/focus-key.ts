/** Ends the name of a field that uses Tab itself, such as an editor, the terminal or an embedded page. */
export const FOCUS_KEY_HINT = '按 F6 离开';

function focusNextControl(field: Element, step: 1 | -1): void {
  const scope = field.closest('[role="dialog"]') ?? document;
  // Some of its own controls would return the focus to the field.
  const part = field.closest('[data-leave-whole]');
  const controls = [
    ...scope.querySelectorAll<HTMLElement>(
      'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]',
    ),
  ];
  const reachable = controls.filter(
    (control) =>
      control === field ||
      (control.tabIndex >= 0 &&
        !part?.contains(control) &&
        !control.matches(':disabled, [inert] *, [data-base-ui-focus-guard]') &&
        control.checkVisibility({ visibilityProperty: true })),
  );
  reachable.at((reachable.indexOf(field as HTMLElement) + step) % reachable.length)?.focus();
}

/**
 * F6 moves the focus on as Tab does, also out of a field that uses Tab itself.
 * Returns a function that stops this.
 */
export function watchFocusKey(): () => void {
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'F6' || !document.activeElement) return;
    event.preventDefault();
    event.stopPropagation();
    focusNextControl(document.activeElement, event.shiftKey ? -1 : 1);
  }
  addEventListener('keydown', onKeyDown, true);
  return () => removeEventListener('keydown', onKeyDown, true);
}
