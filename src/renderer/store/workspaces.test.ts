/*
 * Runs the workspace actions of the store in a window from `openWindow` and checks the resulting
 * state, the toasts and what reached `core`. Most tests start from `openWorkspaces`, then change
 * `core` directly or replace one of its handlers to provoke a failure. Passing the same `core` and
 * `storage` to `openWindow` again plays a restart. Unique names and sidebar groups are tested as
 * plain functions, without a window.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { WORKSPACE_LIST_CORRUPT } from '#shared/files/workspace';
import { ZarnError } from '#shared/lib/errors';
import { buildSidebarGroups } from './sidebar-groups.ts';
import { openWindow } from './testing/open-window.ts';
import { allocateUniqueWorkspaceName } from './workspace-choice.ts';

afterEach(() => void vi.useRealTimers());

/** Two workspaces, with the second one's task open. */
async function openWorkspaces() {
  const window = await openWindow();
  const { core, state } = window;
  // Creating a workspace also selects it, so afterwards 乙 is selected, the recent list is 乙, 甲,
  // and the new task belongs to 乙.
  const first = await state().createWorkspace('甲');
  const second = await state().createWorkspace('乙');
  const id = await state().newConversation('任务');
  await state().openConversation(id);
  await state().sendMessage('任务', {}, {}, id);
  // Ends the run. While it is active, `removeWorkspace` would refuse to remove the second
  // workspace.
  core.lastTurn(id).emit({ type: 'done' });
  return { ...window, first, second, id };
}

it('persists the selection and replaces it when the workspace is gone', async () => {
  const { core, storage, state, first, second, id } = await openWorkspaces();
  expect(state()).toMatchObject({ selectedWorkspaceId: second.id, recentWorkspaceIds: [second.id, first.id] });
  const restarted = await openWindow(core, storage);
  expect(restarted.state().selectedWorkspaceId).toBe(second.id);

  // Takes 乙 away behind the windows' backs. The restarted window has no task open, so its
  // selection is cleared, whereas the first window has one open and falls back to 甲.
  core.workspaces.pop();
  await restarted.state().refreshWorkspaces();
  expect(restarted.state().selectedWorkspaceId).toBeUndefined();
  await state().refreshConversations();
  expect(state()).toMatchObject({ activeConversationId: id, selectedWorkspaceId: first.id });
  expect(state().conversations[0]?.workspaceId).toBeUndefined();
});

it('knows the name of the selected workspace before the list has been read, and selects none after a task without one', async () => {
  const { core, storage, state, first } = await openWorkspaces();
  state().setWorkspace(first.id);
  // With the list failing, the name can only come from the stored choice.
  core.onListWorkspaces = () => Promise.reject(new Error('还没有准备好'));
  const restarted = await openWindow(core, storage);
  expect(restarted.state()).toMatchObject({ workspacesLoaded: false, selectedWorkspaceName: '甲' });

  core.onListWorkspaces = () => {};
  // A workspace of kind `default` can be set as the selection but is not offered to the user, so a
  // new task must not inherit it.
  const own = core.addWorkspace('20261230', 'default');
  await state().refreshWorkspaces();
  // As opening a task in a folder of its own does.
  state().setWorkspace(own.id);
  state().beginNewConversation();
  expect(state().selectedWorkspaceId).toBeUndefined();
});

it('says that the list of workspaces was lost', async () => {
  const { core, state, toast } = await openWindow();
  // The handler removes itself before it throws, so only the first read fails. The automatic
  // second read succeeds and clears `workspaceError`, while the toast stays.
  core.onListWorkspaces = () => {
    core.onListWorkspaces = () => {};
    throw new ZarnError('工作空间列表已损坏', WORKSPACE_LIST_CORRUPT);
  };
  await state().refreshWorkspaces();
  expect(toast()?.message).toBe('工作空间列表已损坏');
  expect(state()).toMatchObject({ workspacesLoaded: true, workspaceError: '' });
});

it('removes a workspace with its tasks unless one is running', async () => {
  const { core, state, first, second, id } = await openWorkspaces();
  // Starts another run in the open task, which blocks the removal until `done` arrives.
  await state().sendMessage('还有');
  await expect(state().removeWorkspace(second.id)).rejects.toThrow('该工作空间有任务正在运行，请等待任务结束后再删除');
  core.lastTurn(id).emit({ type: 'done' });
  await state().removeWorkspace(second.id);
  expect(state()).toMatchObject({ conversations: [], workspaces: [first], recentWorkspaceIds: [first.id] });
  expect(state().activeConversationId).toBeUndefined();
  // The tasks are deleted in the background after `removeWorkspace` has resolved, hence the
  // polling.
  await expect.poll(() => core.conversations.length).toBe(0);
});

// Each row gives the core's error, the message the caller should see (empty if the removal counts
// as done) and whether the core dropped the workspace before it failed.
it.each([
  ['不存在或已移除', '', false],
  ['目录被占用', '移除失败：该工作空间可能正在被任务占用，请先结束任务后重试', false],
  ['等待超时', '移除超时：该工作空间可能正在被任务占用，请稍后重试', false],
  ['等待超时', '', true],
])('handles the removal error %s', async (failure, message, isGone) => {
  const { core, state, first, toast } = await openWorkspaces();
  core.onRemoveWorkspace = () => {
    if (isGone) core.workspaces.shift();
    throw new Error(failure);
  };
  const outcome = state().removeWorkspace(first.id);
  if (message) await expect(outcome).rejects.toThrow(message);
  else await outcome;
  expect(state().workspaces).toHaveLength(message ? 2 : 1);
  expect(toast()?.message).toBe(isGone ? '已从列表移除，任务清理仍在后台进行' : undefined);
});

it('generates a unique name when the name is taken', () => {
  expect(allocateUniqueWorkspaceName(' 报告 ', ['其他'])).toBe('报告');
  // Names are compared without regard to case: `report` takes the plain name and `REPORT (2)` the
  // first numbered one, which leaves 3.
  expect(allocateUniqueWorkspaceName('Report', ['report', 'REPORT (2)'])).toBe('Report (3)');
  const long = '长'.repeat(40);
  // The suffix ` (2)` has 4 characters, so the name is cut to 36 to stay within 40.
  expect(allocateUniqueWorkspaceName(long, [long])).toBe(`${'长'.repeat(36)} (2)`);
});

it('shows at the next check that a project is back', async () => {
  const { core, state, second } = await openWorkspaces();
  const isMissing = async () => {
    await state().probeWorkspaceAvailability();
    return state().workspaceAvailability[second.id]?.missing;
  };
  // A folder recorded as missing is due again at the next probe, without waiting for the result to
  // expire. That is why the polling below soon sees it return.
  core.missingFolders.add(second.id);
  expect(await isMissing()).toBe(true);
  core.missingFolders.clear();
  await expect.poll(isMissing).toBe(false);
});

it('opens the folder of any task', async () => {
  const { core, state, first, id } = await openWorkspaces();
  // Covers the three ways to find a folder: the listed workspace's own path, the directory
  // resolved for the task, and the default root when neither exists.
  const task = { ...state().conversations[0]!, id };
  await state().openTaskFolder({ ...task, workspaceId: first.id });
  core.conversationFolders[id] = '/elsewhere';
  await state().openTaskFolder({ ...task, workspaceId: 'ws-gone' });
  await state().openTaskFolder({ ...task, id: 'another', workspaceId: undefined });
  expect(core.openedPaths).toEqual([first.hostPath, '/elsewhere', '/work']);

  core.missingFolders.add('/work').add('/elsewhere');
  await expect(state().openDefaultFolder()).rejects.toThrow('默认工作空间目录暂不可用');
  await expect(state().openTaskFolder({ ...task, workspaceId: 'ws-gone' })).rejects.toThrow('打开文件夹失败');
});

it('groups tasks whose folders were created automatically', () => {
  const workspaces = (['user', 'cron', 'cron', 'default', 'default'] as const).map((kind, index) => ({
    id: `ws-${index}`,
    name: `名称 ${index}`,
    hostPath: '',
    runtimePath: '',
    kind,
  }));
  // Makes one task per workspace plus one whose workspace is gone. `updatedAt` rises with the
  // index, so the newest comes first in a group, and task 5 lands among the default ones.
  const tasks = [...workspaces.map(({ id }) => id), 'ws-gone'].map((workspaceId, index) => ({
    id: String(index),
    title: '任务',
    createdAt: 0,
    updatedAt: index,
    workspaceId,
  }));
  const groups = buildSidebarGroups(tasks, workspaces).map(({ label, items }) => [label, items.map(({ id }) => id)]);
  expect(groups).toEqual([
    ['默认工作空间', ['5', '4', '3']],
    ['定时任务', ['2', '1']],
    ['名称 0', ['0']],
  ]);
});
