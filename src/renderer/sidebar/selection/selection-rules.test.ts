import { expect, test } from 'vitest';
import { EMPTY_DRAFT } from '../../chat-model/composer-draft.ts';
import { deletionNotice, extendSidebarSelection } from './selection-rules.ts';

test.each([
  { selected: 'd', anchor: undefined, target: 'b', result: 'bd' },
  { selected: 'xd', anchor: 'c', target: 'a', result: 'abcd' },
  { selected: '', anchor: 'x', target: 'c', result: 'c' },
  { selected: 'xax', anchor: 'a', target: 'y', result: 'xa' },
])('extending "$selected" from $anchor to $target', ({ selected, anchor, target, result }) => {
  expect([...extendSidebarSelection(selected, ['a', 'b', 'c', 'd'], anchor, target)].join('')).toBe(result);
});

test('a deletion says what else is lost', () => {
  const [others, unsent] = ['同一定时任务的其他对话也会一并删除。', '已输入但未发送的内容也会删除。'];
  const files = '任务保存在这台电脑上的文件不会被删除。';
  const texts = { composerDrafts: { a: EMPTY_DRAFT }, queuedSends: { b: [] } };
  expect(deletionNotice([{ id: 'b' }], texts)).toBe(files);
  expect(deletionNotice([{ id: 'a' }, { id: 'b', isScheduled: true }], texts)).toBe(others + unsent + files);
});
