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
