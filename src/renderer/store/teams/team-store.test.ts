import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { ChatMessage } from '#shared/chat/chat';
import type { TeamMemberStatus } from '#shared/skills/experts';
import { openTask } from '../testing/open-window.ts';
import { EMPTY_TEAM, hasBusyMember, resolveMemberDisplayStatus, upsertTask } from './team-state.ts';
import { BUSY_SETTLE_MS } from './team-store.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function openTeam() {
  const window = await openTask();
  const { core, teams, id } = window;
  const report = (status: TeamMemberStatus) => {
    core.team = {
      teamId: 'team',
      members: [{ memberId: 'writer', name: '撰稿人', role: 'member', status }],
      tasks: [],
    };
    return teams().refreshSnapshot(id);
  };
  return { ...window, report, writer: () => teams().bySession[id]!.members[0]! };
}

it("hides a member's short pauses, but shows an error at once", async () => {
  const { report, writer } = await openTeam();
  for (const status of ['busy', 'idle', 'busy'] as const) await report(status);
  await vi.advanceTimersByTimeAsync(BUSY_SETTLE_MS);
  await report('done');
  expect(writer().status).toBe('busy');
  await vi.advanceTimersByTimeAsync(BUSY_SETTLE_MS);
  expect(writer().status).toBe('done');
  await report('busy');
  await report('error');
  expect(writer().status).toBe('error');
});

it('does not let replayed history undo the snapshot or repeat a live message', async () => {
  const { report, writer, teams, id } = await openTeam();
  await report('done');
  const event = { conversationId: id, action: 'sent', timestamp: Date.now() - 1000 };
  teams().applyEvent({ ...event, kind: 'member-status', memberId: 'writer', status: 'busy' });
  const message = { ...event, kind: 'message', fromMemberId: '撰稿人', summary: '好了', detail: '好了' } as const;
  for (const later of [0, 5, 60_000]) teams().applyEvent({ ...message, timestamp: event.timestamp + later });
  expect(writer().status).toBe('done');
  expect(teams().bySession[id]!.activities.map(({ fromMemberId }) => fromMemberId)).toEqual(['writer', 'writer']);
});

it('does not take a recorded status or question for a present one', async () => {
  const { teams, id } = await openTeam();
  const event = { conversationId: id, action: 'sent', timestamp: Date.now() };
  const question = {
    ...event,
    kind: 'human-prompt',
    action: 'human_prompt',
    memberId: '我',
    prompt: '哪种颜色？',
  } as const;
  const record = [{ ...event, kind: 'member-status', memberId: 'writer', status: 'busy' } as const, question];
  teams().replayEvents(record, true);
  const isBusy = () => hasBusyMember(teams().bySession[id] ?? EMPTY_TEAM);
  expect(isBusy()).toBe(true);
  expect(teams().bySession[id]!.pendingHumanPrompts).toEqual({ 我: '哪种颜色？' });

  teams().clearSession(id);
  vi.setSystemTime(event.timestamp + 1);
  teams().clearMemberWarnings(id);
  teams().replayEvents(record, false);
  expect(isBusy()).toBe(false);
  expect(teams().bySession[id]?.pendingHumanPrompts ?? {}).toEqual({});
});

it('does not ask again after a restart what the user has answered', async () => {
  const { teams, id } = await openTeam();
  const asked = { conversationId: id, kind: 'human-prompt', action: 'human_prompt', prompt: '哪种颜色？' } as const;
  const said = (createdAt: number): ChatMessage[] => [
    { id: 'q', conversationId: id, role: 'user', blocks: [{ type: 'text', text: '蓝色' }], createdAt },
  ];
  const isAsked = () => Object.keys(teams().bySession[id]?.pendingHumanPrompts ?? {});
  teams().replayReplies(id, said(5));
  teams().replayEvents([{ ...asked, memberId: '我', timestamp: 10 }], false);
  expect(isAsked()).toEqual(['我']);
  teams().replayReplies(id, said(11));
  expect(isAsked()).toEqual([]);
  teams().replayEvents([{ ...asked, memberId: '我', timestamp: 10 }], false);
  expect(isAsked()).toEqual([]);
});

it('shows a stored error as a warning until the member produces output or it is cleared', async () => {
  const { report, writer, teams, id } = await openTeam();
  await report('paused');
  const said = (text: string, createdAt: number, more?: Partial<ChatMessage>): ChatMessage => {
    const blocks = [{ type: 'text' as const, text }];
    return { id: text, conversationId: id, role: 'assistant', memberName: 'writer', blocks, createdAt, ...more };
  };
  const error = said('⚠️ 本轮曾发生异常： 超时', 10, { outcome: 'error' });
  teams().replayMemberWarnings(id, [error, said('继续', 11)]);
  expect(writer().pendingWarning).toBeUndefined();
  teams().replayMemberWarnings(id, [said('开始', 9), error]);
  expect(writer().pendingWarning).toEqual({ text: '超时', at: 10 });
  expect([true, false].map((hasTasks) => resolveMemberDisplayStatus(writer(), hasTasks))).toEqual([
    'paused',
    'warning',
  ]);
  teams().clearMemberWarnings(id);
  teams().replayMemberWarnings(id, [error]);
  expect(writer().pendingWarning).toBeUndefined();
});

it('keeps the title of a task that an event names without a body', () => {
  const tasks = upsertTask([], { taskId: 't', title: '写初稿', status: 'pending' });
  expect(upsertTask(tasks, { taskId: 't', title: '', status: '', assigneeId: 'writer' })).toEqual([
    { taskId: 't', title: '写初稿', status: 'pending', assigneeId: 'writer' },
  ]);
});
