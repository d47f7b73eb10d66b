import { decodeXmlText } from '../files/xml-text.ts';
import type { EditorElement, TextLayout } from './model.ts';

/** One pass turns "&amp;lt;" into "&lt;". */
export function decodeHtmlEntities(text: string): string {
  return text.replace(/&(?:#x?[\da-f]+|[a-z]+);/gi, (entity) =>
    entity.toLowerCase() === '&nbsp;' ? ' ' : decodeXmlText(entity.toLowerCase()),
  );
}

export const normalizeLineBreaks = (text: string) => text.replace(/\r\n?/g, '\n');

export function htmlToText(html: string | undefined): string {
  const marked = (html ?? '')
    .replace(/<br\b[^<>]*>/gi, '\n')
    // A list puts its own tags between two paragraphs.
    .replace(/<\/(?:p|li|h[1-6])>(?:\s*<\/?(?:li|[ou]l)\b[^<>]*>)*\s*<(?:p|li|h[1-6])\b[^<>]*>/gi, '\n')
    .replace(/<[^<>]*>/g, '');
  const lines = normalizeLineBreaks(decodeHtmlEntities(marked)).split('\n');
  return lines
    .map((line) => line.replace(/^[ \t]+|[ \t]+$/g, ''))
    .join('\n')
    .replace(/^\n+|\n+$/g, '');
}

/** The record that holds the text of a text box or a shape. */
export function textLayoutOf(element: EditorElement): TextLayout | undefined {
  return element.type === 'text' ? element : element.type === 'shape' ? element.text : undefined;
}

export function elementText(element: EditorElement): string {
  if (element.type !== 'table') return htmlToText(textLayoutOf(element)?.content);
  return element.data?.map((row) => row.map(({ text }) => text ?? '').join('\t')).join('\n') ?? '';
}

/** Either an old paragraph that stays as it is, or a line to be written in the format of an old paragraph. */
export type AlignedParagraph = { kept: number } | { line: string; template: number };

/** Plain text drops the blanks around a line, but not the wide spaces that indent Chinese text. */
const comparable = (line: string) =>
  line
    .replaceAll('\t', '    ')
    .replaceAll('\u00a0', ' ')
    .replace(/^ +| +$/g, '');

/** Finds the old paragraphs, each given as its lines, that a new text still contains. `old` must not be empty. */
export function alignParagraphs(old: string[][], text: string): AlignedParagraph[] {
  const lines = text.replaceAll('\r', '').split('\n');
  const isBlank = (index: number) => old[index]!.every((line) => !comparable(line));
  const standsAt = (index: number, at: number, limit: number) =>
    at >= 0 &&
    at + old[index]!.length <= limit &&
    old[index]!.every((line, step) => comparable(line) === comparable(lines[at + step]!));

  // The paragraphs from `first` up to `last` become the lines from `at` up to `end`.
  let [first, last, at, end] = [0, old.length, 0, lines.length];
  // Plain text has no blank lines at its ends, so blank paragraphs there are no deletions.
  if (old.some((_, index) => !isBlank(index))) {
    while (comparable(lines[0]!) && isBlank(first)) first += 1;
    while (comparable(lines.at(-1)!) && isBlank(last - 1)) last -= 1;
  }
  const [firstUsed, lastUsed] = [first, last - 1];
  while (first < last && standsAt(first, at, end)) at += old[first++]!.length;
  while (first < last && end - old[last - 1]!.length >= at && standsAt(last - 1, end - old[last - 1]!.length, end)) {
    end -= old[--last]!.length;
  }

  const keep = (from: number, to: number) => Array.from({ length: to - from }, (_, step) => ({ kept: from + step }));
  const aligned: AlignedParagraph[] = keep(0, first);
  const returns = (index: number) =>
    !isBlank(index) && lines.some((_, line) => line > at && standsAt(index, line, end));
  for (let next = first; at < end;) {
    const kept = old.findIndex(
      (_, index) => index >= next && index < last && (index === next || !isBlank(index)) && standsAt(index, at, end),
    );
    if (kept >= 0) {
      aligned.push({ kept });
      at += old[kept]!.length;
      next = kept + 1;
      continue;
    }
    // The line replaces the next old paragraph, or else is inserted after the previous one.
    const template = next < last && !returns(next) ? next++ : Math.min(lastUsed, Math.max(firstUsed, next - 1));
    aligned.push({ line: lines[at++]!, template });
  }
  return [...aligned, ...keep(last, old.length)];
}
