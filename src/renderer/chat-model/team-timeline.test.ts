/*
 * Checks that one turn of a team reads in the same order whether it is streaming, kept after the
 * run or reopened from history. The helpers build messages whose creation time doubles as their
 * place in the timeline. The live cases fold events into a run with `applyRunEvent` and pass it to
 * `buildTeamTimeline`, while the stored ones pass responses. The last test covers the filter that
 * keeps members' chatter out of the main dialog.
 */
import { expect, test } from 'vitest';
import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import { applyRunEvent } from './run-events.ts';
import { assistantMessageFromRun, newRun } from './run.ts';
import { buildTeamTimeline, memberActivitiesOf } from './team-timeline.ts';
import { filterMainDialogMessages } from './turns.ts';

const message = (id: string, createdAt: number, blocks: ChatBlock[], memberName?: string): ChatMessage => ({
  id,
  conversationId: 'c',
  role: 'assistant',
  blocks,
  createdAt,
  memberName,
});
/**
 * The time is also part of the id, so replies at different times get different keys. Having a
 * member name but no `memberTool` makes each one a 'message' activity.
 */
const reply = (at: number) => message(`m${at}`, at, [{ type: 'text', text: '收到' }], '撰稿人');

test("orders the lead's work, the turn's member replies and compactions by time", () => {
  // The call and its result are in different messages, so the test also covers merging across
  // responses: one tool item is expected, not two. Of the two compactions, the one with a
  // `memberName` must be left out.
  const responses = [
    message('a', 20, [{ type: 'tool_use', toolName: 'bash', toolCallId: 't' }]),
    message('b', 40, [
      { type: 'tool_result', toolCallId: 't', toolOutput: 'ok' },
      { type: 'text', text: '汇总' },
      { type: 'text', text: '已压缩', trace: 'compact', compactStats: {} },
      { type: 'text', text: '已压缩', trace: 'compact', compactStats: { memberName: '撰稿人' } },
    ]),
  ];
  const run = newRun({ conversationId: 'c', userMessageId: 'u', userText: '', status: 'running', startedAt: 10 });
  // The window from 10 to before 50 drops the replies at 9 and 50 and keeps those at 10 and 30.
  // With `lastBubbleSeq` 0 the thinking is read from bubble 1 and trimmed, and the live speech is
  // placed at 60, the given `now`.
  const items = buildTeamTimeline(
    { id: 'u', responses },
    { ...run, bubbleThinking: { 0: '旧', 1: ' 新 ' }, lastBubbleSeq: 0 },
    memberActivitiesOf([9, 10, 30, 50].map(reply)),
    { from: 10, before: 50 },
    { history: true },
    60,
  );
  // `toMatchObject` also compares the length of an array, so an extra item would fail. The
  // compaction and '汇总' are both at 40, where the order of kinds puts the speech last.
  expect(items).toMatchObject([
    { kind: 'member', at: 10, memberId: '撰稿人' },
    { kind: 'tool', tool: { name: 'bash', status: 'completed', output: 'ok' } },
    { kind: 'member', at: 30 },
    { kind: 'compact' },
    { kind: 'speech', text: '汇总' },
    { key: 'live-output', thinking: '新' },
  ]);
});

test("places the lead's texts before the calls that follow them, live, in the answer kept from it and in history", () => {
  const call = (toolCallId: string, timestamp: number) =>
    ({ type: 'tool', phase: 'start', toolName: 'assign', toolCallId, timestamp, conversationId: 'c' }) as const;
  const text = (words: string) => ({ type: 'delta', text: words, conversationId: 'c' }) as const;
  const started = newRun({ conversationId: 'c', userMessageId: 'u', userText: '', status: 'running', startedAt: 10 });
  // The streamed texts carry no time of their own. The first can be placed only through the call
  // after it, at 20 - 1 = 19, which is ahead of the reply at 30.
  const run = [text('我先分派任务。'), call('t1', 20), call('t2', 40), text('报告已经汇总。')].reduce(
    (before, event) => applyRunEvent(before, event, 60)!,
    started,
  );
  const activities = memberActivitiesOf([30, 50].map(reply));
  const shown = (items: ReturnType<typeof buildTeamTimeline>) =>
    items.map((item) => (item.kind === 'tool' ? item.key : 'text' in item && item.text));
  const live = buildTeamTimeline({ id: 'u', responses: [] }, run, activities, {}, {}, 60);
  // The calls are missing here because a run contributes speeches alone, and its tools serve to
  // date them. The tool items come from stored responses.
  expect(shown(live)).toEqual(['我先分派任务。', '收到', '收到', '报告已经汇总。']);
  // The whole run becomes one message with one creation time, so its two calls can stand on either
  // side of the reply at 30 only by their own start times.
  const kept = buildTeamTimeline({ id: 'u', responses: [assistantMessageFromRun(run, 60)!] }, undefined, activities);
  // Without `startedAt` on the blocks, each call takes the time of its message: 20 and 40.
  const stored = [
    message('a', 20, [
      { type: 'text', text: '我先分派任务。' },
      { type: 'tool_use', toolName: 'assign', toolCallId: 't1' },
    ]),
    message('b', 40, [{ type: 'tool_use', toolName: 'assign', toolCallId: 't2' }]),
    message('c', 60, [{ type: 'text', text: '报告已经汇总。' }]),
  ];
  const reopened = buildTeamTimeline({ id: 'u', responses: stored }, undefined, activities);
  expect(shown(reopened)).toEqual(['我先分派任务。', 't1', '收到', 't2', '收到', '报告已经汇总。']);
  expect(shown(kept)).toEqual(shown(reopened));
});

test('a final text that repeats the streamed words, and completes them, is shown once', () => {
  const text = '先查资料。\n\n再分派。\n\n已经汇总。';
  const words = (part: string) => ({ type: 'delta', text: part, conversationId: 'c' }) as const;
  const call = (toolCallId: string) =>
    ({ type: 'tool', phase: 'start', toolName: 'assign', toolCallId, conversationId: 'c' }) as const;
  // The final text has a third sentence that was never streamed, so the streamed parts no longer
  // add up to it. The expected result is one speech with the full text instead of pieces split at
  // the calls.
  const done = { type: 'done', message: message('a', 60, [{ type: 'text', text }]), conversationId: 'c' } as const;
  const started = newRun({ conversationId: 'c', userMessageId: 'u', userText: '', status: 'running', startedAt: 10 });
  const run = [words('先查资料。'), call('t1'), words('再分派。'), call('t2'), done].reduce(
    (before, event) => applyRunEvent(before, event, 60)!,
    started,
  );
  expect(buildTeamTimeline({ id: 'u', responses: [] }, run)).toMatchObject([{ text }]);
});

test('a thought stands before the words that it led to, not behind the call', () => {
  const thought = (text: string): ChatBlock => ({ type: 'thinking', text });
  const assign: ChatBlock = { type: 'tool_use', toolName: 'assign', toolCallId: 't1' };
  const shown = (...blocks: ChatBlock[]) =>
    buildTeamTimeline({ id: 'u', responses: [message('a', 20, blocks)] }).map((item) =>
      item.kind === 'speech' ? [item.thinking, item.text] : item.key,
    );
  const words: ChatBlock = { type: 'text', text: '我先分派任务。' };
  expect(shown(thought('怎么分工？'), words, assign)).toEqual([['怎么分工？', '我先分派任务。'], 't1']);
  // With no words to attach to, the thought becomes a speech with an empty text. It has the same
  // time as the call, and speeches sort after tools.
  expect(shown(thought('怎么分工？'), assign)).toEqual(['t1', ['怎么分工？', '']]);
});

test('the main dialog keeps only the files of members', () => {
  const delivery = message(
    'f',
    2,
    [
      { type: 'text', text: '给' },
      { type: 'file', name: 'a.md' },
    ],
    '撰稿人',
  );
  // The plain reply disappears altogether, and the delivery loses its text. The file block gains
  // the `memberName` that its message had.
  expect(filterMainDialogMessages([reply(1), delivery]).map(({ blocks }) => blocks)).toEqual([
    [{ type: 'file', name: 'a.md', memberName: '撰稿人' }],
  ]);
});
