import { raisedText } from '../lib/raised-text.ts';

export const SEARCH_QUERY_MAX_LENGTH = 200;

const THOUSANDS_SEPARATOR = String.raw`,(?=\d{3}(?!\d))`;
/** Telephone and account numbers are also written in groups. */
const GROUP_SEPARATOR = String.raw`[ \u2011-]`;
const GROUPED_DIGITS = 10;

/**
 * Where answers have a space that people leave out, as in "65 万元", "UAT 测试" and "iPhone 15". Not in "A4" and "5G", which
 * would be found in "a 4-day trip" and "15 guests".
 */
const SPACED = /(?<=\p{Lo})(?=[a-z\d])|(?<=[a-z])(?=\p{Lo})|(?<=[a-z]{2})(?=\d)|(?<=\d)(?=\p{Lo}|[a-z]{2})/iu;

/** In the TeX of "CO₂" and "10⁻⁹". */
const RAISING_MARKS = '[_^{}]*';

/** Signs that keyboards, office programs and models write for each other, each row with the usual one first. */
const ALIKE_SIGNS = ['"“”', "'‘’", '-‐‑–—−', '¥￥'];

/** Returns a pattern for a character in any form, so that "CO2" finds "CO₂", and "ABC" finds "ＡＢＣ". */
export function anyForm(sign: string): string {
  const plain = sign.normalize('NFKC');
  const alike = ALIKE_SIGNS.find((signs) => signs.includes(plain)) ?? '';
  const usual = alike.charAt(0) || plain;
  const forms = new Set([sign, ...alike]);
  if (/^[!-~]$/.test(usual)) {
    const wide = String.fromCharCode(usual.charCodeAt(0) + 0xfee0);
    for (const form of [usual, wide, raisedText(usual, 'sup'), raisedText(usual, 'sub')]) forms.add(form);
  }
  const source = [...forms].join('').replace(/[\\^$.*+?()[\]{}|-]/g, '\\$&');
  return forms.size > 1 ? `[${source}]` : source;
}

/** Returns a pattern for each word of a query. It finds the texts that match them all. */
export function wordPatterns(query: string): RegExp[] {
  return query
    .replace(new RegExp(`(?<=\\d)${THOUSANDS_SEPARATOR}`, 'g'), '')
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => {
      const marks = /\d/.test(word.normalize('NFKC')) ? RAISING_MARKS : '';
      const source = word
        .split(SPACED)
        .map((run) =>
          run.replace(/\d{4,}|./gsu, (part, at: number) => {
            const isLong = part.length >= GROUPED_DIGITS;
            const separator = isLong ? `${THOUSANDS_SEPARATOR}|${GROUP_SEPARATOR}` : THOUSANDS_SEPARATOR;
            return (at > 0 ? marks : '') + [...part].map(anyForm).join(`(?:${separator})?`);
          }),
        )
        .join(`${marks} ?`);
      // Lower-casing would copy every text, and it shifts the positions after letters such as "İ".
      return new RegExp(source, word.toLowerCase() === word.toUpperCase() ? '' : 'i');
    });
}

interface Named {
  name: string;
  project?: string;
}

/** Returns what has all words of the query in its name, and then what needs its project's name. */
export function findNamed<T>(items: Iterable<T>, query: string, describe: (item: T) => Named): T[] {
  // Names from a Mac have accents as separate characters.
  const words = wordPatterns(query.normalize());
  const byName: T[] = [];
  const byProject: T[] = [];
  for (const item of items) {
    const { name, project } = describe(item);
    const shown = name.normalize();
    const others = words.filter((word) => !word.test(shown));
    if (others.length === 0) byName.push(item);
    else if (project && others.every((word) => word.test(project.normalize()))) byProject.push(item);
  }
  return [...byName, ...byProject];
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
  /** Whether the words stand together, as in the query. */
  isWhole: boolean;
}

export interface ChatSearchResult {
  /** One page, in the order of `compareSearchHits`. */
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

/**
 * Puts those with the whole query first, and then the newest. The core and the window sort alike, so that the hits shown
 * during a scan keep their order when it ends.
 */
export function compareSearchHits(a: ChatSearchHit, b: ChatSearchHit): number {
  return (
    Number(b.isWhole) - Number(a.isWhole) ||
    b.createdAt - a.createdAt ||
    a.conversationId.localeCompare(b.conversationId) ||
    a.messageId.localeCompare(b.messageId)
  );
}
