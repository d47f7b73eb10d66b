import { expect, it, vi } from 'vitest';
import { IPC } from '#shared/bridge/contract';
import { CLOUD_MAIN_TOPIC_ID } from '#shared/chat/conversation-ids';
import type { CronTask } from '#shared/cron/cron';
import { newTaskEnvironment } from './environment.ts';
import { buildSidebarGroups } from './sidebar-groups.ts';
import { openTask, openWindow } from './testing/open-window.ts';
import { ScriptedCore } from './testing/scripted-core.ts';

async function openWithCloud() {
  const window = await openTask();
  const cloud = { group: '云端' as const, createdAt: 1 };
  window.core.conversations.push(
    { ...cloud, id: 'cloud-1', title: '云端任务', updatedAt: 2 },
    { ...cloud, id: 'cloud-2', title: '主话题', updatedAt: 1, externalKey: CLOUD_MAIN_TOPIC_ID },
  );
  await window.state().refreshConversations();
  return window;
}

it('follows the opened conversation to the cloud, where a new task gets no folder', async () => {
  const { core, state, id } = await openWithCloud();
  const groups = buildSidebarGroups(state().conversations, []).map(({ label, items }) => [
    label,
    items.map((row) => row.id),
  ]);
  expect(groups).toEqual([
    ['默认工作空间', [id]],
    ['云电脑', ['cloud-2', 'cloud-1']],
  ]);

  await state().openConversation('cloud-1');
  expect([state().environment, core.activeFramework]).toEqual(['云端', 'cloud']);
  const created = await state().newConversation('新任务');
  await state().sendMessage('新任务', {}, {}, created);
  expect(state().conversations[0]).toMatchObject({ id: created, group: '云端' });
  expect(core.workspaces).toEqual([]);

  state().beginNewConversation();
  await state().newConversation('本地任务');
  expect([state().environment, core.workspaces.length]).toEqual(['本地', 1]);
});

it('starts a new task in the cloud that was just picked, before the switch begins', async () => {
  const { core, state } = await openTask();
  state().planEnvironment('云端');
  await state().newConversation('新任务');
  expect([state().environment, core.activeFramework, core.workspaces]).toEqual(['云端', 'cloud', []]);
});

it('runs a new task in the chosen folder even if the agent is still starting when the cloud is left', async () => {
  const { core, state } = await openTask();
  const { id: workspaceId } = core.addWorkspace('项目');
  await state().refreshWorkspaces();
  state().setWorkspace(workspaceId);
  await state().setEnvironment('云端');
  core.onSwitch = () => new Promise(() => {});
  vi.useFakeTimers();
  state().beginNewConversation();
  expect(newTaskEnvironment(state())).toBe('本地');
  const creating = state().newConversation('新任务');
  await vi.runAllTimersAsync();
  const created = await creating;
  vi.useRealTimers();
  await state().sendMessage('新任务', {}, {}, created);
  expect(state().conversations[0]).toMatchObject({ group: '本地', workspaceId });
});

it('returns to the cloud after a restart, with the model that was chosen there', async () => {
  const { core, state, storage } = await openTask();
  await state().setEnvironment('云端');
  state().setModel('large');
  core.activeFramework = 'rezuvevoviz';
  const restarted = await openWindow(core, storage);
  expect(restarted.state()).toMatchObject({ environment: '云端', model: 'large', cloudState: { ready: true } });
  expect(core.activeFramework).toBe('cloud');
});

it('starts on this computer if the user has only read a cloud task', async () => {
  const { core, state, storage } = await openWithCloud();
  await state().openConversation('cloud-1');
  await state().refreshEnvironment();
  expect(state().environment).toBe('云端');
  core.activeFramework = 'rezuvevoviz';
  const restarted = await openWindow(core, storage);
  expect(restarted.state().environment).toBe('本地');
});

it('changes the model of new tasks neither with that of one task nor by opening a cloud task', async () => {
  const { core, state, id } = await openTask();
  state().setModel('small');
  state().setModel('large', id);
  await state().refreshModels();
  expect(state().model).toBe('small');

  core.conversations.push({ id: 'cloud-1', title: '云端任务', group: '云端', createdAt: 1, updatedAt: 1 });
  await state().refreshConversations();
  await state().openConversation('cloud-1');
  expect(state().environment).toBe('云端');
  state().beginNewConversation();
  await vi.waitFor(() => expect(state()).toMatchObject({ environment: '本地', model: 'small' }));
});

it('saves only a permission change that was made here, and tells the other devices about it', async () => {
  const { core, state, id } = await openTask();
  const save = vi.spyOn(core, 'onSetLimit');
  state().setPermissionProfile('full_access', id, { fromRemote: true });
  state().setPermissionProfile('full_access', id);
  state().setPermissionProfile('default', id);
  await vi.waitFor(() => expect(core.topicProfiles).toEqual(['default']));
  expect(save).toHaveBeenCalledTimes(2);
});

it('shows the permissions that hold if a choice is refused, and tells no other device about it', async () => {
  const { core, state, toast, id } = await openTask();
  core.onSetLimit = () => Promise.reject(new Error('磁盘已满'));
  state().setPermissionProfile('full_access', id);
  await vi.waitFor(() => expect(toast()?.message).toBe('权限设置未能保存，请重试'));
  expect(state().conversations).toMatchObject([{ id, permissionProfile: 'default' }]);
  expect(core.topicProfiles).toEqual([]);
});

it('takes over the permissions that were chosen on the phone while the window was closed', async () => {
  const core = new ScriptedCore();
  const { id } = core.addConversation('手机的任务');
  core.permissionLimits[id] = 'full_access';
  const { state } = await openWindow(core);
  expect(state().conversations).toMatchObject([{ id, permissionProfile: 'full_access' }]);
});

it('reports a failed switch and still opens the conversation', async () => {
  const { core, state, toast } = await openWithCloud();
  core.onSwitch = () => Promise.reject(new Error('框架未注册: cloud'));
  expect(await state().openConversation('cloud-1')).toBe(true);
  expect([state().environment, toast()?.message]).toEqual(['本地', '云端暂不可用']);
  await expect(state().startCronChatCreate('cloud-pc')).rejects.toThrow('云端暂不可用');
});

it('neither renames nor deletes the main topic', async () => {
  const { state } = await openWithCloud();
  await expect(state().renameConversation('cloud-2', '名字')).rejects.toThrow('主话题不可修改');
  await expect(state().deleteConversation('cloud-2')).rejects.toThrow('主话题不可删除');
  expect(await state().deleteConversations(['cloud-1', 'cloud-2'])).toEqual({
    deletedIds: ['cloud-1'],
    failed: [{ id: 'cloud-2', error: '主话题不可删除' }],
  });
});

it('marks the scheduled tasks that are created by chat', async () => {
  const { core, state } = await openTask();
  const task = (id: string, age: number) => ({ id, createdAt: Date.now() - age }) as CronTask;
  core.cronTasks.push(task('known', 0));
  await state().startCronChatCreate('my-pc');
  expect(state()).toMatchObject({ activeConversationId: undefined, composerPrefill: '创建定时任务：' });
  core.cronTasks.push(task('old', 60_000), task('new', 0));
  core.push(IPC.cron.changed, null);
  await vi.waitFor(() => expect(core.cronTasks.map(({ source }) => source)).toEqual([undefined, undefined, 'chat']));
});
