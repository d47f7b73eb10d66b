import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EventOf } from '#shared/chat/events';
import type { ApprovalRequest } from '#shared/chat/questions';
import type { DesktopNotification } from '#shell';
import { buildMobileMessageNotifyCopy } from './copy.ts';
import { TaskNotifications } from './task-notifications.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp(isForeground = async () => false) {
  const shown: DesktopNotification[] = [];
  const flashWindow = vi.fn();
  const presence = {
    notify: (notification: DesktopNotification) => void shown.push(notification),
    clearNotifications: () => void shown.splice(0),
    flashWindow,
  };
  const notifications = new TaskNotifications({ presence, window: { isForeground }, windowPid: () => 7 });
  void notifications.enter();
  return { shown, flashWindow, notifications };
}

function approval(id: string, presentation: Partial<ApprovalRequest['presentation']> = {}) {
  const request = { id, presentation: { title: '权限审批', options: [], ...presentation } };
  return { type: 'approval', conversationId: 'c', approval: request } as unknown as EventOf<'approval'>;
}

test('deduplicates notifications per conversation and skips them while the window is focused', async () => {
  const { notifications, shown, flashWindow } = setUp();
  for (const id of ['a', 'a', 'b', '']) await notifications.maybeNotifyTaskComplete(id);
  expect(shown.map(({ key }) => key)).toEqual(['a', 'b']);
  expect(flashWindow.mock.calls).toEqual([[7], [7]]);
  vi.advanceTimersByTime(60_000);
  // The computer's clock may have been corrected.
  vi.setSystemTime(0);
  await notifications.maybeNotifyTaskComplete('a');
  expect(shown).toHaveLength(3);

  const focused = setUp(async () => true);
  await focused.notifications.maybeNotifyTaskComplete('a');
  expect(focused.shown).toEqual([]);
  const unknown = setUp(() => Promise.reject(new Error('no response')));
  await unknown.notifications.maybeNotifyTaskComplete('a');
  expect(unknown.shown).toHaveLength(1);
});

test('a failure is told even right after a success, but not if signing out or quitting has caused it', async () => {
  const { notifications, shown } = setUp();
  await notifications.maybeNotifyTaskComplete('a');
  await notifications.maybeNotifyTaskFailed('a');
  expect(shown.map(({ title }) => title)).toEqual([
    '任务已完成，您可以回到PelvoDevu查看结果。',
    '任务未能完成，您可以回到PelvoDevu查看原因。',
  ]);
  const late = notifications.maybeNotifyTaskFailed('b');
  await notifications.leave();
  await late;
  // The next user doesn't see them.
  expect(shown).toEqual([]);
});

test('shows one notification with a count for a burst of approvals', async () => {
  const { notifications, shown } = setUp();
  await notifications.maybeNotifyTaskAttention(approval('first'), () => ['first']);
  expect(shown.pop()).toMatchObject({ title: '任务等待你的授权', body: '请选择是否允许本次操作' });
  vi.advanceTimersByTime(60_000);
  const calls = [{ toolName: 'bash', commandText: 'npm test', commandPreview: 'npm test' }, {}, {}];
  const open: string[] = [];
  await Promise.all(
    calls.map((call, index) => {
      open.push(String(index));
      return notifications.maybeNotifyTaskAttention(approval(String(index), call), () => open);
    }),
  );
  expect(shown).toEqual([{ title: '任务等待你的授权（1/3）', body: '权限审批：执行 npm test', key: 'c' }]);

  vi.advanceTimersByTime(60_000);
  await notifications.maybeNotifyTaskAttention(approval('later', { skillName: ' 周报 ' }), () => []);
  expect(shown[1]).toMatchObject({ title: '任务等待你的授权', body: '权限审批：周报' });

  vi.advanceTimersByTime(60_000);
  const stated = { toolName: 'bash', commandText: 'rm -rf x', callGoal: '只\u202E读取' };
  await notifications.maybeNotifyTaskAttention(approval('stated', stated), () => []);
  expect(shown[2]).toMatchObject({ body: '权限审批：助手的说明：只[U+202E]读取' });
});

test.each([
  [' Smart_Watch ', '  第一行\n第二行 ', '收到来自手表的新消息', '第一行 第二行'],
  ['phone', ' ', '收到来自手机的新消息', '手机向这台设备发送了新消息'],
  [undefined, 'x'.repeat(500), '收到来自其它设备的新消息', `${'x'.repeat(100)}…`],
])('builds the text for a message from device type %j', (type, text, title, body) => {
  expect(buildMobileMessageNotifyCopy(type, text)).toEqual({ title, body });
});
