/** Moves the focus out of `field`, within its dialog if it is in one. */
export function focusNextControl(field: HTMLElement, step: 1 | -1): void {
  const scope = field.closest('[role="dialog"]') ?? document;
  const controls = [
    ...scope.querySelectorAll<HTMLElement>('a[href], button, input, textarea, [tabindex], [contenteditable]'),
  ];
  const reachable = controls.filter(
    (control) =>
      control.tabIndex >= 0 &&
      !control.matches(':disabled, [inert] *, [data-base-ui-focus-guard]') &&
      control.checkVisibility({ visibilityProperty: true }),
  );
  reachable.at((reachable.indexOf(field) + step) % reachable.length)?.focus();
}
