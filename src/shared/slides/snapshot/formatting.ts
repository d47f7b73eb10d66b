import { alignParagraphs, decodeHtmlEntities } from '../text.ts';

/** A paragraph of the editor's rich text. Each run has a key for its formatting, and the paragraph's is part of it. */
export interface FormattedParagraph {
  lines: string[];
  runs: { format: string; length: number }[];
}

const TOKEN = /<(\/?)([a-z][a-z\d]*)([^<>]*)>|([^<]+)/gi;
const PARAGRAPH = /^(?:p|h[1-6])$/;

export function readFormatting(html = ''): FormattedParagraph[] {
  const paragraphs: FormattedParagraph[] = [];
  const open: string[] = [];
  const begin = () => paragraphs[paragraphs.push({ lines: [''], runs: [] }) - 1]!;
  for (const [, isEnd, tag = '', attributes = '', raw] of html.matchAll(TOKEN)) {
    const name = tag.toLowerCase();
    if (raw !== undefined) {
      const { lines, runs } = paragraphs.at(-1) ?? begin();
      const text = decodeHtmlEntities(raw);
      lines[lines.length - 1] += text;
      // Blanks are not counted, because plain text drops those around a line.
      const { length } = text.replace(/\s/g, '');
      const format = open.toSorted().join('|');
      if (runs.at(-1)?.format === format) runs.at(-1)!.length += length;
      else if (length > 0) runs.push({ format, length });
    } else if (name === 'br') (paragraphs.at(-1) ?? begin()).lines.push('');
    else if (isEnd) open.pop();
    else {
      open.push(name + attributes.trim());
      if (PARAGRAPH.test(name)) begin();
    }
  }
  return paragraphs;
}

/** Whether the user formatted something, beyond typing or deleting in the formats that were there. */
export function hasFormatChange(before: FormattedParagraph[], after: FormattedParagraph[]): boolean {
  if (!before.some(({ runs }) => runs.length > 0)) {
    return new Set(after.flatMap(({ runs }) => runs.map(({ format }) => format))).size > 1;
  }
  const owners = after.flatMap((paragraph) => paragraph.lines.map(() => paragraph));
  const aligned = alignParagraphs(
    before.map(({ lines }) => lines),
    after.flatMap(({ lines }) => lines).join('\n'),
  );
  const kept = new Set(aligned.flatMap((entry) => ('kept' in entry ? entry.kept : [])));
  let at = 0;
  return aligned.some((entry) => {
    if ('line' in entry) {
      // Joining two paragraphs brings the formats of both into one.
      const sources = before.filter(({ runs }, index) => index === entry.template || !kept.has(index) || !runs.length);
      const isTemplateBlank = before[entry.template]!.runs.length === 0;
      const known = (isTemplateBlank ? before : sources).flatMap(({ runs }) => runs.map(({ format }) => format));
      return owners[at++]?.runs.some(({ format }) => !known.includes(format));
    }
    const { lines, runs } = before[entry.kept]!;
    const now = owners[at];
    // A blank paragraph at either end is kept even if the editor no longer has it.
    if (runs.length === 0 && now?.runs.length) return false;
    at += lines.length;
    return now?.lines.length === lines.length && JSON.stringify(now.runs) !== JSON.stringify(runs);
  });
}
