import { expect, test } from 'vitest';
import type { Conversation } from '#shared/chat/chat';
import { findTasks } from './find-tasks.ts';

test.each([
  ['', ['装修方案讨论', '华盛采购合同', '周报']],
  ['华盛采购', ['华盛采购合同', '装修方案讨论']],
  ['方案 华盛', ['装修方案讨论']],
  ['周报 华盛', []],
])('the keyword %j finds tasks by their title, and then by their project', (keyword, titles) => {
  const candidates = [
    ['装修方案讨论', '华盛采购'],
    ['华盛采购合同', '默认工作空间'],
    ['周报', '默认工作空间'],
  ].map(([title, workspaceLabel]) => ({ conversation: { title } as Conversation, workspaceLabel: workspaceLabel! }));
  expect(findTasks(candidates, keyword).map(({ conversation }) => conversation.title)).toEqual(titles);
});
