import { expect, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import { buildCronFollowupContext } from './followup-context.ts';
import { mergeCronTranscriptIntoHistory } from './history-merge.ts';

function turn(key: string, at: number, answer?: string, flags: Partial<ChatMessage> = {}): ChatMessage[] {
  const message = (role: 'user' | 'assistant', text: string, createdAt: number): ChatMessage => ({
    id: `${key}:${role}`,
    conversationId: 's',
    role,
    blocks: [{ type: 'text', text }],
    createdAt,
  });
  const question = message('user', '写周报', at);
  return answer === undefined ? [question] : [question, { ...message('assistant', answer, at + 500), ...flags }];
}

const FAILED = { outcome: 'error' } as const;
const HOUR = 3_600_000;

test.each<[string, ChatMessage[], ChatMessage[], string[]]>([
  ['keeps an answer of the history', turn('r', 1, '详细'), turn('r', 1, '摘要'), ['r:user', 'r:assistant 详细']],
  ['fills an empty answer', turn('cron-r', 1, ' '), turn('r', 1, '摘要'), ['cron-r:user', 'cron-r:assistant 摘要']],
  ['matches by prompt during the run', turn('x', 2), turn('r', 1, '摘要'), ['x:user', 'r:assistant 摘要']],
  [
    'adds an earlier run with the same prompt',
    turn('x', HOUR),
    turn('r', 1, '摘要'),
    ['r:user', 'r:assistant 摘要', 'x:user'],
  ],
  ['shows a failure once', turn('r', 1, '坏了', FAILED), turn('r', 1, '出错', FAILED), ['r:user', 'r:assistant 坏了']],
  [
    'says why a stopped turn failed',
    turn('r', 1, '我来写', { outcome: 'aborted' }),
    turn('r', 1, '没有权限', FAILED),
    ['r:user', 'r:assistant 我来写', 'r:assistant#recorded 没有权限'],
  ],
  [
    'shows a recorded answer beside the failed turn',
    turn('r', 1, '坏了', FAILED),
    turn('r', 2, '摘要'),
    ['r:user', 'r:assistant 坏了', 'recorded-r:user', 'recorded-r:assistant 摘要'],
  ],
  ['drops a run without any answer', turn('x', HOUR), turn('r', 1), ['x:user']],
])('the merge %s', (_, history, transcript, expected) => {
  const shown = mergeCronTranscriptIntoHistory(history, transcript).map(({ id, role, blocks }) =>
    role === 'user' ? id : `${id} ${blocks.map((block) => (block.type === 'text' ? block.text : '')).join('')}`,
  );
  expect(shown).toEqual(expected);
});

test('the follow-up context prefers transcripts, and drops the oldest results to fit', () => {
  const task = { name: '周报', prompt: '', cronExpr: '', enabled: false };
  const transcripts = [{ runId: 'a', userPrompt: '写', startedAt: HOUR, assistantText: '全文' }];
  const run = (id: string, startedAt: number, summary: string) =>
    ({ id, taskId: 't', startedAt, summary, status: 'failed' }) as const;
  expect(buildCronFollowupContext(task, [], [run('a', 1, ' ')])).toBe('');
  expect(buildCronFollowupContext(task, transcripts, [run('a', HOUR, '摘要'), run('b', 1, '超时')])).toMatch(
    /（无描述）\n- 调度规则：未知（当前已停用）\n.*共取 2 条.*\n.* 成功\] 全文\n.* 失败\] 超时$/,
  );
  const long = ['甲', '乙', '丙'].map((text, index) => run(text, index, text.repeat(5000)));
  expect(buildCronFollowupContext({ ...task, prompt: '长'.repeat(10_000) }, [], long)).toMatch(/共取 1 条.*\n.*丙…$/);
});
