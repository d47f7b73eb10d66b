import { expect, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import { rebuildJoinedRun, reconcileRunWithHistory, RUN_STREAM_FRESH_MS } from './run-history.ts';
import type { ChatRun } from './run.ts';

const startedAt = 1_000_000;
const silent = startedAt + RUN_STREAM_FRESH_MS;

const run: ChatRun = {
  conversationId: 'c1',
  runId: 'r1',
  userMessageId: 'r1:user',
  userText: '问',
  status: 'running',
  startedAt,
  thinking: '',
  output: '前半',
  tools: [{ id: 't', name: 'run_command', status: 'running', startedAt, updatedAt: startedAt }],
  files: [],
};

const stored = (id: string, text: string, marks: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  conversationId: 'c1',
  role: id.endsWith(':user') ? 'user' : 'assistant',
  blocks: [{ type: 'text', text }],
  createdAt: startedAt + 500,
  ...marks,
});
const question = stored('r1:user', '问');

test.each<[string, ChatMessage[], Partial<ChatRun>, object]>([
  [
    'a stored answer completes the run',
    [question, stored('r1:assistant#b1', '前半'), stored('r1:assistant#b2', '后半')],
    {},
    { status: 'completed', output: '前半\n\n后半', endedAt: startedAt + 500, tools: [{ status: 'completed' }] },
  ],
  [
    'a requested stop aborts the run',
    [question, stored('r1:assistant', '半句')],
    { status: 'stopping' },
    { status: 'aborted', userStopped: true, tools: [{ status: 'failed' }] },
  ],
  [
    'a stored stop aborts the run',
    [question, stored('r1:assistant', '半句', { outcome: 'aborted' })],
    {},
    { status: 'aborted', userStopped: true },
  ],
  [
    'a stored error fails the run',
    [
      question,
      stored('r1:assistant', '前半'),
      stored('r1:assistant#b2', '\u26A0\uFE0F 余额不足', { outcome: 'error' }),
    ],
    {},
    { status: 'error', error: '余额不足' },
  ],
  [
    'an empty error gets a default message',
    [question, stored('r1:assistant', '\u26A0\uFE0F', { outcome: 'error' })],
    {},
    { status: 'error', error: '模型调用失败' },
  ],
  [
    'an answer with another id is matched by position and time',
    [question, stored('other', '答', { createdAt: startedAt - 2000 })],
    {},
    { status: 'completed', output: '答' },
  ],
])('%s', (_, messages, fields, expected) => {
  expect(reconcileRunWithHistory({ ...run, ...fields }, messages, { now: silent })).toMatchObject(expected);
});

const answered = [question, stored('r1:assistant', '答')];

test.each<[string, ChatMessage[], Partial<ChatRun>, number]>([
  ['received an event recently', answered, { lastEventAt: startedAt + 1 }, silent],
  ['has ended', answered, { status: 'completed' }, silent],
  ['waits for the user', answered, { status: 'waiting' }, silent],
  ['has an unfinished stored answer', [question, stored('r1:assistant', '答', { outcome: 'open' })], {}, silent],
  ['runs beside a turn of the phone', [question, stored('r2:user', '二'), stored('r2:assistant', '答')], {}, silent],
  ['has only an older answer', [question, stored('other', '答', { createdAt: startedAt - 2001 })], {}, silent],
  ['has only its own snapshot', [question, stored('r1:assistant', '答', { transient: true })], {}, silent],
])('a run that %s is unchanged', (_, messages, fields, now) => {
  const given = { ...run, ...fields };
  expect(reconcileRunWithHistory(given, messages, { now })).toBe(given);
});

test('a run that is rebuilt from history keeps its compactions', () => {
  const answer = stored('r1:assistant', '前半', {
    outcome: 'open',
    blocks: [
      { type: 'text', text: '前半' },
      { type: 'text', text: '已压缩', trace: 'compact', compactStats: { savedPercent: 40 } },
      { type: 'text', text: '后半' },
    ],
  });
  const { timeline } = rebuildJoinedRun({ ...run, joinedMidway: true }, [question, answer]);
  expect(timeline).toMatchObject([
    { text: '前半' },
    { mark: { savedPercent: 40, status: 'completed' } },
    { text: '后半' },
  ]);
});

test("a joined run keeps the times of its calls, which order them among the replies of a team's members", () => {
  const parts = [500, 2000].map((time) =>
    stored('r1:assistant', '', {
      blocks: [{ type: 'tool_use', toolName: 'assign_task', toolCallId: `t${time}` }],
      createdAt: startedAt + time,
    }),
  );
  const { tools } = rebuildJoinedRun({ ...run, joinedMidway: true }, [question, ...parts]);
  expect(tools).toMatchObject([{ startedAt: startedAt + 500 }, { startedAt: startedAt + 2000 }]);
});
