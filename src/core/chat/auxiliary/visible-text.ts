import type { ChatMessage } from '#shared/chat/chat';
import { sortMessagesKeepingRunPairs } from '#shared/chat/message-order';
import { restoreVisibleUserBlocks, restoreVisibleUserText } from '#shared/chat/user-context';
import { cutText } from '#shared/lib/cut-text';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

export interface AuxTurn {
  role: 'user' | 'assistant';
  text: string;
}

const CONTEXT_KEYS = ['timestamp', 'files', 'skillNames', 'skillName', 'skillAnchors', 'category'];
const TURN_BUDGET = { maxTurns: 8, perTurn: 400, total: 2400 };

export function extractAuxTurns(messages: readonly ChatMessage[]): AuxTurn[] {
  return sortMessagesKeepingRunPairs(messages).flatMap(({ role, blocks }) => {
    const texts = blocks.flatMap((block) => (block.type === 'text' && block.text.trim() ? block.text : []));
    const stored = texts.join('\n').trim();
    const text = role === 'user' ? restoreVisibleUserText(stored).trim() : stored;
    return text ? { role, text } : [];
  });
}

/** Keeps the newest turns that fit the budget. */
export function truncateTurns(turns: readonly AuxTurn[], { maxTurns, perTurn, total } = TURN_BUDGET): AuxTurn[] {
  const kept = turns
    .filter(({ text }) => text.trim())
    .slice(-maxTurns)
    .map(({ role, text }) => ({ role, text: text.length > perTurn ? `${cutText(text, perTurn)}…` : text }));
  while (kept.length > 1 && kept.reduce((sum, { text }) => sum + text.length, 0) > total) kept.shift();
  return kept;
}

export function describeUserPrompt(raw: string) {
  const blocks = restoreVisibleUserBlocks([{ type: 'text', text: raw }]);
  const namesOf = (type: 'category' | 'skill' | 'file') =>
    blocks.flatMap((block) => (block.type === type && block.name?.trim()) || []);
  return {
    text: stripResidualContext(restoreVisibleUserText(raw)),
    category: namesOf('category').at(0),
    skills: [...new Set(namesOf('skill'))],
    files: namesOf('file'),
  };
}

/** Removes skill prefixes and a context object that was stored without its tags. */
export function stripResidualContext(text: string): string {
  const rest = text.replace(/^(?:\s*\/skill\s+\S+)+/, '').trim();
  const end = rest.startsWith('{') ? endOfLeadingObject(rest) : 0;
  const object = fieldsOf(parseJson(rest.slice(0, end)));
  return CONTEXT_KEYS.some((key) => key in object) ? rest.slice(end).trim() : rest;
}

/** Returns 0 if the object is never closed. One scan, because the text may be megabytes of pasted JSON. */
function endOfLeadingObject(text: string): number {
  let depth = 0;
  let isInString = false;
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index];
    if (character === '"') isInString = !isInString;
    else if (isInString) index += character === '\\' ? 1 : 0;
    else if (character === '{') depth += 1;
    else if (character === '}' && --depth === 0) return index + 1;
  }
  return 0;
}

const SMALL_TALK =
  /^(?:你好|您好|嗨|哈喽|在吗|在么|谢谢|好的|继续|测试|hi|hello|hey|test|ok|(?:请|帮我|帮忙){0,2}(?:看看|看|分析|总结|处理)(?:一下|下)?(?:这个|这些)?(?:文件|附件)?|这是什么)[啊呀吧呢]?$/i;

/** Whether the query names no topic that a title could state. */
export function isTitleQueryTooVague(query: string): boolean {
  const words = query.slice(0, 200).replace(/[^\p{L}\p{N}]/gu, '');
  return words.length < 2 || SMALL_TALK.test(words);
}
