/*
 * Exercises the outcome ledger on an in-memory storage, and the matching of its rows to turns. A
 * row goes in through `recordTurnRunOutcome`, is written as JSON under one key and comes back
 * through `readConversationRunOutcomes`; `assignTurnRunOutcomes` then pairs such rows with turns.
 * The `row` and `turn` helpers agree on text and time but not on ids, so a case chooses the
 * deciding criterion by overriding fields.
 */
import { expect, test } from 'vitest';
import { assignTurnRunOutcomes, type OutcomeTurn } from './outcome-matching.ts';
import { createTurnOutcomeLedger, SESSION_RUN_OUTCOME_KEY, type ChatRunOutcome } from './turn-outcomes.ts';

const row = (fields: Partial<ChatRunOutcome> = {}): ChatRunOutcome => ({
  conversationId: 'c',
  userMessageId: 'r1:user',
  userCreatedAt: 1_000_000,
  userText: '整理',
  status: 'aborted',
  startedAt: 1_000_000,
  endedAt: 1_005_000,
  ...fields,
});

function setUp(text?: string) {
  const values = new Map(text === undefined ? [] : [[SESSION_RUN_OUTCOME_KEY, text]]);
  const storage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
  };
  // `reopen` builds a second ledger over the same map, so its cache starts empty and it has to
  // parse the JSON, as after a restart.
  return { ledger: createTurnOutcomeLedger(storage), reopen: () => createTurnOutcomeLedger(storage) };
}

test('outcomes that history omits survive a restart', () => {
  const { ledger, reopen } = setUp();
  ledger.recordTurnRunOutcome(row({ riskRejected: true }));
  // The id matches the first row, so this replaces it but carries `riskRejected` over, because the
  // new outcome does not set it.
  ledger.recordTurnRunOutcome(row({ status: 'error', error: '坏了', errorMessage: '没有空位' }));
  // Dropped, because an empty completion must not overwrite the known error. The ordinary
  // completion after it is not stored either.
  ledger.recordTurnRunOutcome(row({ status: 'completed', noResponse: true }));
  ledger.recordTurnRunOutcome(row({ userMessageId: 'r2:user', userText: '好', status: 'completed' }));
  expect(reopen().readConversationRunOutcomes('c')).toEqual([
    row({ status: 'error', error: '坏了', errorMessage: '没有空位', riskRejected: true }),
  ]);
  // Without an id the match falls back to text and start time. The gap of 2000 ms is exactly the
  // permitted maximum.
  ledger.clearTurnRunOutcome(row({ userMessageId: '', startedAt: 1_002_000 }));
  expect(reopen().readConversationRunOutcomes('c')).toEqual([]);
});

test('a conversation keeps its latest 40 outcomes', () => {
  const { ledger } = setUp();
  ledger.recordTurnRunOutcome(row({ conversationId: 'other' }));
  for (let turn = 0; turn <= 40; turn++) {
    // The text varies along with the id because all rows share a start time, and equal text would
    // merge them into one row. The 41st row pushes out `第0`.
    ledger.recordTurnRunOutcome(row({ userMessageId: `r${turn}:user`, userText: `第${turn}` }));
  }
  expect(ledger.readConversationRunOutcomes('c').map(({ userText }) => userText)).toHaveLength(40);
  expect(ledger.readConversationRunOutcomes('c')[0]!.userText).toBe('第1');
  ledger.clearConversationRunOutcomes('c');
  expect(ledger.readConversationRunOutcomes('c')).toEqual([]);
  expect(ledger.readConversationRunOutcomes('other')).toHaveLength(1);
});

test('long text is truncated and still matches its turn', () => {
  const { ledger } = setUp();
  const userText = '数据'.repeat(500_000);
  ledger.recordTurnRunOutcome(row({ userText }));
  const rows = ledger.readConversationRunOutcomes('c');
  expect(JSON.stringify(rows).length).toBeLessThan(1000);
  // The first turn's million characters match the 200 kept ones, while `数据` is merely a prefix of
  // them and must not match.
  expect(assignTurnRunOutcomes(rows, [turn({ userText }), turn({ userText: '数据' })])).toEqual([rows[0], undefined]);
});

test.each([
  ['invalid JSON', '{"c":[', 0],
  ['a list', '[]', 0],
  [
    'rows with a missing time or an unknown status',
    JSON.stringify({ c: [row({ endedAt: 0 }), { ...row(), status: 'running' }, null] }),
    0,
  ],
  ['a mix of valid and invalid rows', JSON.stringify({ c: [7, row()] }), 1],
])('tolerates %s in storage', (_, text, count) => {
  // Rows are checked one by one, so `row()` survives beside the 7. An `endedAt` of 0 fails because
  // times must be positive.
  expect(setUp(text).ledger.readConversationRunOutcomes('c')).toHaveLength(count);
});

const turn = (fields: Partial<OutcomeTurn> = {}): OutcomeTurn => ({
  userId: 'x:user',
  userCreatedAt: 1_000_000,
  userText: '整理',
  hasResponse: false,
  ...fields,
});

// The last column holds, for each turn, the index of its row or undefined. In the first case the
// id wins over a turn with the exact time. A leftover row may be 60 seconds away from the last
// turn, but not 8000.
test.each<[string, ChatRunOutcome[], OutcomeTurn[], (number | undefined)[]]>([
  ['by id first', [row()], [turn(), turn({ userId: 'r1:user', userCreatedAt: 1_009_000 })], [undefined, 0]],
  ['then by text and time', [row()], [turn({ userText: '别的' }), turn({ userCreatedAt: 1_009_000 })], [undefined, 0]],
  [
    'the closest time breaks a tie',
    [row()],
    [turn({ userCreatedAt: 1_009_000 }), turn({ userCreatedAt: 1_001_000 })],
    [undefined, 0],
  ],
  ['at most one row per turn', [row(), row({ userMessageId: 'r2:user' })], [turn()], [0]],
  [
    'a single leftover row goes to an unanswered last turn',
    [row()],
    [turn({ userText: '别的', userCreatedAt: 1_060_000 })],
    [0],
  ],
  [
    'a leftover row skips an answered turn',
    [row()],
    [turn({ userText: '别的', userCreatedAt: 1_060_000, hasResponse: true })],
    [undefined],
  ],
  [
    'a leftover row skips a much later turn',
    [row()],
    [turn({ userText: '别的', userCreatedAt: 9_000_000 })],
    [undefined],
  ],
  [
    'an answered turn with the same text is a later attempt',
    [row()],
    [turn({ userCreatedAt: 1_030_000, hasResponse: true })],
    [undefined],
  ],
  [
    "a row that only resembles a turn leaves it to the turn's own row",
    [row({ userMessageId: 'r0:user' }), row()],
    [turn({ userId: 'r1:user' })],
    [1],
  ],
  [
    'two leftover rows stay unassigned',
    [row({ userText: '甲' }), row({ userText: '乙' })],
    [turn({ userText: '别的', userCreatedAt: 1_060_000 })],
    [undefined],
  ],
])('matches rows to turns: %s', (_, rows, turns, expected) => {
  expect(assignTurnRunOutcomes(rows, turns)).toEqual(
    expected.map((index) => (index === undefined ? undefined : rows[index])),
  );
});
