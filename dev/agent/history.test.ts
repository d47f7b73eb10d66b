/*
 * Tests paging with five records, four of them tiny and one larger than the byte budget, and then
 * the form of the same records in the alternate dialect.
 */
import { expect, test } from 'vitest';
import type { AgentRecord } from './agent-record.ts';
import { readHistory } from './history.ts';

/**
 * Ids count from 0 in order of age, so a message's id is also its index in the records.
 */
function turn(...steps: [AgentRecord['event_type'], string?][]): AgentRecord[] {
  return steps.map(([event_type, content], index) => ({
    id: String(index),
    role: event_type === 'chat.user' ? 'user' : 'assistant',
    timestamp: index,
    event_type,
    content,
  }));
}

/**
 * The character repeated here takes three bytes in UTF-8, so the record with id 3 is over 3000
 * bytes.
 */
const RECORDS = turn(
  ['chat.user', '问'],
  ['chat.delta', '先看看'],
  ['chat.tool_result'],
  ['chat.delta', '答'.repeat(1000)],
  ['chat.final'],
);

test('a byte budget ends a page early, but never leaves it empty', () => {
  const page = (cursor: string | null) => readHistory(RECORDS, { cursor, max_bytes: 1000 }, 'usual');
  // Record 4 fits, record 3 doesn't, so the page ends and the cursor still covers record 3.
  expect(page(null)).toMatchObject({ messages: [{ id: '4' }], next_cursor: '4' });
  // Record 3 alone exceeds the budget but is the first of its page; record 2 then finds nothing
  // left.
  expect(page('4')).toMatchObject({ messages: [{ id: '3' }], next_cursor: '3' });
  expect(page('3')).toMatchObject({ messages: [{ id: '2' }, { id: '1' }, { id: '0' }], has_more: false });
  expect(() => readHistory(RECORDS, { max_bytes: 2 ** 30 }, 'usual')).toThrow('max_bytes must be at most');
});

test('the alternate dialect has numbered pages only, and its answer is inside the final record', () => {
  expect(() => readHistory(RECORDS, { cursor: null }, 'alternate')).toThrow('cursor history requires JSONL');
  const { messages } = readHistory(RECORDS, { page_idx: 1 }, 'alternate') as { messages: Partial<AgentRecord>[] };
  expect(messages.map(({ event_type }) => event_type)).toEqual([
    'chat.final',
    'chat.tool_result',
    undefined,
    undefined,
  ]);
  // The long answer has moved into the final record, which was empty.
  expect(messages[0]!.content).toBe(RECORDS[3]!.content);
});
