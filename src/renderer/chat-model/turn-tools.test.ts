/*
 * Checks how the message blocks of a turn, or its live run, become tools, to-dos and a timeline.
 * The helper stamps the messages 1000, 2000 and so on, so an expected start or update time points
 * to the message that caused it. One recorded turn serves the tests of tool pairing, the timeline
 * and the precedence of a live run. The last cases put a question on that run, or leave the run
 * out, and check the status of the question tool.
 */
import { expect, test } from 'vitest';
import type { ChatBlock } from '#shared/chat/chat';
import type { ChatRun } from './run.ts';
import { buildTurnTimeline, endsWithStep, presentTurnTools, turnTools, turnWork } from './turn-tools.ts';
import type { ChatTurn } from './turns.ts';

/** Each block list becomes one assistant message, one second after the previous. */
const turn = (...responses: ChatBlock[][]): ChatTurn => ({
  id: 'a:user',
  responses: responses.map((blocks, index) => ({
    id: `a:assistant#b${index}`,
    conversationId: 'c',
    role: 'assistant',
    blocks,
    createdAt: (index + 1) * 1000,
  })),
});

/**
 * Blocks count from 1 across all messages, so the `list` call without an id is block 5 and its
 * result is block 6. These numbers end up in the fallback ids.
 */
const recordedTurn = turn(
  [
    { type: 'thinking', text: ' 想 ' },
    { type: 'text', text: '我来看' },
  ],
  [{ type: 'tool_use', toolName: 'read_file', toolCallId: 't1', toolInput: { path: 'a' } }],
  [{ type: 'tool_result', toolCallId: 't1', toolOutput: '没有', isError: true }],
  [
    { type: 'tool_use', toolName: 'list' },
    { type: 'tool_result', toolName: 'list', toolOutput: 'a.txt' },
  ],
  [
    { type: 'text', text: '好了' },
    { type: 'text', text: '注意', trace: 'warning' },
    { type: 'text', text: '再见' },
  ],
);

test('pairs the tool calls of a turn with their results', () => {
  // `t1` is matched by its id. The result of `list` falls back to `list-6`, which no call has, so
  // it goes to the latest `list` call that still lacks an output, `list-5`.
  expect(turnTools(recordedTurn)).toEqual([
    {
      id: 't1',
      name: 'read_file',
      status: 'failed',
      input: { path: 'a' },
      output: '没有',
      isError: true,
      startedAt: 2000,
      updatedAt: 3000,
    },
    { id: 'list-5', name: 'list', status: 'completed', output: 'a.txt', startedAt: 4000, updatedAt: 4000 },
  ]);
  expect(turnTools(turn([{ type: 'tool_result', toolOutput: 'x' }]))).toMatchObject([
    { name: '工具结果', output: 'x' },
  ]);
});

// The result settles the call at 1000. The repeat at 2000 is newer and carries a status, so
// `failed` wins while the output stays.
test('a repeated call keeps its result and takes the newer status', () => {
  const call = { type: 'tool_use', toolName: 'x', toolCallId: 't' } as const;
  const result = { type: 'tool_result', toolCallId: 't', toolOutput: 'o' } as const;
  expect(
    turnTools(turn([{ ...call, toolStatus: 'running' }, result], [{ ...call, toolStatus: 'failed' }])),
  ).toMatchObject([{ status: 'failed', output: 'o', startedAt: 1000, updatedAt: 2000 }]);
});

test('the timeline is built from the blocks unless a live one was saved', () => {
  const timeline = buildTurnTimeline(recordedTurn)!;
  // The timeline compares only ids and does not pair by name: `t1` appears once, but the result of
  // `list` keeps its own entry. The skipped warning leaves no entry, so the texts around it join
  // into one segment.
  expect(timeline.map((entry) => ('text' in entry ? entry.text : entry.key))).toEqual([
    '想',
    '我来看',
    'h-tool-t1',
    'h-tool-list-5',
    'h-tool-list-6',
    '好了\n\n再见',
  ]);
  const kept = (text: string): ChatBlock => ({ type: 'timeline', timeline: [{ kind: 'text', key: 'k', text }] });
  expect(buildTurnTimeline(turn([kept('原样'), { type: 'text', text: '答' }]))).toEqual([
    { kind: 'text', key: 'k', text: '原样' },
  ]);
  // Blank saved texts are filtered out first. With nothing left, the timeline is built from the
  // blocks.
  expect(buildTurnTimeline(turn([kept(' '), { type: 'text', text: '答' }]))).toMatchObject([{ text: '答' }]);
  const note: ChatBlock = { type: 'text', text: '上下文已压缩', trace: 'compact' };
  expect(buildTurnTimeline(turn([note, { type: 'text', text: '答' }]))).toMatchObject([
    { kind: 'compact' },
    { text: '答' },
  ]);
  expect(buildTurnTimeline(turn([]))).toBeUndefined();
});

const run: ChatRun = {
  conversationId: 'c',
  userMessageId: 'a:user',
  userText: '',
  status: 'running',
  startedAt: 5,
  thinking: '',
  output: '',
  tools: [{ id: 't9', name: 'write_file', status: 'running', startedAt: 9, updatedAt: 9 }],
  files: [],
  timeline: [{ kind: 'tool', key: 'tool-t9', toolId: 't9' }],
};

test('a live run takes precedence over the messages', () => {
  const toolIds = (live?: ChatRun) => turnWork(recordedTurn, live).tools.map(({ id }) => id);
  expect(toolIds(run)).toEqual(['t9']);
  expect(toolIds()).toEqual(['t1', 'list-5']);
});

test('to-do calls collapse into one list at the position of the first', () => {
  // The status doubles as the call id to keep the two calls apart. Under a shared id they would
  // merge into one tool with the first input, and the list would stay `pending`.
  const call = (status: string): ChatBlock => ({
    type: 'tool_use',
    toolName: 'update_todos',
    toolCallId: status,
    toolInput: { todos: [{ id: '1', content: '查看', status }] },
  });
  const work = turnWork(turn([call('pending'), { type: 'text', text: '看完了' }, call('completed')]), undefined);
  expect(work.timeline.map(({ kind }) => kind)).toEqual(['todo', 'text']);
  expect(work.todos).toMatchObject([{ content: '查看', status: 'completed' }]);
});

const asked = (status: 'pending' | 'submitting'): ChatRun => ({
  ...run,
  askUser: { id: 'q', conversationId: 'c', status, questions: [], createdAtMs: 1 },
});
const ask = { id: 'q', name: 'ask_user', startedAt: 1, updatedAt: 1 } as const;
const interrupted = "success=False data=None error=''";

// A to-do call with an empty list is not collapsed, so it stays in the timeline as a tool.
// `endsWithStep` passes over it by name and finds the text before it.
test.each([
  ['read_file', { path: 'a' }, true],
  ['update_todos', { todos: [] }, false],
])('after an answer, %s with %j leaves the turn without a last word: %s', (toolName, toolInput, expected) => {
  const blocks: ChatBlock[] = [
    { type: 'text', text: '报告写好了' },
    { type: 'tool_use', toolName, toolCallId: 't', toolInput },
    { type: 'tool_result', toolCallId: 't', toolOutput: 'ok' },
  ];
  expect(endsWithStep(turnWork(turn(blocks), undefined))).toBe(expected);
});

// A pending prompt shows its call as running even if that was recorded as failed, and adds one if
// there is none. Without a run the output decides: a failure with an empty error counts as
// answered, one with `x` in its error stays failed.
test.each<[string, ChatRun | undefined, Parameters<typeof presentTurnTools>[0], object[]]>([
  [
    'waits',
    asked('pending'),
    [{ ...ask, status: 'failed', isError: true }],
    [{ id: 'q', status: 'running', isError: undefined }],
  ],
  [
    'waits under another id',
    asked('pending'),
    [{ ...ask, id: 't', status: 'running' }],
    [{ id: 't', status: 'running' }],
  ],
  ['waits without a call', asked('pending'), [], [{ id: 'q', name: 'ask_user', status: 'running', startedAt: 5 }]],
  ['is being answered', asked('submitting'), [{ ...ask, status: 'running' }], [{ status: 'completed' }]],
  ['was answered', undefined, [{ ...ask, status: 'failed', output: interrupted }], [{ status: 'completed' }]],
  ['was answered', undefined, [{ ...ask, status: 'failed', output: '{"ok":false}' }], [{ status: 'completed' }]],
  ['failed', undefined, [{ ...ask, status: 'failed', output: `${interrupted}x` }], [{ status: 'failed' }]],
  ['failed', undefined, [{ ...ask, status: 'failed', output: '{"ok":false,"error":"x"}' }], [{ status: 'failed' }]],
])('a question that %s', (_, live, tools, expected) => {
  const shown = presentTurnTools(tools, live, 10);
  expect(shown).toHaveLength(expected.length);
  expect(shown).toMatchObject(expected);
});
