/*
 * Checks how messages are grouped into turns, which run a turn displays, how a turn is found by a
 * message id and which stored outcome it receives. Ids carry the pairing: `a:user` and
 * `a:assistant` form one turn, and the message helper also takes the role from the suffix. The
 * cases for live runs override fields of one running run, so each row names just what makes the
 * difference.
 */
import { expect, it, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import type { ChatRun } from './run.ts';
import { assignPersistedTurnRuns, findTurnByMessageId, groupConversationTurns, liveRunForTurn } from './turns.ts';

/**
 * The id doubles as the text, so a message counts as visible unless a case passes blank text.
 */
const message = (id: string, text = id, marks: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  conversationId: 'c1',
  role: id.endsWith(':user') ? 'user' : 'assistant',
  blocks: [{ type: 'text', text }],
  createdAt: 1_000_000,
  ...marks,
});

const shape = (messages: ChatMessage[]) =>
  groupConversationTurns(messages).map((turn) => [turn.user?.id, ...turn.responses.map(({ id }) => id)]);

// An answer joins the question with its id even when a later question stands between them. Once
// `a:assistant` is paired, `a:assistant#2` counts as the same answer and goes to the latest turn
// instead. An answer with no turn before it opens one without a question.
test.each<[string, string[], (string | undefined)[][]]>([
  ['nothing', [], []],
  ['answers before every question', ['x', 'y'], [[undefined, 'x', 'y']]],
  ['an answer after a later question', ['a:user', 'b:user', 'a:assistant'], [['a:user', 'a:assistant'], ['b:user']]],
  [
    'a second answer with the same id',
    ['a:user', 'b:user', 'a:assistant', 'a:assistant#2'],
    [
      ['a:user', 'a:assistant'],
      ['b:user', 'a:assistant#2'],
    ],
  ],
  ['an answer without a matching question id', ['a:user', 'x'], [['a:user', 'x']]],
])('groups %s into turns', (_, ids, expected) => {
  expect(shape(ids.map((id) => message(id)))).toEqual(expected);
});

it('omits empty answers unless they record a stop', () => {
  expect(shape([message('a:user'), message('a:assistant', ' ')])).toEqual([['a:user']]);
  expect(shape([message('a:user'), message('a:assistant', ' ', { outcome: 'aborted' })])).toEqual([
    ['a:user', 'a:assistant'],
  ]);
});

// Turns are compared by the identity of their messages, so the same message objects must be passed
// again for the first turn to be reused.
test('only the changed turn gets a new identity', () => {
  const messages = [message('a:user'), message('a:assistant'), message('b:user')];
  const turns = groupConversationTurns(messages);
  const grown = groupConversationTurns([...messages, message('b:assistant')], turns);
  expect(grown[0]).toBe(turns[0]);
  expect(grown[1]).not.toBe(turns[1]);
});

/**
 * Starts 4999 ms after the question, just inside the tolerance of 5000 ms.
 */
const run: ChatRun = {
  conversationId: 'c1',
  runId: 'a',
  userMessageId: 'a:user',
  userText: 'a',
  status: 'running',
  startedAt: 1_004_999,
  thinking: '',
  output: '',
  tools: [],
  files: [],
};
const ended: Partial<ChatRun> = { status: 'completed' };
/**
 * With no run id and a user id that fits no question, the match has to rest on the start time, the
 * waiting status or the output.
 */
const unnamed: Partial<ChatRun> = { runId: undefined, userMessageId: 'unknown-5' };
const question = message('a:user');
const answer = message('a:assistant', '答案');

// A running placeholder that starts at 1,005,000 is exactly 5000 ms away and is refused, while a
// waiting one is accepted at any distance. For an ended one the texts decide: `答案在此` begins with
// the answer `答案`, so it matches.
test.each<[string, boolean, ChatMessage[], Partial<ChatRun>]>([
  ['its own', true, [question], {}],
  ['its finished run until the answer is in the list', true, [question], ended],
  ['no run when the answer is in the list', false, [question, answer], ended],
  ['its run while the stored answer is unfinished', true, [question, { ...answer, outcome: 'open' }], ended],
  ['no run of another question', false, [question], { runId: 'b', userMessageId: 'b:user' }],
  ['a placeholder run that started with it', true, [question], unnamed],
  ['no placeholder run that started later', false, [question], { ...unnamed, startedAt: 1_005_000 }],
  [
    'a placeholder run that waits for the user',
    true,
    [question],
    { ...unnamed, startedAt: 9_000_000, status: 'waiting' },
  ],
  ['a placeholder run with the same answer', true, [question, answer], { ...unnamed, ...ended, output: '答案在此' }],
  ['no placeholder run with a different answer', false, [question, answer], { ...unnamed, ...ended, output: '别的' }],
  ['any run when it has no question', true, [answer], { userMessageId: 'b:user' }],
])('the last turn shows %s', (_, shows, messages, fields) => {
  const live = { ...run, ...fields };
  const turn = groupConversationTurns(messages)[0]!;
  expect(liveRunForTurn(turn, live, true)).toBe(shows ? live : undefined);
});

test('an earlier turn shows only its own run, until its answer is among the messages', () => {
  const [turn] = groupConversationTurns([question]);
  const endedRun = { ...run, ...ended };
  const runs = [run, endedRun, { ...run, userMessageId: 'b:user' }];
  expect(runs.map((live) => liveRunForTurn(turn!, live, false))).toEqual([run, endedRun, undefined]);
  const [answered] = groupConversationTurns([question, message('a:assistant', '答案')]);
  expect(liveRunForTurn(answered!, endedRun, false)).toBeUndefined();
});

test('the latest answer is found by its id before it is among the messages', () => {
  const turns = groupConversationTurns([question]);
  expect(findTurnByMessageId(turns, 'a:assistant')).toBe(turns[0]);
  expect(findTurnByMessageId(turns, 'b:assistant')).toBeUndefined();
  // No message has the id `r1:user`, so the search by equal id fails and the comparison of turn
  // ids has to find the first turn.
  const scheduled = groupConversationTurns([message('cron-r1:user'), message('cron-r2:user')]);
  expect(findTurnByMessageId(scheduled, 'r1:user')).toBe(scheduled[0]);
});

test('a content-safety notice does not count as an answer', () => {
  const row = {
    conversationId: 'c1',
    userMessageId: 'gone:user',
    userCreatedAt: 1_060_000,
    userText: '别的',
    status: 'error',
    startedAt: 1_060_000,
    endedAt: 1_061_000,
  } as const;
  // The two calls differ only in `riskRejected`. With it the turn counts as having no response,
  // and only then does it receive the row, whose question id and text differ from its own.
  const turns = (marks: Partial<ChatMessage>) =>
    groupConversationTurns([question, message('a:assistant', '换个话题吧', marks)]);
  expect(assignPersistedTurnRuns([row], turns({ riskRejected: true }))).toEqual([row]);
  expect(assignPersistedTurnRuns([row], turns({}))).toEqual([undefined]);
});
