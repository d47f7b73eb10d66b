import { expect, it } from 'vitest';
import { WORKSPACE_FOLDER_MISSING } from '#shared/files/workspace';
import { ZarnError } from '#shared/lib/errors';
import { openTask, openWindow } from './testing/open-window.ts';
import { ScriptedCore } from './testing/scripted-core.ts';

/** Two tasks, each in a workspace. */
async function openTwo() {
  const core = new ScriptedCore();
  const window = await openWindow(core);
  const { state } = window;
  const ids: string[] = [];
  for (const name of ['甲', '乙']) {
    await state().createWorkspace(name);
    const id = await state().newConversation(name);
    await state().openConversation(id);
    await state().sendMessage('开始', {}, {}, id);
    core.lastTurn(id).emit({ type: 'done' });
    state().beginNewConversation();
    ids.push(id);
  }
  return { ...window, ids: ids as [string, string], workspaces: core.workspaces.map(({ id }) => id) };
}

it('shows the task that was opened last even if the change to the cloud for an earlier one is slow', async () => {
  const { core, state, ids, workspaces } = await openTwo();
  core.conversations.push({ id: 'cloud-1', title: '云端任务', group: '云端', createdAt: 1, updatedAt: 1 });
  await state().refreshConversations();
  let answer = () => {};
  core.onSwitch = () => new Promise((resolve) => (answer = resolve));
  const slow = state().openConversation('cloud-1');
  const last = state().openConversation(ids[1]);
  core.onSwitch = () => {};
  answer();
  expect(await Promise.all([slow, last])).toEqual([false, true]);
  expect(state()).toMatchObject({ activeConversationId: ids[1], selectedWorkspaceId: workspaces[1] });

  const left = state().openConversation('cloud-1');
  state().clearActiveConversation('cloud-1');
  expect(await left).toBe(false);
  expect(state().activeConversationId).toBe(ids[1]);
});

it('opens a task whose folder is missing, and asks about the folder when a question is sent', async () => {
  const { core, state, ids, workspaces } = await openTwo();
  core.missingFolders.add(workspaces[0]!);
  expect(await state().openConversation(ids[0])).toBe(true);
  await expect.poll(() => state().messages[ids[0]]).toHaveLength(2);
  expect(state().workspaceFolderMissing).toBeUndefined();

  core.onSend = () => {
    throw new ZarnError('文件夹不存在', WORKSPACE_FOLDER_MISSING);
  };
  expect(await state().sendMessage('继续')).toBe(false);
  expect(state().workspaceFolderMissing).toEqual({ name: '甲', workspaceId: workspaces[0] });
  expect(await state().recreateWorkspaceFolder(workspaces[0]!)).toBe(true);
  expect(state().workspaceFolderMissing).toBeUndefined();
});

it('marks a task that ended in the background, across restarts, until it is opened', async () => {
  const { core, storage, state, ids } = await openTwo();
  const row = (id: string) => state().conversations.find((each) => each.id === id);
  expect(row(ids[0])?.unread).toBeUndefined();
  await state().sendMessage('再来', {}, {}, ids[0]);
  core.lastTurn(ids[0]).emit({ type: 'done' });
  await state().sendMessage('再来', {}, {}, ids[1]);
  core.lastTurn(ids[1]).emit({ type: 'error', error: '坏了' });
  expect([row(ids[0])?.unread, row(ids[1])?.failed]).toEqual([true, true]);

  const restarted = await openWindow(core, storage);
  await restarted.state().openConversation(ids[0]);
  await restarted.state().refreshConversations();
  const marks = restarted.state().conversations.map(({ id, unread, failed }) => [id, unread, failed]);
  expect(marks).toEqual([
    [ids[1], undefined, true],
    [ids[0], undefined, undefined],
  ]);

  // A scheduled task may succeed in a later run.
  await restarted.state().sendMessage('再来', {}, {}, ids[1]);
  core.lastTurn(ids[1]).emit({ type: 'done' });
  expect(restarted.state().conversations.find(({ id }) => id === ids[1])).toMatchObject({
    failed: undefined,
    unread: true,
  });
});

it('marks a new task that ends after the user has moved on', async () => {
  const { core, state } = await openWindow();
  const id = await state().newConversation('甲');
  await state().openConversation(id);
  const sending = state().sendMessage('开始', {}, {}, id);
  state().beginNewConversation();
  await sending;
  core.lastTurn(id).emit({ type: 'done' });
  expect(state().activeConversationId).toBeUndefined();
  expect(state().conversations).toMatchObject([{ id, unread: true }]);
});

it.each([
  ['  a   b ', 'a b'],
  ['一'.repeat(40), '一'.repeat(40)],
  ['🎉'.repeat(41), '任务名最多40个字符'],
  [' \n ', '任务名称不能为空'],
])('renames to %j', async (title, outcome) => {
  const { core, state, id } = await openTask();
  const result = await state()
    .renameConversation(id, title)
    .then(
      () => core.conversations[0]?.title,
      (error: Error) => error.message,
    );
  expect(result).toBe(outcome);
});

it('keeps a new title when a list arrives that was read before', async () => {
  const { core, state, id } = await openTask();
  core.onList = () => state().renameConversation(id, '新名字');
  await state().refreshConversations();
  expect(state().conversations).toMatchObject([{ id, title: '新名字' }]);
});

it('hides a deleted task even while the core still lists it', async () => {
  const { core, state, id } = await openTask();
  const other = core.addConversation('另一个');
  await state().refreshConversations();
  const listed = [...core.conversations];
  let refuse = () => {};
  core.onSend = () => new Promise((_resolve, reject) => (refuse = () => reject(new Error('任务已取消'))));
  const sending = state().sendMessage('开始');
  await state().deleteConversation(id);
  refuse();
  expect([await sending, state().chatSendNotice, state().messages]).toEqual([false, undefined, {}]);
  core.conversations.splice(0, Infinity, ...listed);
  await state().refreshConversations();
  expect(state().conversations.map((row) => row.id)).toEqual([other.id]);
  expect(state().activeConversationId).toBeUndefined();
  expect(await state().openConversation(id)).toBe(false);
});

it('deletes many tasks in one change of the list', async () => {
  const { core, state, store } = await openTask();
  const ids = Array.from({ length: 500 }, (_, index) => `old-${index}`);
  core.conversations.push(...ids.map((id) => ({ id, title: id, group: '本地' as const, createdAt: 1, updatedAt: 1 })));
  await state().refreshConversations();
  let changes = 0;
  store.subscribe(() => (changes += 1));
  await state().deleteConversations(ids);
  expect(state().conversations).toHaveLength(1);
  expect(changes).toBeLessThan(5);
});
