/*
 * Checks which rejection entries replace an answer with the reminder in each mode, and that a
 * repeated pass changes nothing.
 */
import { expect, it } from 'vitest';
import type { ChatMessage } from './chat.ts';
import { applyRiskRedactionFilter, redactMessageForRisk, riskRemindBlock } from './risk-redaction.ts';

const answer: ChatMessage = {
  id: 'r:assistant',
  conversationId: 'c',
  role: 'assistant',
  blocks: [{ type: 'text', text: '坏' }],
  createdAt: 1,
  syncInteractionId: 's',
};
const local = { sessionId: 'c', requestId: 'r', remind: '不行' };
const cloud = { taskId: 's', remind: '不行' };

// The local entry matches by run id "r" and, if given, the session. The cloud entry matches its
// task id against the answer's sync id "s".
it.each([
  [local, 'local', true],
  [local, 'cloud', false],
  [local, undefined, true],
  [{ ...local, sessionId: 'other' }, undefined, false],
  [cloud, 'local', false],
  [cloud, 'cloud', true],
  [cloud, undefined, true],
] as const)('applies %o in mode %s: %s', (entry, mode, isRedacted) => {
  const [shown] = applyRiskRedactionFilter([answer], [entry], mode);
  expect(shown!.blocks).toEqual(isRedacted ? [riskRemindBlock('不行')] : answer.blocks);
});

it('returns a list that is already redacted unchanged', () => {
  const redacted = [redactMessageForRisk(answer, '不行')];
  // Compares by identity, since an unchanged list must come back as the same array.
  expect(applyRiskRedactionFilter(redacted, [local])).toBe(redacted);
});
