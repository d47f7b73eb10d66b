/** Drops the differences in white space that a text picks up on its way through a prompt and a command line. */
export function normalizeForCompare(text: string): string {
  return text.replaceAll('\u200b', '').replace(/\s+/g, ' ').trim();
}

/** How much of an element's text the agent gets when the user picks it. */
export const MAX_PICK_TEXT = 4000;

/** Any text matches if none is expected. Of a long one, the agent may know only the beginning. */
export function textMatches(current: string, expected: string | undefined): boolean {
  const known = (text: string) => normalizeForCompare(text.slice(0, MAX_PICK_TEXT));
  return expected === undefined || known(current) === known(expected);
}
