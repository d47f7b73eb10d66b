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
