import { expect, it, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import type { ChatRun } from './run.ts';
import { assignPersistedTurnRuns, groupConversationTurns, liveRunForTurn } from './turns.ts';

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

test.each<[string, string[], (string | undefined)[][]]>([
  ['nothing', [], []],
  ['answers before every question', ['x', 'y'], [[undefined, 'x', 'y']]],
  ['an answer behind a later question', ['a:user', 'b:user', 'a:assistant'], [['a:user', 'a:assistant'], ['b:user']]],
  [
    'a second one with its id',
    ['a:user', 'b:user', 'a:assistant', 'a:assistant#2'],
    [
      ['a:user', 'a:assistant'],
      ['b:user', 'a:assistant#2'],
    ],
  ],
  ['an answer that names no question', ['a:user', 'x'], [['a:user', 'x']]],
])('turns of %s', (_, ids, expected) => {
  expect(shape(ids.map((id) => message(id)))).toEqual(expected);
});

it('leaves out answers with nothing to see, unless they tell of a stop', () => {
  expect(shape([message('a:user'), message('a:assistant', ' ')])).toEqual([['a:user']]);
  expect(shape([message('a:user'), message('a:assistant', ' ', { historyAborted: true })])).toEqual([
    ['a:user', 'a:assistant'],
  ]);
});

test('only the turn that grew is a new one', () => {
  const messages = [message('a:user'), message('a:assistant'), message('b:user')];
  const turns = groupConversationTurns(messages);
  const grown = groupConversationTurns([...messages, message('b:assistant')], turns);
  expect(grown[0]).toBe(turns[0]);
  expect(grown[1]).not.toBe(turns[1]);
});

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
const unnamed: Partial<ChatRun> = { runId: undefined, userMessageId: 'unknown-5' };
const question = message('a:user');
const answer = message('a:assistant', '答案');

test.each<[string, boolean, ChatMessage[], Partial<ChatRun>]>([
  ['its own', true, [question], {}],
  ['its own that ended, until the list has its answer', true, [question], ended],
  ['none when the answer is in the list', false, [question, answer], ended],
  ['its own while the stored answer is still open', true, [question, { ...answer, historyOpen: true }], ended],
  ['none of another question', false, [question], { runId: 'b', userMessageId: 'b:user' }],
  ['an unnamed one that started with it', true, [question], unnamed],
  ['no unnamed one that started later', false, [question], { ...unnamed, startedAt: 1_005_000 }],
  [
    'an unnamed one that waits for the user',
    true,
    [question],
    { ...unnamed, startedAt: 9_000_000, hitlResuming: true },
  ],
  ['an unnamed one that gave its answer', true, [question, answer], { ...unnamed, ...ended, output: '答案在此' }],
  ['no unnamed one that gave another', false, [question, answer], { ...unnamed, ...ended, output: '别的' }],
  ['any when it has no question', true, [answer], { userMessageId: 'b:user' }],
])('the last turn shows %s', (_, shows, messages, fields) => {
  const live = { ...run, ...fields };
  const turn = groupConversationTurns(messages)[0]!;
  expect(liveRunForTurn(turn, live, true)).toBe(shows ? live : undefined);
  expect(liveRunForTurn(turn, live, false)).toBeUndefined();
});

test('a reminder in place of an answer counts as none', () => {
  const row = {
    conversationId: 'c1',
    userMessageId: 'gone:user',
    userCreatedAt: 1_060_000,
    userText: '别的',
    status: 'error',
    startedAt: 1_060_000,
    endedAt: 1_061_000,
  } as const;
  const turns = (marks: Partial<ChatMessage>) =>
    groupConversationTurns([question, message('a:assistant', '换个话题吧', marks)]);
  expect(assignPersistedTurnRuns([row], turns({ riskRejected: true }))).toEqual([row]);
  expect(assignPersistedTurnRuns([row], turns({}))).toEqual([undefined]);
});
