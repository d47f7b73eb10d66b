/*
 * Pins down how a turn's state, headline, duration and error summaries follow from a live run, a
 * persisted outcome and history. The `turn`, `run` and `outcome` builders describe the same
 * question, `a:user`, asked at `askedAt`, so their times can be compared directly. The fixed `now`
 * lies 65 seconds later, which is why headlines of work in progress read `1 分 05 秒`.
 */
import { describe, expect, test } from 'vitest';
import type { BlockOf, ChatBlock, ChatMessage } from '#shared/chat/chat';
import type { ChatRun, ChatRunTool } from './run.ts';
import type { ChatRunOutcome } from './turn-outcomes.ts';
import {
  aggregateTurnErrorTrace,
  aggregateTurnWarnings,
  formatMessageStamp,
  formatTurnDuration,
  resolveTurnRun,
  turnRunHeadline,
} from './turn-status.ts';
import type { ChatTurn } from './turns.ts';

const askedAt = 1_000_000;
const now = askedAt + 65_000;

/**
 * Each argument overrides the fields of one default answer, dated three seconds after the
 * question. `turn()` has no answer at all, and `turn({})` has one ordinary answer.
 */
const turn = (...responses: Partial<ChatMessage>[]): ChatTurn => ({
  id: 'a:user',
  user: { id: 'a:user', conversationId: 'c', role: 'user', blocks: [], createdAt: askedAt },
  responses: responses.map((response) => ({
    id: 'a:assistant',
    conversationId: 'c',
    role: 'assistant',
    blocks: [{ type: 'text', text: '答' }],
    createdAt: askedAt + 3000,
    ...response,
  })),
});

/**
 * The run starts 100 ms after the question. The headline counts from the earlier of the two;
 * counted from the run, 64.9 seconds would give `1 分 04 秒`.
 */
const run = (fields: Partial<ChatRun>): ChatRun => ({
  conversationId: 'c',
  runId: 'a',
  userMessageId: 'a:user',
  userText: '',
  status: 'running',
  startedAt: askedAt + 100,
  thinking: '',
  output: '',
  tools: [],
  files: [],
  ...fields,
});

const outcome = (fields: Partial<ChatRunOutcome>): ChatRunOutcome => ({
  conversationId: 'c',
  userMessageId: 'a:user',
  userCreatedAt: askedAt,
  userText: '',
  status: 'aborted',
  startedAt: askedAt,
  endedAt: askedAt + 7000,
  ...fields,
});

const busyTool: ChatRunTool = { id: 't', name: 'x', status: 'running', startedAt: askedAt, updatedAt: askedAt };
const approval = { id: 'q' } as NonNullable<ChatRun['approvals']>[number];

describe('the state of a turn', () => {
  const failed = { outcome: 'error' } as const;
  // The columns are the turn, its live run, its persisted outcome and the expected status. The two
  // mixed cases differ only in order: a failure counts when it comes last, but not when a real
  // answer follows it.
  test.each<[string, ChatTurn, ChatRun | undefined, ChatRunOutcome | undefined, string | undefined]>([
    ['follows its live run', turn(), run({}), outcome({}), 'running'],
    ['prefers the persisted outcome to a finished run', turn({}), run({ status: 'completed' }), outcome({}), 'aborted'],
    ['is failed when history has only a failure', turn(failed), run({ status: 'completed' }), undefined, 'error'],
    ['is failed even if persisted as completed', turn(failed), undefined, outcome({ status: 'completed' }), 'error'],
    ['is failed without any run', turn(failed), undefined, undefined, 'error'],
    ['is undefined when an answer follows the failure', turn(failed, {}), undefined, undefined, undefined],
    ['is failed when a failure follows the answer', turn({}, failed), undefined, undefined, 'error'],
    ['is stopped when history says so', turn({ outcome: 'aborted' }), undefined, undefined, 'aborted'],
    [
      'is stopped when the answer is unfinished and has no run',
      turn({ outcome: 'open' }),
      undefined,
      undefined,
      'aborted',
    ],
    ['is undefined for a normal answer', turn({}), undefined, undefined, undefined],
  ])('%s', (_, given, live, persisted, status) => {
    expect(resolveTurnRun(given, live, persisted)?.status).toBe(status);
  });
});

// The rows also fix the precedence: a pending approval outranks a running tool, which outranks
// output. A completion that took no time shows no duration.
test.each<[string, ChatRun | undefined, ChatRunTool[], ChatRunOutcome | undefined]>([
  ['正在提交 1 分 05 秒', run({ status: 'submitting' }), [], undefined],
  ['正在停止 1 分 05 秒', run({ status: 'stopping' }), [], undefined],
  ['正在思考 1 分 05 秒', run({}), [], undefined],
  ['正在生成 1 分 05 秒', run({ output: '答' }), [], undefined],
  ['正在调用工具 1 分 05 秒', run({ output: '答' }), [busyTool], undefined],
  ['等待你的选择 1 分 05 秒', run({ approvals: [approval] }), [busyTool], undefined],
  ['正在排队 1 分 05 秒', run({ statusText: '正在排队' }), [], undefined],
  ['已完成 4 秒', run({ status: 'completed', endedAt: askedAt + 4000 }), [], undefined],
  ['已完成', run({ status: 'completed', startedAt: askedAt, endedAt: askedAt }), [], undefined],
  ['已停止 7 秒', undefined, [], outcome({})],
  ['失败 7 秒', undefined, [], outcome({ status: 'error' })],
  ['已拦截 7 秒', undefined, [], outcome({ status: 'error', riskRejected: true })],
  ['已完成 3 秒', undefined, [], undefined],
])('headline "%s"', (text, live, tools, persisted) => {
  expect(turnRunHeadline(live, tools, turn({}), persisted, now)).toEqual({ text, failed: text.startsWith('失败') });
});

test('a turn that another device is working on is not shown as finished', () => {
  const { user, responses } = turn({ outcome: 'open' });
  // `resolveTurnRun` measures the silence against the real clock, not the fixed `now`, so this
  // stamp has to be current. The duration still uses `now`.
  const asked = { ...user!, id: 's:user', syncInteractionId: 's', runningElsewhereAt: Date.now() };
  const elsewhere = { id: 'a', user: asked, responses };
  expect(turnRunHeadline(undefined, [], elsewhere, undefined, now).text).toBe('正在生成 1 分 05 秒');
  // An hour exceeds the five-minute limit, so the state becomes silent, and that headline has no
  // duration.
  elsewhere.user.runningElsewhereAt -= 60 * 60_000;
  expect(turnRunHeadline(undefined, [], elsewhere, undefined, now).text).toBe('没有收到新的进展');
  // Zero is still a defined stamp, so the turn counts as one from another device, but it is far
  // too old to count as running. No response is needed for this.
  const cutOff = { id: 'b', user: { ...asked, id: 'r:user', runningElsewhereAt: 0 }, responses: [] };
  expect(turnRunHeadline(undefined, [], cutOff, undefined, now).text).toBe('没有收到新的进展');
});

const text = (value: string, trace?: BlockOf<'text'>['trace']): BlockOf<'text'> => ({
  type: 'text',
  text: value,
  trace,
});

test('warnings and errors are separated from the answer', () => {
  const mixed = turn(
    { blocks: [text('答'), text('Error code: 429', 'warning'), text('read timeout', 'warning')] },
    { blocks: [text('半句'), text('401 Unauthorized', 'error')], outcome: 'error' },
  );
  // The second message ended in an error, so its blocks are left out here. `friendly` describes
  // the latest warning, not the 429.
  expect(aggregateTurnWarnings(mixed)).toEqual({
    count: 2,
    latest: 'read timeout',
    friendly: '模型响应超时，请稍后重试',
    rawDetails: 'Error code: 429\n\nread timeout',
  });
  expect(aggregateTurnErrorTrace(mixed)).toMatchObject({
    count: 1,
    friendly: '模型服务鉴权失败，请检查设置中的模型凭据',
  });
  // The text contains the word for a timeout, but a rejected message is passed on unchanged
  // instead of being translated as a model error.
  expect(aggregateTurnErrorTrace(turn({ blocks: [text('超时的话题', 'error')], riskRejected: true }))).toMatchObject({
    friendly: '超时的话题',
    riskRejected: true,
  });
  expect(aggregateTurnErrorTrace(turn({}))).toBeUndefined();
  const answer: ChatBlock[] = [
    { type: 'timeline', timeline: [{ kind: 'text', key: 'a', text: '一半' }] },
    text('一半'),
  ];
  expect(aggregateTurnErrorTrace(turn({ outcome: 'error', blocks: answer }))).toBeUndefined();
  // Mentioning the network does not make unfinished text an error. Without a trace block it needs
  // a recognized code, as in the next case.
  const unfinished = turn({ outcome: 'error', blocks: [text('我先检查网络连接')] });
  expect(aggregateTurnErrorTrace(unfinished)).toBeUndefined();
  const coded = turn({ outcome: 'error', blocks: [text('[181001] model call failed')] });
  expect(aggregateTurnErrorTrace(coded)).toMatchObject({ friendly: '模型调用失败' });
});

// 400 ms is raised to one second, 59,999 ms is rounded down, and from one hour on the seconds are
// dropped.
test.each([
  [0, '0 秒'],
  [400, '1 秒'],
  [59_999, '59 秒'],
  [187_000, '3 分 07 秒'],
  [3_720_000, '1 小时 02 分'],
])('formats %i ms as "%s"', (milliseconds, expected) => {
  expect(formatTurnDuration(milliseconds)).toBe(expected);
});

// The dates are built from local parts, so the results do not depend on the time zone. Months
// count from 0, so the second case checks "yesterday" across the end of February.
test.each([
  [new Date(2025, 2, 1, 0, 0, 5), '今天 00:00:05'],
  [new Date(2025, 1, 28, 23, 59, 59), '昨天 23:59:59'],
  [new Date(2025, 0, 9, 9, 3, 0), '1月9日 09:03:00'],
  [new Date(2024, 2, 1, 9, 3, 0), '2024年3月1日 09:03:00'],
])('%s is "%s"', (time, expected) => {
  expect(formatMessageStamp(time.getTime(), new Date(2025, 2, 1, 12).getTime())).toBe(expected);
});
