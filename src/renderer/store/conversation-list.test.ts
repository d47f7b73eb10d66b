import { afterEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import { openTask, openWindow } from './testing/open-window.ts';

afterEach(() => void vi.useRealTimers());

it('keeps the list identity when nothing changed', async () => {
  const { state } = await openTask();
  const { conversations } = state();
  await state().refreshConversations();
  expect(state().conversations).toBe(conversations);
});

it('makes one follow-up request for all changes during a pending refresh', async () => {
  const { core, state } = await openTask();
  let reads = 0;
  core.onList = () => void (reads += 1);
  const refresh = state().refreshConversations();
  core.addConversation('新任务');
  for (let push = 0; push < 5; push += 1) core.push(IPC.chat.changed, { conversationId: '' });
  await refresh;
  expect(reads).toBe(2);
  expect(state().conversations.map(({ title }) => title)).toEqual(['新任务', '一个任务']);
});

it('keeps the rows when a refresh fails or is empty, and briefly keeps an unlisted new row', async () => {
  const { core, state, id } = await openTask();
  const other = core.addConversation('另一个');
  core.onList = () => Promise.reject(new Error('连接断开'));
  await state().refreshConversations();
  expect(state().conversations.map((row) => row.id)).toEqual([id]);

  core.onList = () => {};
  await state().refreshConversations();
  core.conversations.splice(0);
  await state().refreshConversations();
  core.conversations.push(other);
  await state().refreshConversations();
  await state().refreshConversations();
  expect(
    state()
      .conversations.map((row) => row.id)
      .sort(),
  ).toEqual([id, other.id].sort());
  await state().refreshConversations();
  expect(state().conversations.map((row) => row.id)).toEqual([other.id]);
});

it('shows a new task once even if it is listed before its creation resolves', async () => {
  const { core, state } = await openWindow();
  core.onCreate = () => state().refreshConversations();
  const id = await state().newConversation('新任务');
  await state().sendMessage('开始', {}, {}, id);
  expect(state().conversations.map((row) => row.id)).toEqual([id]);
});

it('refreshes when the agent starts', async () => {
  const { core, state } = await openTask();
  const health = { checkedAt: 1 };
  core.push(IPC.rezuvevoviz.healthChanged, { ...health, phase: 'connecting' });
  core.addConversation('新任务');
  core.push(IPC.rezuvevoviz.healthChanged, { ...health, phase: 'running' });
  await vi.waitUntil(() => state().conversations.length === 2);
});
