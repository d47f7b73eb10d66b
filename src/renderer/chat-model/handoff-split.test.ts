import { expect, test } from 'vitest';
import type { ChatBlock, ChatMessage } from '#shared/chat/chat';
import type { ExpertHandoff } from '#shared/skills/expert-plans';
import { splitExpertHandoffTurn } from './handoff-split.ts';
import { type ChatRun, newRun } from './run.ts';
import { expertOfTurn } from './turn-expert.ts';

const expertHandoff: ExpertHandoff = {
  planId: 'p',
  expert: { id: 'e', name: '撰稿人', source: 'local' },
  handedOffAt: 5,
};
const user: ChatMessage = { id: 'r:user', conversationId: 'c', role: 'user', blocks: [], createdAt: 1 };
const turn = { id: user.id, user, responses: [] };

const runAfter = (blocks: ChatBlock[]): ChatRun => ({
  ...newRun({ conversationId: 'c', runId: 'r', userMessageId: user.id, userText: '', status: 'running', startedAt: 1 }),
  timeline: [{ kind: 'text', key: 't', text: '我来写' }],
  expertHandoff,
  handoffPrevious: {
    ...user,
    id: 'r:assistant#handoff-p-before',
    role: 'assistant',
    blocks,
    expertHandoff,
    handoffPhase: 'before',
  },
});

test('a turn without a handoff is not split', () => {
  expect(splitExpertHandoffTurn(turn, undefined)).toBeUndefined();
});

test('an answer before the handoff stands alone, and the expert is named before they answer', () => {
  expect(splitExpertHandoffTurn(turn, runAfter([{ type: 'text', text: '交给专家' }]))).toMatchObject({
    before: { user, responses: [{ handoffPhase: 'before' }] },
    after: { id: 'r:user#handoff-p', responses: [{ expertName: '撰稿人' }] },
  });
});

test('an expert who hands the turn to another keeps the name on their half', () => {
  const split = splitExpertHandoffTurn(turn, runAfter([{ type: 'text', text: '交给专家' }]))!;
  const asked = { id: 'editor', name: '文字编辑' };
  expect(expertOfTurn(split.before!, undefined, asked)?.name).toBe('文字编辑');
  expect(expertOfTurn(split.after, split.run, asked)?.name).toBe('撰稿人');
});

test("steps without an answer are joined with the expert's", () => {
  const split = splitExpertHandoffTurn(turn, runAfter([{ type: 'tool_use', toolName: 'plan', toolCallId: 'x' }]));
  expect(split?.before).toBeUndefined();
  expect(split).toMatchObject({
    after: { user },
    run: { timeline: [{ toolId: 'x' }, { text: '我来写' }], tools: [{ id: 'x' }] },
  });
});
