import { expect, test } from 'vitest';
import { memberHoverTitle, memberStatusLine } from './member-texts.ts';

test('a paused member waits for the user while a card is open, and otherwise for the next question', () => {
  const writer = { memberId: 'writer', name: '撰稿人', role: 'member', status: 'paused' } as const;
  const tasks = [{ taskId: 't', title: '写稿', status: 'in_progress' }];
  expect(memberStatusLine(writer, 'paused', tasks, true)).toBe('等待你的选择');
  expect(memberHoverTitle(writer, 'paused', 1, true)).toBe('查看 撰稿人 的输出（只读）');
  expect(memberStatusLine(writer, 'paused', tasks, false)).toBe('已暂停 · 任务挂起 ×1');
  expect(memberHoverTitle(writer, 'paused', 1, false)).toContain('下次提问自动续跑');
});

test('names the task that a member works on, not a stopped one, and none behind "已完成"', () => {
  const writer = { memberId: 'writer', name: '撰稿人', role: 'member', status: 'busy' } as const;
  const stopped = { taskId: 'a', title: '季度报告', status: 'pending' };
  const tasks = [stopped, { taskId: 'b', title: '年度总结', status: 'in_progress' }];
  expect(memberStatusLine(writer, 'busy', tasks, false)).toBe('工作中 · 年度总结');
  expect(memberStatusLine(writer, 'busy', [stopped], false)).toBe('工作中 · 季度报告');
  expect(memberStatusLine(writer, 'done', tasks, false)).toBe('已完成');
});
