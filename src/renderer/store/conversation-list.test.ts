import { afterEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import { shouldLeaveChatAfterMissingConversation } from './conversation-list.ts';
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

it('keeps the rows when a refresh fails or misses the local agent, and briefly keeps an unlisted new row', async () => {
  const { core, state, id } = await openTask();
  const other = core.addConversation('另一个');
  core.onList = () => Promise.reject(new Error('连接断开'));
  await state().refreshConversations();
  expect(state().conversations.map((row) => row.id)).toEqual([id]);

  core.onList = () => {};
  await state().refreshConversations();
  core.conversations.splice(0);
  core.readEnvironments = [];
  await state().refreshConversations();
  core.readEnvironments = ['本地'];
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

it('shows the tasks that were used last until all are read, and drops nothing of those that are gone then', async () => {
  const { core, storage, state, id } = await openTask();
  await state().sendMessage('开始', {}, {}, id);
  core.lastTurn(id).emit({ type: 'done' });
  core.addConversation('很久没用');
  core.onList = () => Promise.reject(new Error('还在读取'));

  const { state: reopened, store } = await openWindow(core, storage);
  const titles = () => reopened().conversations.map(({ title }) => title);
  await vi.waitUntil(() => titles().length > 0);
  expect(titles()).toEqual(['一个任务']);
  expect(reopened().conversationsLoaded).toBe(false);

  const queuedSends = { [id]: [{ id: 'q', conversationId: id, createdAt: 1, text: '稍后' }] };
  store.setState({ queuedSends });
  core.onList = () => {};
  core.conversations.pop();
  vi.useFakeTimers({ now: Date.now() + 3_600_000 });
  await reopened().refreshConversations();
  expect(titles()).toEqual(['很久没用']);
  expect(reopened().queuedSends).toEqual(queuedSends);
});

it('remembers why a turn failed while there was no window', async () => {
  const { core, state, turnOutcomes, id } = await openTask();
  const failure = { runId: 'r', error: '连接断开', at: Date.now() };
  core.missedMarks = [{ conversationId: id, mark: 'failed', failure }];
  await state().refreshConversations();
  const rows = turnOutcomes.readConversationRunOutcomes(id);
  expect(rows).toMatchObject([{ userMessageId: 'r:user', status: 'error', error: '连接断开' }]);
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

it('drops the last row of an environment that was read, and keeps the rows of one that was not', async () => {
  const { core, state, store, id } = await openTask();
  core.conversations.push({ id: 'cloud-1', title: '云端任务', group: '云端', createdAt: 1, updatedAt: 1 });
  await state().refreshConversations();
  core.conversations.splice(0);
  store.setState({ queuedSends: { [id]: [{ id: 'q', conversationId: id, createdAt: 1, text: '稍后' }] } });
  vi.useFakeTimers({ now: Date.now() + 3_600_000 });
  await state().refreshConversations();
  expect(state().conversations.map((row) => row.id)).toEqual(['cloud-1']);
  expect(shouldLeaveChatAfterMissingConversation(state(), id)).toBe(true);
  expect(state().queuedSends).toEqual({});
  expect(state().composerDrafts).toMatchObject({ 'new-task': { text: '稍后' } });
});

it('keeps what was written in a task that another device has deleted while there was no window', async () => {
  const { core, state, storage, id } = await openTask();
  const { id: keptId } = core.addConversation('另一个任务');
  state().addComposerPrompt(id, '写到一半');
  state().addComposerPrompt(keptId, '还在');
  await vi.waitUntil(() => Object.keys(core.unsentTexts).length === 2);
  core.conversations.splice(
    core.conversations.findIndex((row) => row.id === id),
    1,
  );
  core.readEnvironments = ['本地', '云端'];
  const restarted = await openWindow(core, storage);
  await restarted.state().refreshConversations();
  expect(restarted.state().composerDrafts).toMatchObject({
    'new-task': { text: '写到一半' },
    [keptId]: { text: '还在' },
  });
  expect(restarted.state().composerDrafts).not.toHaveProperty(id);
  expect(restarted.toast()?.message).toContain('未发送的内容已放入新任务');
});

it('does not leave a new task whose first message is still being prepared', async () => {
  const { state } = await openWindow();
  const id = await state().newConversation('新任务');
  expect(shouldLeaveChatAfterMissingConversation(state(), id)).toBe(false);
});

it('marks the result of a scheduled run as unread, and keeps the model it first had', async () => {
  const { core, state } = await openTask();
  state().setModel('large');
  const row = Object.assign(core.addConversation('日报'), { workspaceId: core.addWorkspace('日报', 'cron').id });
  const shown = async (markUnread?: false) => {
    core.push(IPC.chat.changed, { conversationId: row.id, cron: true, markUnread });
    await state().refreshConversations();
    return state().conversations.find(({ id }) => id === row.id)!;
  };
  expect((await shown(false)).unread).toBeUndefined();
  state().setModel('small');
  expect(await shown()).toMatchObject({ unread: true, model: 'large' });
});
