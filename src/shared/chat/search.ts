import { raisedText } from '../lib/raised-text.ts';

export const SEARCH_QUERY_MAX_LENGTH = 200;

/** What may stand between two digits of a number. */
const THOUSANDS_SEPARATOR = String.raw`(?:,(?=\d{3}(?!\d)))?`;

/**
 * Where answers have a space that people leave out, as in "65 万元", "UAT 测试" and "iPhone 15". Not in "A4" and "5G", which
 * would be found in "a 4-day trip" and "15 guests".
 */
const SPACED = /(?<=\p{Lo})(?=[a-z\d])|(?<=[a-z])(?=\p{Lo})|(?<=[a-z]{2})(?=\d)|(?<=\d)(?=\p{Lo}|[a-z]{2})/iu;

/** What Chinese keyboards and office programs write in place of these. */
const OTHER_SIGNS: Record<string, string> = { '"': '“”', "'": '‘’', '-': '−' };

/** Returns a pattern for a character in any form, so that "CO2" finds "CO₂", and "ABC" finds "ＡＢＣ". */
export function anyForm(sign: string): string {
  const usual = sign.normalize('NFKC').replace('−', '-');
  const forms = new Set([sign]);
  if (/^[!-~]$/.test(usual)) {
    const wide = String.fromCharCode(usual.charCodeAt(0) + 0xfee0);
    for (const form of [usual, wide, raisedText(usual, 'sup'), raisedText(usual, 'sub')]) forms.add(form);
    for (const form of OTHER_SIGNS[usual] ?? '') forms.add(form);
  }
  const source = [...forms].join('').replace(/[\\^$.*+?()[\]{}|-]/g, '\\$&');
  return forms.size > 1 ? `[${source}]` : source;
}

/** Returns a pattern for each word of a query. It finds the texts that match them all. */
export function wordPatterns(query: string): RegExp[] {
  return query
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => {
      const source = word
        .split(SPACED)
        .map((run) =>
          run.replace(/\d{4,}|./gsu, (part) => {
            return [...part].map(anyForm).join(/^\d/.test(part) ? THOUSANDS_SEPARATOR : '');
          }),
        )
        .join(' ?');
      // Lower-casing would copy every text, and it shifts the positions after letters such as "İ".
      return new RegExp(source, word.toLowerCase() === word.toUpperCase() ? '' : 'i');
    });
}

export interface ChatSearchWarmRequest {
  requestId: string;
  conversationIds: string[];
  limit?: number;
  /** Only for the log. */
  clientRevision?: string;
}

export interface ChatSearchRequest extends ChatSearchWarmRequest {
  query: string;
  offset?: number;
}

export interface ChatSearchHit {
  conversationId: string;
  messageId: string;
  role: 'user' | 'assistant';
  createdAt: number;
  snippet: string;
  /** The match's position in the snippet, in UTF-16 code units. */
  matchStart: number;
  matchLength: number;
}

export interface ChatSearchResult {
  /** One page, newest first. */
  hits: ChatSearchHit[];
  total: number;
  nextOffset: number | null;
  failedConversationIds: string[];
  cancelled: boolean;
}

export interface ChatSearchProgress {
  requestId: string;
  /** The hits since the previous batch, unsorted. */
  hits: ChatSearchHit[];
  scannedConversations: number;
  totalConversations: number;
  foundHits: number;
}

interface WarmCounts {
  requestId: string;
  warmedConversations: number;
  totalConversations: number;
}

export type ChatSearchWarmResult = WarmCounts & { cancelled: boolean };
export type ChatSearchWarmProgress = WarmCounts & { done: boolean };

/** The core and the window sort alike, so that the hits shown during a scan keep their order when it ends. */
export function compareSearchHits(a: ChatSearchHit, b: ChatSearchHit): number {
  return (
    b.createdAt - a.createdAt ||
    a.conversationId.localeCompare(b.conversationId) ||
    a.messageId.localeCompare(b.messageId)
  );
}
