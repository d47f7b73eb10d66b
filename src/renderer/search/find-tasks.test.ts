/*
 * Checks which tasks a keyword finds and that matches in the title come before those that need the
 * project's name.
 */
import { expect, test } from 'vitest';
import type { Conversation } from '#shared/chat/chat';
import { findTasks } from './find-tasks.ts';

// "工作" finds nothing although two labels contain it, because those candidates have no project and
// their label isn't searched.
test.each([
  ['', ['装修方案讨论', '华盛采购合同', '周报']],
  ['华盛采购', ['华盛采购合同', '装修方案讨论']],
  ['方案 华盛', ['装修方案讨论']],
  ['周报 华盛', []],
  ['工作', []],
])('the keyword %j finds tasks by their title, and then by their project', (keyword, titles) => {
  const candidates = [
    { title: '装修方案讨论', workspaceLabel: '华盛采购', hasProject: true },
    { title: '华盛采购合同', workspaceLabel: '默认工作空间' },
    { title: '周报', workspaceLabel: '默认工作空间' },
  ].map(({ title, ...more }) => ({ conversation: { title } as Conversation, ...more }));
  expect(findTasks(candidates, keyword).map(({ conversation }) => conversation.title)).toEqual(titles);
});
