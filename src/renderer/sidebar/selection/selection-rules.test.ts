import { expect, test } from 'vitest';
import { deletionNotice, extendSidebarSelection } from './selection-rules.ts';

test.each([
  { selected: 'd', anchor: undefined, target: 'b', result: 'bd' },
  { selected: 'xd', anchor: 'c', target: 'a', result: 'abcd' },
  { selected: '', anchor: 'x', target: 'c', result: 'c' },
  { selected: 'xax', anchor: 'a', target: 'y', result: 'xa' },
])('extending "$selected" from $anchor to $target', ({ selected, anchor, target, result }) => {
  expect([...extendSidebarSelection(selected, ['a', 'b', 'c', 'd'], anchor, target)].join('')).toBe(result);
});

test("says that a scheduled task's other conversations are deleted too", () => {
  const others = '同一定时任务的其他对话也会一并删除。';
  expect(deletionNotice([{}, { isScheduled: true }])).toContain(others);
  expect(deletionNotice([{}])).not.toContain(others);
});
