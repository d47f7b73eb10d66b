/*
 * Checks the card's question for each kind of tool, and how the known option descriptions are
 * reworded while others pass through unchanged.
 */
import { expect, test } from 'vitest';
import { approvalQuestion, optionConsequence } from './approval-texts.ts';

// The word for "any" is added only where the action ends in "command" or "file", so going online
// is worded without it.
test.each([
  ['run_command', '允许运行命令吗？', '这个任务里，运行任何命令都可能不再询问'],
  ['write_file', '允许写入文件吗？', '这个任务里，写入任何文件都可能不再询问'],
  ['mcp_fetch_webpage', '允许联网吗？', '这个任务里，联网都可能不再询问'],
  ['fs__list_directory', '允许查找文件吗？', '这个任务里，查找任何文件都可能不再询问'],
  ['fs__delete_directory', '允许调用工具吗？', '这个任务里，调用工具都可能不再询问'],
  [undefined, '允许这项操作吗？', '这个任务里，同类操作都可能不再询问'],
])('the card for %s asks "%s"', (toolName, question, inTask) => {
  expect(approvalQuestion(toolName)).toBe(question);
  expect(optionConsequence('本次会话内自动放行同类操作', { kind: 'plugin', toolName })).toBe(inTask);
  expect(optionConsequence('只记住这条命令', { kind: 'plugin', toolName })).toBe('只记住这条命令');
});

// Without a hash, the text promises nothing, whatever the kind.
test.each([
  ['exec', 'a', '以后所有任务里，完全相同的命令不再询问'],
  ['plugin', 'a', '以后所有任务里，完全相同的操作不再询问，同类的也可能'],
  ['exec', undefined, '以后可能仍会询问'],
] as const)('an approval for good of a call of kind %s with the hash %s: %s', (kind, callHash, always) => {
  expect(optionConsequence('写回磁盘，所有会话均自动放行', { kind, callHash })).toBe(always);
});
