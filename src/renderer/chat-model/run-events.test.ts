import { expect, it, test } from 'vitest';
import { upsertFileBlocks } from '#shared/chat/answer-parts';
import type { ChatStreamEvent } from '#shared/chat/events';
import { applyRunEvent, fallbackRun, keepTerminalRun, upsertReferences, upsertTool } from './run-events.ts';
import { assistantMessageFromRun, type ChatRun } from './run.ts';

const sentRun: ChatRun = {
  conversationId: 'c1',
  userMessageId: 'r1:user',
  userText: '整理这个文件夹',
  status: 'submitting',
  startedAt: 1000,
  thinking: '',
  output: '',
  tools: [],
  files: [],
};

type Piece = ChatStreamEvent extends infer E ? (E extends unknown ? Omit<E, 'conversationId'> : never) : never;

function play(run: ChatRun | undefined, pieces: Piece[]): ChatRun | undefined {
  return pieces.reduce<ChatRun | undefined>(
    (folded, piece, index) => applyRunEvent(folded, { conversationId: 'c1', runId: 'r1', ...piece }, 2000 + index),
    run,
  );
}

const recordedTurn: Piece[] = [
  { type: 'thinking', delta: '先看看' },
  { type: 'thinking', delta: '有什么' },
  { type: 'delta', text: '我来' },
  { type: 'delta', text: '查看。' },
  { type: 'tool', phase: 'start', toolCallId: 't1', toolName: 'list_directory', input: { path: '.' } },
  { type: 'tool', phase: 'result', toolCallId: 't1', toolName: '', output: 'a.txt' },
  { type: 'delta', text: '只有一个文件。' },
  { type: 'file', block: { type: 'file', name: '清单.md', url: '/w/清单.md' } },
];

test('a recorded turn becomes one run with an ordered timeline', () => {
  const run = play(sentRun, recordedTurn)!;

  expect(run).toMatchObject({
    runId: 'r1',
    status: 'running',
    thinking: '先看看有什么',
    output: '我来查看。\n\n只有一个文件。',
    tools: [{ id: 't1', name: 'list_directory', status: 'completed', input: { path: '.' }, output: 'a.txt' }],
    files: [{ name: '清单.md' }],
    lastEventAt: 2007,
  });
  expect(run.timeline).toEqual([
    { kind: 'thinking', key: 'thinking-0', text: '先看看有什么' },
    { kind: 'text', key: 'text-1', text: '我来查看。' },
    { kind: 'tool', key: 'tool-t1', toolId: 't1' },
    { kind: 'text', key: 'text-3', text: '只有一个文件。' },
  ]);
});

const finalMessage = (text: string) => ({
  id: 'r1:assistant',
  conversationId: 'c1',
  role: 'assistant' as const,
  createdAt: 3000,
  blocks: [{ type: 'text' as const, text }],
});

test.each([
  ['repeats the stream', '我来查看。只有一个文件。', 4, '我来查看。\n\n只有一个文件。'],
  ['is the last paragraph', '只有一个文件。', 4, '我来查看。\n\n只有一个文件。'],
  ['continues the last paragraph', '只有一个文件。完。', 4, '只有一个文件。完。'],
  ['was never streamed', '别的内容', 5, '别的内容'],
])('a final text that %s is not duplicated', (_, text, entries, output) => {
  const run = play(sentRun, [...recordedTurn, { type: 'done', message: finalMessage(text) }])!;
  expect(run).toMatchObject({ status: 'completed', output });
  expect(run.timeline).toHaveLength(entries);
});

test('a final text is not duplicated when the stream contains application notices', () => {
  const refusal: Piece = { type: 'delta', text: '已拒绝该操作。\n\n' };
  const message = finalMessage('我来查看。\n\n只有一个文件。');
  const run = play(sentRun, [...recordedTurn.toSpliced(6, 0, refusal), { type: 'done', message }])!;
  expect(run.output).toBe('我来查看。\n\n已拒绝该操作。\n\n只有一个文件。');
});

test('every terminal event clears pending tools and questions', () => {
  const asking: ChatRun = {
    ...play(sentRun, recordedTurn.slice(0, 5))!,
    approvals: [],
    statusText: '等待中',
  };
  const ends: [Piece, object][] = [
    [{ type: 'done' }, { status: 'completed', tools: [{ status: 'completed' }] }],
    [{ type: 'aborted' }, { status: 'aborted', tools: [{ status: 'failed', isError: true }] }],
    [
      { type: 'error', error: '坏了', errorCode: 'X', errorMessage: 'broken' },
      { status: 'error', error: '坏了', errorCode: 'X', errorMessage: 'broken', tools: [{ status: 'failed' }] },
    ],
  ];
  for (const [end, expected] of ends) {
    const run = play(asking, [end])!;
    expect(run).toMatchObject(expected);
    expect([run.approvals, run.statusText]).toEqual([undefined, undefined]);
  }
});

it.each<[string, Piece[]]>([
  ['while it streams', []],
  ['while it is being stopped', [{ type: 'stopping' }]],
  ['after it has completed', [{ type: 'done' }]],
])('clears an answer that is rejected %s', (_, before) => {
  const rejection: Piece = { type: 'error', error: '换个话题吧', errorCode: 'RISK_REJECTED' };
  const run = play(sentRun, [...recordedTurn, ...before, rejection])!;
  expect(run.status).toBe('error');
  expect(assistantMessageFromRun(run)).toMatchObject({
    riskRejected: true,
    blocks: [{ type: 'text', trace: 'error', text: '换个话题吧' }],
  });
});

test('events of another run and late events are ignored', () => {
  const running = play(sentRun, recordedTurn)!;
  const stopped = play(running, [{ type: 'stopping' }, { type: 'aborted' }])!;
  expect(stopped).toMatchObject({ status: 'aborted', userStopped: true });
  expect(play(running, [{ type: 'delta', runId: 'r0', text: '旧' }])).toBe(running);
  expect(play(running, [{ type: 'error', runId: 'r0', error: '旧' }])).toBe(running);
  expect(play(sentRun, [{ type: 'delta', runId: 'r0', text: '旧' }])).toBe(sentRun);
  expect(play(stopped, [{ type: 'delta', text: '晚' }])).toBe(stopped);
  expect(play(undefined, [{ type: 'done' }])).toBeUndefined();
});

test('a keep-alive neither opens a run nor renames one', () => {
  const keepAlive: Piece = { type: 'status', text: '', runId: 'r0' };
  const placeholder: ChatRun = { ...sentRun, userMessageId: 'pending' };
  expect(play(undefined, [keepAlive])).toBeUndefined();
  expect(play(placeholder, [keepAlive])).toBe(placeholder);
  const running = play(sentRun, [{ type: 'status', text: '正在检查' }])!;
  expect(play(running, [{ type: 'status', text: '' }])).toMatchObject({ statusText: '正在检查', lastEventAt: 2000 });
});

test('a scheduled turn replaces a finished run but not an active one', () => {
  const begin: ChatStreamEvent = {
    type: 'lifecycle',
    phase: 'started',
    conversationId: 'c1',
    runId: 'r2',
    startedAt: 5000,
  };
  const ended = play(sentRun, [{ type: 'done' }]);
  expect(applyRunEvent(ended, begin)).toMatchObject({ runId: 'r2', status: 'running', startedAt: 5000 });
  const running = play(sentRun, [{ type: 'delta', text: '好' }]);
  expect(applyRunEvent(running, begin)).toBe(running);
});

test('a placeholder run for a question adopts the run id of the next event', () => {
  const placeholder: ChatRun = { ...sentRun, runId: 'question-1', userMessageId: 'ask-user-question-1', userText: '' };
  expect(play(placeholder, [{ type: 'delta', text: '好' }])).toMatchObject({
    runId: 'r1',
    userMessageId: 'r1:user',
    joinedMidway: true,
  });
});

test.each([
  ['is new', '四五', 5, '一二三四五'],
  ['is partly known', '三四', 4, '一二三四'],
  ['is known', '二', 2, '一二三'],
  ["doesn't match, after a loss in the stream", '四', 2, '一二三四'],
])('a phone turn rebuilt from history gets a text that %s', (_name, text, answerLength, output) => {
  const rebuilt: ChatRun = { ...play(sentRun, [{ type: 'delta', text: '一二三' }])!, historyLength: 3 };
  expect(play(rebuilt, [{ type: 'delta', text, answerLength }])).toMatchObject({ output });
});

test('a fallback run takes its time and ids from the event', () => {
  const event = { conversationId: 'c1', type: 'thinking', delta: 'x' } as const;
  expect(fallbackRun({ ...event, runId: 'r9', timestamp: 77 })).toMatchObject({
    userMessageId: 'r9:user',
    startedAt: 77,
    status: 'running',
  });
  expect(fallbackRun(event, 88).userMessageId).toBe('unknown-88');
});

test('a tool keeps its start data, and a successful result clears an error', () => {
  const tool = (fields: object) =>
    ({ conversationId: 'c1', type: 'tool', toolCallId: 't', phase: 'start', toolName: '未知工具', ...fields }) as const;
  let tools = upsertTool(
    [],
    tool({ toolName: 'read_file', displayName: '读取说明', input: { path: 'a' }, timestamp: 5 }),
  );
  tools = upsertTool(tools, tool({ phase: 'result', isError: true, timestamp: 6 }));
  expect(tools[0]).toMatchObject({ name: 'read_file', status: 'failed', isError: true });
  tools = upsertTool(tools, tool({ phase: 'result', output: 'ok', timestamp: 7 }));
  expect(tools).toEqual([
    {
      id: 't',
      name: 'read_file',
      displayName: '读取说明',
      status: 'completed',
      input: { path: 'a' },
      output: 'ok',
      startedAt: 5,
      updatedAt: 7,
    },
  ]);
});

test.each<[string, Partial<ChatRun>, 'completed' | 'aborted' | 'error', string, object | undefined]>([
  [
    'a stopping run ends as aborted',
    { status: 'stopping' },
    'completed',
    '答',
    { status: 'aborted', userStopped: true, output: '答' },
  ],
  ['a running run accepts any terminal event', { status: 'running' }, 'error', '', undefined],
  ['an answer replaces an error', { status: 'error', error: 'e' }, 'completed', '答', undefined],
  [
    'an error is kept if there is no answer',
    { status: 'error', error: 'e' },
    'completed',
    '',
    { status: 'error', error: 'e', endedAt: 9 },
  ],
  [
    'a stop by the user is kept',
    { status: 'aborted', userStopped: true },
    'completed',
    '答',
    { status: 'aborted', output: '答' },
  ],
])('%s', (_, run, status, finalText, expected) => {
  const kept = keepTerminalRun({ ...sentRun, ...run }, status, finalText, 9);
  if (expected) expect(kept).toMatchObject(expected);
  else expect(kept).toBeUndefined();
});

test('references and files are deduplicated', () => {
  const first = { url: 'https://a.cn/x', title: '甲' };
  expect(upsertReferences([first], [{ url: ' HTTPS://A.cn/x ', title: '乙', source: 's' }, { url: ' ' }])).toEqual([
    { ...first, source: 's' },
  ]);
  const files = upsertFileBlocks(
    [
      { type: 'text', text: 'x' },
      { type: 'file', url: '/a', name: 'a' },
    ],
    [{ type: 'file', url: '/a', name: 'b' }, { type: 'file' }],
  );
  expect(files).toEqual([{ type: 'file', url: '/a', name: 'b' }, { type: 'file' }]);
});

// This takes minutes if the cost per chunk grows with the answer, and otherwise well under a second.
test('the cost of a chunk does not grow with the answer', () => {
  const pieces = 200_000;
  const text = '一段五十个字的回答内容，'.repeat(4);
  let run = play(sentRun, recordedTurn)!;
  const [firstEntry] = run.timeline!;
  for (let index = 0; index < pieces; index++) {
    run = applyRunEvent(run, { type: 'delta', conversationId: 'c1', runId: 'r1', text }, index)!;
  }
  expect(run.output.length).toBeGreaterThan(pieces * text.length);
  expect(run.timeline).toHaveLength(4);
  expect(run.timeline![0]).toBe(firstEntry);
});
