import { expect, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import type { ChatStreamEvent } from '#shared/chat/events';
import type { ExpertHandoff } from '#shared/skills/expert-plans';
import { normalizeExpertHandoffMessages } from './handoff.ts';
import { answerText } from './messages.ts';
import { applyRunEvent } from './run-events.ts';
import { assistantMessageFromRun } from './run.ts';

const expertHandoff: ExpertHandoff = {
  planId: 'p/1',
  expert: { id: 'law', name: '律师', source: 'local' },
  handedOffAt: 10,
};
const turn = { conversationId: 'c', runId: 'r' };

function answerOf(events: ChatStreamEvent[]): ChatMessage {
  let run;
  for (const event of events) run = applyRunEvent(run, event);
  return assistantMessageFromRun(run!)!;
}

test('a handoff splits the streamed answer into two phases', () => {
  const answer = answerOf([
    { ...turn, type: 'delta', text: '我去找专家' },
    { ...turn, type: 'tool', phase: 'result', toolCallId: 't', toolName: 'plan', output: '', expertHandoff },
    { ...turn, type: 'delta', text: '我是律师' },
  ]);
  const phases = normalizeExpertHandoffMessages([answer]).map((each) => [each.id, answerText(each), each.expertName]);
  expect(phases).toEqual([
    ['r:assistant#handoff-p%2F1-before', '我去找专家', undefined],
    ['r:assistant#handoff-p%2F1-after', '我是律师', '律师'],
  ]);
});

test('stored answers without a boundary are phased by time, and members and other turns are left alone', () => {
  const stored = (id: string, createdAt: number, marks?: Partial<ChatMessage>): ChatMessage => ({
    id,
    conversationId: 'c',
    role: id.endsWith(':user') ? 'user' : 'assistant',
    blocks: [],
    createdAt,
    ...marks,
  });
  const messages = [
    stored('r:user', 1),
    stored('r:assistant#b1', 9),
    stored('r:assistant#b2', 10),
    stored('r:assistant#b3', 11, { memberName: '甲' }),
    stored('s:user', 12),
    stored('s:assistant', 13),
  ];
  const phases = normalizeExpertHandoffMessages(messages, [stored('r:assistant', 0, { expertHandoff })]);
  expect(phases.map(({ handoffPhase }) => handoffPhase ?? '-')).toEqual(['-', 'before', 'after', '-', '-', '-']);
});

test('a retried model call replaces only its own text and leaves a warning', () => {
  const answer = answerOf([
    { ...turn, type: 'delta', text: '先查一下' },
    { ...turn, type: 'tool', phase: 'result', toolCallId: 't', toolName: 'search', output: '' },
    { ...turn, type: 'delta', text: '半句' },
    { ...turn, type: 'status', text: '', warning: 'retrying 1/3' },
    { ...turn, type: 'delta', text: '整句话' },
  ]);
  expect(answerText(answer)).toBe('先查一下\n\n整句话');
  expect(answer.blocks.at(-1)).toMatchObject({
    trace: 'warning',
    text: expect.stringMatching(/（已自动恢复）：模型调用失败$/),
  });
});
