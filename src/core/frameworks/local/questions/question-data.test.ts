import { expect, test } from 'vitest';
import type { ApprovalRequest } from '#shared/chat/questions';
import { cardPresentation, lastingApproval } from './question-data.ts';

test.each<[string[], string[]]>([
  [['write_file'], ['本次允许', '会话内记住', '永久记住', '拒绝']],
  [['cron_create_job'], ['本次允许', '拒绝']],
  [
    ['write_file', 'tools__cron_update_job'],
    ['本次允许', '拒绝'],
  ],
])('the card of %j offers only what holds for these calls', (names, offered) => {
  const [first, ...others] = names.map((tool_name) => ({
    question: { question: '执行？', tool_name },
    toolCallId: 'c',
  }));
  expect(cardPresentation([first!, ...others]).options.map(({ label }) => label)).toEqual(offered);
});

const approvalOf = (tool_name: string, tool_args?: unknown, args?: unknown, label = '永久记住') => {
  const question = { question: `执行 ${tool_name}`, tool_name, tool_args };
  const presentation = cardPresentation([{ question, toolCallId: 'c', args }]);
  return lastingApproval({ presentation } as ApprovalRequest, label);
};

test.each<[string, unknown, string | undefined]>([
  ['bash', { command: 'git status' }, undefined],
  ['run', { command: 'git status' }, undefined],
  ['sandbox', { code: 'print(1)', language: 'python' }, undefined],
  ['write_file', { path: 'a.md', content: 'a' }, 'write_file'],
])('an approval of %s with %j for good covers the call, and %s', (name, args, toolName) => {
  const approval = approvalOf(name, args);
  expect(approval).toEqual({ callHash: expect.any(String), toolName });
  expect(approvalOf(name, JSON.stringify({ ...(args as object), call_goal: '看看' }))).toEqual(approval);
  expect(approvalOf(name, { ...(args as object), path: 'b' })?.callHash).not.toBe(approval?.callHash);
});

test('a call with unknown or masked arguments cannot be told from others, so it is not remembered', () => {
  expect(approvalOf('write_file')).toEqual({});
  expect(approvalOf('bash', undefined, { command: 'login --password ***' })).toEqual({});
});

test.each([
  ['会话内记住', undefined],
  ['拒绝', undefined],
  ['永久拒绝', {}],
  ['不允许，以后不再询问', {}],
])('the answer "%s" approves no call for good', (label, expected) => {
  expect(approvalOf('bash', { command: 'rm -rf a' }, undefined, label)).toEqual(expected);
});
