/** Like `decodeURIComponent`, but returns a text with a malformed escape as it is. */
export function percentDecoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
