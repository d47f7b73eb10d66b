export const MASK = '\0';

/**
 * Masks the marks of headings, bold text and inline code, and the line under the head of a table. The line breaks of
 * the text are already spaces. The length stays the same, so that positions in the text hold.
 */
export function maskMarkdownMarks(text: string): string {
  const mask = (marks: string) => MASK.repeat(marks.length);
  return text
    .replace(/\|(?: ?:?-{2,}:? ?\|)+ /g, mask)
    .replace(/(?<=^|…|\s)#{2,6}\s(?=\S)/g, mask)
    .replace(/(\*\*|`)(?=\S)(.+?)(?<=\S)\1/g, (_, marks: string, inner: string) => mask(marks) + inner + mask(marks));
}
