/** Fails with a message for the user when the text could not be copied. */
export async function copyTextToClipboard(text: string): Promise<void> {
  if (!text) return;
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    if (!copyTextToClipboardSync(text)) throw new Error('复制失败');
  }
}

/** The page's own copy command: it works where the clipboard is refused, but only while the user's click is handled. */
function copyTextToClipboardSync(text: string): boolean {
  const before = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position: fixed; opacity: 0';
  document.body.append(field);
  field.select();
  const isCopied = document.execCommand('copy');
  field.remove();
  if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  return isCopied;
}
