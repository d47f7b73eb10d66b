export const TITLE_LENGTH = 40;

/** The title that a task has until it gets an automatic one: the start of its first message. */
export function initialTaskTitle(text: string): string {
  return Array.from(
    text
      .trim()
      .replace(/\s+/g, ' ')
      .slice(0, TITLE_LENGTH * 2),
  )
    .slice(0, TITLE_LENGTH)
    .join('');
}

export function sanitizeDisplayTitle(title: string): string {
  return title.replace(/[\s\p{Cc}]+/gu, ' ').trim();
}
