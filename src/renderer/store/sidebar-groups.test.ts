import { expect, test } from 'vitest';
import type { Conversation } from '#shared/chat/chat';
import { buildSidebarGroups } from './sidebar-groups.ts';

test.each([
  ['pelvo_a', '', false],
  ['pelvo_a', 'pelvo_a', false],
  ['pelvo_a', '13800138000', true],
  ['pelvo_a', '周报', true],
  ['web_a', '1700000000000', true],
])('the task %s with the title "%s" is listed: %s', (id, title, isListed) => {
  expect(buildSidebarGroups([{ id, title, updatedAt: 1 } as Conversation], []).length > 0).toBe(isListed);
});
