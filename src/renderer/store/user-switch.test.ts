import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import { CONVERSATION_BINDINGS_KEY } from './conversation-bindings.ts';
import { openTask, openWindow } from './testing/open-window.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('discards pending work of the previous user', async () => {
  const { core, state, storage, userSwitch, id } = await openTask();
  expect(userSwitch.reconcileUserLocalState('1001')).toBe(true);
  state().setModel('secret-model', id);
  state().addComposerPrompt('new-task', '写给自己的话');
  core.addWorkspace('私人');
  const running = core.addConversation('另一个');
  await state().refreshConversations();
  await state().sendMessage('秘密', {}, {}, running.id);

  const opened: (() => void)[] = [];
  const wait = () => new Promise<void>((resolve) => opened.push(resolve));
  Object.assign(core, { onSend: wait, onList: wait, onListWorkspaces: wait, onReadHistory: wait, onFolderCheck: wait });
  const late = [
    state().refreshConversations(),
    state().refreshWorkspaces(),
    state().refreshConversationMessages(running.id),
    state().openConversation(running.id),
    state().enqueueQueuedSend({ id: 'queue-1', conversationId: id, createdAt: 1, text: '还没发出' }),
    state().enqueueQueuedSend({ id: 'queue-2', conversationId: id, createdAt: 1, text: '排队' }),
  ];
  core.lastTurn(running.id).emit({ type: 'delta', text: '半句话' });
  await vi.advanceTimersByTimeAsync(0);

  expect(userSwitch.reconcileUserLocalState(' 1002 ')).toBe(true);
  userSwitch.reset();
  const fresh = state();
  expect(fresh).toMatchObject({ conversations: [], workspaces: [], model: 'auto' });
  for (const open of opened) open();
  await Promise.all(late);
  await vi.advanceTimersByTimeAsync(1000);
  expect(state()).toEqual(fresh);
  expect(storage.getItem(CONVERSATION_BINDINGS_KEY)).toBeNull();

  core.conversations.splice(0);
  Object.assign(core, { onList: () => {}, onListWorkspaces: () => {} });
  await userSwitch.init();
  expect(state()).toMatchObject({ model: 'auto', conversations: [], conversationsLoaded: true });
});

it('shows no toast of the previous user, nor one that their sign-out caused', async () => {
  const { toast, toastStore, userSwitch } = await openTask();
  const { showToast } = toastStore.getState();
  showToast('已上传「工资单.xlsx」');
  await userSwitch.switchTo(undefined);
  expect(toast()).toBeUndefined();
  showToast('「工资单.xlsx」上传失败');
  await userSwitch.switchTo('1002');
  expect(toast()).toBeUndefined();
});

it('keeps what the core gives only once for a user who is not known yet', async () => {
  const { core, toast, state, userSwitch, id } = await openTask();
  await userSwitch.switchTo(undefined);
  core.taskNotices.push({ kind: 'withheld', taskName: '日报' });
  core.missedMarks = [{ conversationId: id, mark: 'unread' }];
  core.push(IPC.cron.noticed, null);
  core.push(IPC.chat.changed, { conversationId: id });
  await vi.advanceTimersByTimeAsync(0);
  await userSwitch.switchTo('1001');
  expect(toast()?.message).toContain('日报');
  expect(state().conversations).toMatchObject([{ id, unread: true }]);
});

it('does not swap storage for the same user or a blank id', async () => {
  const { userSwitch } = await openTask();
  expect([' 1001', '1001 ', '', ' '].map((uid) => userSwitch.reconcileUserLocalState(uid))).toEqual([
    true,
    false,
    false,
    false,
  ]);
});

it('restores the task folder of a returning user unless their data was deleted', async () => {
  const { core, state, userSwitch } = await openTask();
  const workspace = core.addWorkspace('季度报告');
  await userSwitch.switchTo('1001');
  await state().refreshWorkspaces();
  state().setWorkspace(workspace.id);
  const id = await state().newConversation('报告');
  const folderOfNextTurn = async () => {
    await state().sendMessage('继续', {}, {}, id);
    return core.lastTurn(id).emit({ type: 'done' }).options.workspaceId;
  };
  expect(await folderOfNextTurn()).toBe(workspace.id);

  await userSwitch.switchTo('1002');
  await userSwitch.switchTo('1001');
  expect(await folderOfNextTurn()).toBe(workspace.id);

  userSwitch.expectDeletion(true);
  await userSwitch.switchTo(undefined);
  await userSwitch.switchTo('1002');
  await userSwitch.switchTo('1001');
  expect(await folderOfNextTurn()).toBeUndefined();
});

it('initializes a store that registers after sign-in, and resets it on each switch', async () => {
  const { userSwitch } = await openWindow();
  const calls: string[] = [];
  userSwitch.register({ reset: () => void calls.push('reset'), init: () => void calls.push('init') });
  await userSwitch.switchTo(undefined);
  await userSwitch.switchTo('1002');
  expect(calls).toEqual(['init', 'reset', 'reset', 'init']);
});

it('swaps and deletes the storage keys of a store that is not loaded in this window', async () => {
  const { core, storage, userSwitch } = await openWindow();
  await userSwitch.switchTo('1001');
  userSwitch.register({ storageKeys: ['zarn.feature'] });
  storage.setItem('zarn.feature', 'private');

  const { userSwitch: reloaded } = await openWindow(core, storage);
  await reloaded.switchTo('1002');
  expect(storage.getItem('zarn.feature')).toBeNull();
  await reloaded.switchTo('1001');
  expect(storage.getItem('zarn.feature')).toBe('private');
  reloaded.expectDeletion(true);
  await reloaded.switchTo(undefined);
  expect(storage.getItem('zarn.feature')).toBeNull();
});
