/** Makes a spreadsheet program keep a pasted cell as it is, such as "0012", "1-2" or a card number. */
export const TEXT_CELL_STYLE = "mso-number-format:'\\@'";

/** Spreadsheet programs paste this number, and not the one that the cell shows. Each has attributes of its own. */
export function setCellNumber(cell: HTMLElement, { value, format }: { value: number; format: string }): void {
  cell.setAttribute('x:num', String(value));
  cell.setAttribute('sdval', String(value));
  cell.setAttribute('sdnum', `2052;0;${format}`);
  const escaped = format.replace(/[^\w]/g, (character) => (character === '"' ? '\\0022' : `\\${character}`));
  cell.setAttribute('style', `mso-number-format:'${escaped}'`);
}

/**
 * Whether a spreadsheet program would remove leading zeros, round a card number, compute a formula, make a standard error
 * such as "(0.021)" negative, or take "1-2" for a date and the scale "1:1000" for a time.
 */
export function isChangedBySpreadsheets(text: string): boolean {
  // Payment services pad account numbers with a tab.
  return /^(0\d+|\d{12,}|\d{1,2}[-/]\d{1,2}|=.+|\(0?\.\d{3,}\)|\d+:(?![0-5]\d$)\d+)$/.test(text.trim());
}

/** `html` is what documents and mails get. Rejects with a user-facing error if copying fails. */
export async function copyTextToClipboard(text: string, html?: string): Promise<void> {
  if (!text) return;
  try {
    if (html) await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text, 'text/html': html })]);
    else await navigator.clipboard.writeText(text);
  } catch {
    if (!copyTextToClipboardSync(text)) throw new Error('复制失败');
  }
}

/** Copies what the user has selected in the page, with its formats. Works only during a user gesture. */
export async function copySelection(): Promise<void> {
  if (!document.execCommand('copy')) throw new Error('复制失败');
}

/** Fallback for when the Clipboard API is denied. Works only during a user gesture. */
function copyTextToClipboardSync(text: string): boolean {
  const before = document.activeElement;
  const field = document.createElement('textarea');
  field.value = text;
  field.style.cssText = 'position: fixed; opacity: 0; pointer-events: none';
  document.body.append(field);
  field.focus();
  field.select();
  const isCopied = document.execCommand('copy');
  field.remove();
  if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  return isCopied;
}
