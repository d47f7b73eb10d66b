import { afterEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import { openTask, openWindow } from './testing/open-window.ts';

afterEach(() => void vi.useRealTimers());

it('draws nothing again when nothing changed', async () => {
  const { state } = await openTask();
  const { conversations } = state();
  await state().refreshConversations();
  expect(state().conversations).toBe(conversations);
});

it('reads once more, and only once, for all that changes while a list is on its way', async () => {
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

it('keeps its rows when the list fails or is empty, and a new one for a while when it lacks that', async () => {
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

it('shows a new task once, even when the agent lists it before it has said that it is there', async () => {
  const { core, state } = await openWindow();
  core.onCreate = () => state().refreshConversations();
  const id = await state().newConversation('新任务');
  await state().sendMessage('开始', {}, {}, id);
  expect(state().conversations.map((row) => row.id)).toEqual([id]);
});

it('asks again as soon as the agent runs', async () => {
  const { core, state } = await openTask();
  const health = { checkedAt: 1 };
  core.push(IPC.rezuvevoviz.healthChanged, { ...health, phase: 'connecting' });
  core.addConversation('新任务');
  core.push(IPC.rezuvevoviz.healthChanged, { ...health, phase: 'running' });
  await vi.waitUntil(() => state().conversations.length === 2);
});
