import type { ChatMessage } from '#shared/chat/chat';
import type { ChatSearchHit } from '#shared/chat/search';
import { cutText } from '#shared/lib/cut-text';

export interface SearchTextEntry extends Pick<ChatMessage, 'id' | 'role' | 'createdAt'> {
  text: string;
  /** Whether `text` is the Markdown of an answer that can't say the last keyword, and not yet what the user reads. */
  isMarkdown?: boolean;
  /** Characters that the Markdown doesn't have in this order. */
  lacks?: string;
}

export type MarkdownTest = (answer: SearchTextEntry) => boolean;

const SNIPPET_CONTEXT = 48;
const SNIPPET_LENGTH = 180;

/** Texts and keywords are compared without their line breaks. */
export function foldSpaces(text: string): string {
  // Single spaces are left alone, which is much faster than replacing every run.
  return text.replace(/\s{2,}|[^\S ]/g, ' ').trim();
}

/**
 * Returns a test for the Markdown of answers that may say the keyword: it has the Chinese characters and digits of the
 * keyword in their order, with marks and addresses between them.
 */
export function createMarkdownTest(keyword: string): MarkdownTest {
  const characters = keyword.match(/[\p{Lo}\p{Nd}]/gu) ?? [];
  const wanted = characters.join('');
  return (answer) => {
    // Most searches only add a character to the last one.
    if (answer.lacks && wanted.startsWith(answer.lacks)) return false;
    let at = -1;
    const mayMatch = characters.every((each) => (at = answer.text.indexOf(each, at + 1)) >= 0);
    if (!mayMatch) answer.lacks = wanted;
    return mayMatch;
  };
}

/** Returns at most one hit for each message id. */
export function findHits(conversationId: string, entries: SearchTextEntry[], keyword: string): ChatSearchHit[] {
  // What is copied from a list lacks the numbers of its items.
  const source = keyword.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll(' ', ' (?:\\d+[.)] )?');
  // Lower-casing would copy every text, and it shifts the positions after letters such as "İ".
  const pattern = new RegExp(source, keyword.toLowerCase() === keyword.toUpperCase() ? '' : 'i');
  const hits = new Map<string, ChatSearchHit>();
  for (const entry of entries) {
    const match = !entry.isMarkdown && pattern.exec(entry.text);
    if (!match || hits.has(entry.id)) continue;
    hits.set(entry.id, buildHit(conversationId, entry, match.index, match[0].length));
  }
  return [...hits.values()];
}

function buildHit(conversationId: string, entry: SearchTextEntry, position: number, length: number): ChatSearchHit {
  const { id, role, createdAt, text } = entry;
  const from = Math.max(0, position - SNIPPET_CONTEXT);
  // Not inside an emoji.
  const start = /^[\udc00-\udfff]/.test(text.charAt(from)) ? from + 1 : from;
  const end = Math.min(text.length, Math.max(start + SNIPPET_LENGTH, position + length + SNIPPET_CONTEXT));
  const lead = start > 0 ? '…' : '';
  return {
    conversationId,
    messageId: id,
    role,
    createdAt,
    snippet: lead + cutText(text.slice(start, end), end - start) + (end < text.length ? '…' : ''),
    matchStart: lead.length + position - start,
    matchLength: length,
  };
}
