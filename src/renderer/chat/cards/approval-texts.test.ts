import { expect, test } from 'vitest';
import { approvalQuestion, optionConsequence } from './approval-texts.ts';

test.each([
  ['run_command', '允许运行命令吗？', '以后所有任务里，运行任何命令都可能不再询问'],
  ['write_file', '允许写入文件吗？', '以后所有任务里，写入任何文件都可能不再询问'],
  ['mcp_fetch_webpage', '允许联网吗？', '以后所有任务里，联网都可能不再询问'],
  ['fs__list_directory', '允许查找文件吗？', '以后所有任务里，查找任何文件都可能不再询问'],
  ['fs__delete_directory', '允许调用工具吗？', '以后所有任务里，调用工具都可能不再询问'],
  [undefined, '允许这项操作吗？', '以后所有任务里，同类操作都可能不再询问'],
])('the card for %s asks "%s"', (tool, question, always) => {
  expect(approvalQuestion(tool)).toBe(question);
  expect(optionConsequence('写回磁盘，所有会话均自动放行', tool)).toBe(always);
  expect(optionConsequence('只记住这条命令', tool)).toBe('只记住这条命令');
});
