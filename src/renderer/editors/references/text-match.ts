/** Drops the differences in white space that a text picks up on its way through a prompt and a command line. */
export function normalizeForCompare(text: string): string {
  return text.replaceAll('\u200b', '').replace(/\s+/g, ' ').trim();
}

/** Any text matches if none is expected. */
export function textMatches(current: string, expected: string | undefined): boolean {
  return expected === undefined || normalizeForCompare(current) === normalizeForCompare(expected);
}
