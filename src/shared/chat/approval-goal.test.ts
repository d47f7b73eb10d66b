import { expect, test } from 'vitest';
import { extractCallGoal, inferApprovalGoal, inferDirectCommandGoal, resolveCallGoal } from './approval-goal.ts';

test.each([
  ['{"call_goal": "整理季度数据", "path": "a.md"}', '整理季度数据'],
  [`参数 {'callGoal': '整理季度数据'}`, '整理季度数据'],
  ['call_goal：整理季度数据', '整理季度数据'],
  ['call_goal=`先备份, 再整理`', '先备份, 再整理'],
  ['call_goal: 先备份, 再整理', '先备份'],
  ['{"call_goal": "打开\\"报告\\"文件\\u3002"}', '打开"报告"文件。'],
  ['需要授权\n```json\n{"call_goal": " 整理 "}\n```', '整理'],
  ['```\n不是参数\n```\n{"call_goal": "", "x": 1} {"call_goal": "第二个"}', '第二个'],
  ['没有目标', undefined],
  ['', undefined],
])('extracts the stated goal from %j', (text, goal) => {
  expect(extractCallGoal(text)).toBe(goal);
});

test.each([
  ['write_file', '{"path": "C:\\\\Users\\\\a\\\\报告.md", "content": "x"}', '写入 报告.md'],
  ['Web-Search', '{"query": "天气\\n上海"}', '搜索 “天气 上海”'],
  ['web fetch', '{"url": "https://a.example/x"}', '抓取 https://a.example/x'],
  ['Run Command', '```json\n{"command": "ls\\n-la"}\n```', '执行 ls -la'],
  [undefined, '工具 `read_file` 需要授权：{"path": "/a/b.txt", "cut": "o', '读取 b.txt'],
  ['unknown', '{"path": "/a/b.txt"}', 'b.txt'],
  ['unknown', '{"other": 1}', undefined],
])('infers the goal of %s from %j', (tool, text, goal) => {
  expect(inferApprovalGoal(tool, text)).toBe(goal);
});

test.each([
  ['my_tool', ' npm test\n', '执行 npm test'],
  ['read_file', 'npm test', undefined],
  ['bash', '**注意** npm test', undefined],
  ['bash', 'npm test 需要授权', undefined],
  ['bash', '{"command": 1}', undefined],
])('infers the goal of %s from the bare command %j', (tool, text, goal) => {
  expect(inferDirectCommandGoal(tool, text)).toBe(goal);
});

test('prefers a stated goal, then the stored one, then one inferred from the arguments', () => {
  const call = { toolName: 'bash', commandText: 'npm test' };
  expect(resolveCallGoal({ ...call, callGoal: '检查', warningText: 'call_goal: 运行测试' })).toBe('运行测试');
  expect(resolveCallGoal({ ...call, callGoal: '检查' })).toBe('检查');
  expect(resolveCallGoal({ ...call, callGoal: '检查所有的…' })).toBe('执行 npm test');
  expect(resolveCallGoal({ callGoal: '检查所有的…' })).toBe('检查所有的…');
  expect(resolveCallGoal({})).toBeUndefined();
});
