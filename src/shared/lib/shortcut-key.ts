/**
 * Returns the key that a shortcut is named after, in lower case. On a Russian keyboard, Ctrl+S types "ы". Like the
 * browser's own shortcuts, this takes the key code, which is the Latin letter on every keyboard.
 */
export function shortcutKey({ key, keyCode }: { key: string; keyCode: number }): string {
  const letter = String.fromCharCode(keyCode);
  return (/^[A-Z\d]$/.test(letter) ? letter : String(key)).toLowerCase();
}
