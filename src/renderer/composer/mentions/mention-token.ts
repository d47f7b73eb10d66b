import type { EditorState } from '@codemirror/state';
import { CHIP_CHARACTER } from '../editor/chips.ts';

const MENTION_QUERY_MAX_LENGTH = 64;

/** The "@query" or "/query" that ends at the caret. */
export interface MentionToken {
  trigger: '@' | '/';
  query: string;
  from: number;
  to: number;
}

export function getMentionContextAtCaret({ doc, selection }: EditorState): MentionToken | undefined {
  const { empty, head } = selection.main;
  if (!empty) return undefined;
  const before = doc.sliceString(Math.max(doc.lineAt(head).from, head - 2 * MENTION_QUERY_MAX_LENGTH), head);
  const found = parseMentionToken(before) ?? matchExplicitSkillCommand(before);
  if (!found || found.query.length > MENTION_QUERY_MAX_LENGTH || found.query.includes(CHIP_CHARACTER)) return undefined;
  return { trigger: found.trigger, query: found.query, from: head - found.length, to: head };
}

type Found = Pick<MentionToken, 'trigger' | 'query'> & { length: number };

function parseMentionToken(before: string): Found | undefined {
  const token = before.split(/\s/).at(-1)!;
  const trigger = token[0];
  if (trigger !== '@' && trigger !== '/') return undefined;
  return { trigger, query: /^\/skill$/i.test(token) ? '' : token.slice(1), length: token.length };
}

function matchExplicitSkillCommand(before: string): Found | undefined {
  const match = /(?<=^|\s)\/skill\s+(\S*)$/i.exec(before);
  return match ? { trigger: '/', query: match[1]!, length: match[0].length } : undefined;
}

export function isSameMentionToken(a: MentionToken | undefined, b: MentionToken): boolean {
  return a?.from === b.from && a.trigger === b.trigger;
}
