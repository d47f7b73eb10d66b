import { expect, it } from 'vitest';
import type { ChatMessage } from './chat.ts';
import {
  type LocalTurnDeletions,
  applyLocalTurnDeletionFilters,
  collectDeletedQueryTextsForTombstone,
  collectDroppedUserTexts,
  filterMessagesByDeletedInteractions,
  filterMessagesByDeletedQueryTexts,
  findDeletedMessageIds,
  messagePlainText,
  reconcileMessagesWithRemainingQueries,
} from './turn-deletion.ts';

function turn(number: number, text: string): ChatMessage[] {
  return (['user', 'assistant'] as const).map((role) => ({
    id: `${role[0]}${number}`,
    conversationId: 'c',
    role,
    blocks: [{ type: 'text', text: role === 'user' ? text : '答' }],
    createdAt: number,
    syncInteractionId: `${role}-${number}`,
  }));
}

const history = [...turn(0, '早').slice(1), ...turn(1, 'hi'), ...turn(2, 'hi'), ...turn(3, 'a new one')];
const ids = (messages: ChatMessage[]) => messages.map(({ id }) => id).join(' ');

it.each<[string, LocalTurnDeletions, string]>([
  ["a question's id", { deletedInteractionIds: [' user-1 '] }, 'a0 u2 a2 u3 a3'],
  ["an answer's id", { deletedInteractionIds: ['assistant-1'] }, 'a0 u1 u2 a2 u3 a3'],
  ['a text, once', { deletedQueryTexts: ['hi'] }, 'u2 a2 u3 a3'],
  ['a text with other spacing', { deletedQueryTexts: ['a  new\none'] }, 'u1 a1 u2 a2'],
  [
    'the remaining texts',
    { remainingQueryTexts: ['hi'], remainingSyncedAt: 2, deletedQueryTexts: ['hi'] },
    'u1 a1 u3 a3',
  ],
  ['remaining texts without a time', { remainingQueryTexts: [], deletedQueryTexts: ['hi'] }, 'u2 a2 u3 a3'],
])('deletes by %s', (_case, deletions, kept) => {
  expect(ids(applyLocalTurnDeletionFilters(history, deletions))).toBe(kept);
});

it('returns the same list if nothing is deleted, and none if nothing remains', () => {
  expect(filterMessagesByDeletedInteractions(history, [' '])).toBe(history);
  expect(filterMessagesByDeletedQueryTexts(history, [])).toBe(history);
  expect(reconcileMessagesWithRemainingQueries(history, [])).toEqual([]);
});

it('keeps an answer whose question is on an older page, and deletes a text once for all pages', () => {
  const deletions = { deletedQueryTexts: ['hi'] };
  expect(ids(applyLocalTurnDeletionFilters(history, deletions, { hasOlder: true }))).toBe('a0 u2 a2 u3 a3');
  expect([...findDeletedMessageIds(history.slice(1), deletions)]).toEqual(['u1', 'a1']);
});

it('works out the deleted texts of a sync', () => {
  const before = [...turn(1, 'a'), ...turn(2, 'a'), ...turn(3, 'b')];
  const dropped = collectDroppedUserTexts(before, turn(1, 'a'));
  expect(dropped).toEqual([before[2]!, before[4]!].map(messagePlainText));
  expect(collectDeletedQueryTextsForTombstone(dropped, [' b '])).toEqual(['a']);
});
