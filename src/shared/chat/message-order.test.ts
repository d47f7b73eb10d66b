/*
 * Checks the run key taken from a message id, the sort that uses this key to keep an answer behind
 * its question, and the choice between a listed and a cached title.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from './chat.ts';
import { preferConversationTitle, runKeyFromMessageId, sortMessagesKeepingRunPairs } from './message-order.ts';

test.each([
  ['r1:user', 'r1'],
  [' r1:assistant#b2 ', 'r1'],
  ['a:b:assistant', 'a:b'],
  [':user', undefined],
  ['local-assistant-5', undefined],
  [undefined, undefined],
])('extracts the run key from %s', (id, key) => {
  expect(runKeyFromMessageId(id)).toBe(key);
});

const message = (id: string, createdAt: number): ChatMessage => ({
  id,
  conversationId: 'c',
  role: id.endsWith(':user') ? 'user' : 'assistant',
  blocks: [],
  createdAt,
});

test('sorts answers after their question regardless of timestamps', () => {
  // Run b is anchored at 9, the time of its question, so its answer stamped 5 still follows. That
  // answer precedes the note, also anchored at 9, because 5 is earlier. Parts b9 and b10 tie on
  // time and compare by number.
  const messages = [
    message('b:assistant', 5),
    message('b:user', 9),
    message('a:assistant#b10', 3),
    message('a:assistant#b9', 3),
    message('note', 9),
    message('a:user', 1),
  ];
  const given = [...messages];
  expect(sortMessagesKeepingRunPairs(messages).map(({ id }) => id)).toEqual([
    'a:user',
    'a:assistant#b9',
    'a:assistant#b10',
    'b:user',
    'b:assistant',
    'note',
  ]);
  expect(messages).toEqual(given);
});

test.each([
  ['周报', '旧名', '周报'],
  [' c ', '旧名', '旧名'],
  ['', '旧名', '旧名'],
  ['c', undefined, 'c'],
  [undefined, undefined, ''],
])('given the listed title %s and the cached title %s, picks "%s"', (listed, remembered, title) => {
  expect(preferConversationTitle(listed, remembered, 'c')).toBe(title);
});
