import { CHIP_CHARACTER } from '../editor/chip-character.ts';

const MENTION_QUERY_MAX_LENGTH = 64;
/** No mention begins earlier before the caret. */
export const MENTION_REACH = 2 * MENTION_QUERY_MAX_LENGTH;

/** The "@query" or "/query" that ends at the caret. */
export interface MentionToken {
  trigger: '@' | '/';
  query: string;
  from: number;
  to: number;
}

type Found = Pick<MentionToken, 'trigger' | 'query'> & { length: number };

/** `before` is the end of the caret's line up to the caret. */
export function parseMentionToken(before: string, caret: number): MentionToken | undefined {
  const found = matchFile(before) ?? matchSkill(before);
  if (!found || found.query.length > MENTION_QUERY_MAX_LENGTH || found.query.includes(CHIP_CHARACTER)) return undefined;
  return { trigger: found.trigger, query: found.query, from: caret - found.length, to: caret };
}

/** Chinese has no blanks between words, so only the "@" of an e-mail address or a path opens no menu. */
function matchFile(before: string): Found | undefined {
  const match = /.*(?<![\w/\\])@(\S*)$/.exec(before);
  return match ? { trigger: '@', query: match[1]!, length: match[1]!.length + 1 } : undefined;
}

/** A "/" within a word is text, as in "和/或", and a second one makes it a path. */
function matchSkill(before: string): Found | undefined {
  const match = /(?<!\S)\/(?:skill(?:\s+|$))?([^\s/]*)$/i.exec(before);
  return match ? { trigger: '/', query: match[1]!, length: match[0].length } : undefined;
}

export function isSameMentionToken(a: MentionToken | undefined, b: MentionToken): boolean {
  return a?.from === b.from && a.trigger === b.trigger;
}
