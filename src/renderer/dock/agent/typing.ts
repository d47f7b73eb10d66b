/** After this long without a key, the user counts as having stopped typing. */
const TYPING_PAUSE_MS = 5000;

let lastKeyAt = -Infinity;

function noteKey({ target }: KeyboardEvent): void {
  if (!(target instanceof HTMLElement)) return;
  // The sheet grid's editable elements can lie outside the application's root.
  const isInPane = target.closest('[role="tabpanel"]') || (target.isContentEditable && !target.closest('#root'));
  if (isInPane) lastKeyAt = performance.now();
}

export function watchTyping(): void {
  document.addEventListener('keydown', noteKey, true);
}

/** Whether the user is typing in a pane, so that another tab, slide or cell would get the rest of the text. */
export const isTypingInPane = () => performance.now() - lastKeyAt <= TYPING_PAUSE_MS;
