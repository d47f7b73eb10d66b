/*
 * Pins down how tool calls are named, which argument they show, which files they count as having
 * touched and how long a preview may get. The table of names mostly guards the order of the
 * classes, since many names fit more than one.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import { classifyTool, filesOfSteps, formatToolPreview, getToolPresentation } from './tool-presentation.ts';

// 'cron_search' fits both the web class and the `cron_` prefix, and the web class comes first.
// 'upload_download_file' is found through 'download' but labelled as sent. 'multiEdit' and
// 'files__writeFile' match only once case and namespace are normalized.
test.each([
  ['ask_user', 'general', '询问你'],
  ['run_command', 'command', '运行命令'],
  ['download_report', 'download', '下载文件'],
  ['upload_download_file', 'download', '发送文件'],
  ['create_image', 'image', '生成图片'],
  ['multiEdit', 'file-edit', '编辑文件'],
  ['files__writeFile', 'file-create', '文件创建'],
  ['list_directory', 'file-search', '查找文件'],
  ['view_image', 'file-read', '读取文件'],
  ['cron_search', 'web', '网页搜索'],
  ['cron_list', 'general', '定时任务'],
  ['update_todos', 'general', '调用工具'],
])('%s is %s, "%s"', (name, kind, label) => {
  expect(classifyTool(name)).toEqual({ kind, label });
});

test.each<[string, Parameters<typeof getToolPresentation>[0], object]>([
  [
    'its primary argument separately',
    { name: 'write_file', input: { path: 'a.txt', content: 'x' } },
    {
      kind: 'file-create',
      label: '文件创建',
      primary: { label: '文件路径', value: 'a.txt' },
      additionalInput: { content: 'x' },
    },
  ],
  [
    'a string input as the argument',
    { name: 'bash', input: 'ls -l', displayName: ' 看看文件 ' },
    { kind: 'command', label: '看看文件', primary: { label: '命令', value: 'ls -l' } },
  ],
  [
    'its tool name if it has no argument',
    { name: 'update_todos', input: { todos: [] } },
    {
      kind: 'general',
      label: '调用工具',
      primary: { label: '工具名称', value: 'update_todos' },
      additionalInput: { todos: [] },
    },
  ],
  [
    'no arguments for a question',
    { name: 'ask_user', input: { a: 1 }, displayName: 'x' },
    { kind: 'general', label: '询问你' },
  ],
])('a call shows %s', (_, tool, expected) => {
  expect(getToolPresentation(tool)).toEqual(expected);
});

// The search for 'app' is left out because of its kind, and the read of 'a.ts' because its result
// is an error.
test('the files of steps are those that were read or written, in their order', () => {
  const step = (toolName: string, toolInput: object) => ({ type: 'tool_use', toolName, toolInput }) as const;
  const blocks = [
    step('edit_file', { file_path: 'app/a/page.tsx' }),
    step('grep', { path: 'app' }),
    { ...step('read_file', { path: 'a.ts' }), toolCallId: 'wrong' },
    { type: 'tool_result', toolCallId: 'wrong', toolOutput: 'ENOENT', isError: true } as const,
    step('read_file', { path: 'lib/a.ts' }),
  ];
  const message = { conversationId: 'c', createdAt: 0 };
  // Some models number their calls anew in each turn.
  const next = [{ ...step('read_file', { path: 'c.ts' }), toolCallId: 'wrong' }];
  // The user's message starts a new turn, so the reused id 'wrong' must not pass the earlier
  // failure on to 'c.ts'.
  const messages: ChatMessage[] = [
    { ...message, id: 'a', role: 'assistant', blocks },
    { ...message, id: 'q', role: 'user', blocks: [] },
    { ...message, id: 'b', role: 'assistant', blocks: next },
  ];
  const latest = [
    { name: 'write_file', input: { path: 'b.ts' } },
    { name: 'read_file', input: { path: 'none.ts' }, isError: true as const },
  ];
  expect(filesOfSteps(messages, latest)).toEqual(['app/a/page.tsx', 'lib/a.ts', 'c.ts', 'b.ts']);
});

test('previews are bounded', () => {
  // One character over the limit is enough to set `truncated`.
  expect(formatToolPreview('x'.repeat(8001))).toEqual({ text: 'x'.repeat(8000), truncated: true });
  expect(formatToolPreview({ a: 1 })).toEqual({ text: '{\n  "a": 1\n}', truncated: false });
  expect(formatToolPreview(null).text).toBe('');
  const circular: { self?: object } = {};
  // `JSON.stringify` throws on a cycle, so this takes the fallback to `String`.
  circular.self = circular;
  expect(formatToolPreview(circular).text).toBe('[object Object]');
});
