/*
 * Translates the agent's team payloads into the form the UI uses, either one event at a time or as
 * a whole snapshot. Both routes share the status table and teamTask, so a member status or a task
 * reads the same whichever way it arrived. Rows without a usable id are left out of a snapshot,
 * whereas an event is kept and lacks the id. Nothing is stored between calls.
 */
import { RUNTIME_LEADER_MEMBER_IDS } from '#shared/agent/protocol';
import { type Fields, idOf, itemsOf } from '#shared/lib/fields';
import type { TeamEvent, TeamMemberStatus, TeamSnapshot, TeamTask } from '#shared/skills/experts';
import { extractText } from '../records/records.ts';

/**
 * Keys have to be lower case, because the status is lowercased before the lookup. A status that
 * isn't listed shows as idle.
 */
const STATUSES: Record<string, TeamMemberStatus> = {
  busy: 'busy',
  running: 'busy',
  working: 'busy',
  starting: 'busy',
  restarting: 'busy',
  done: 'done',
  completed: 'done',
  error: 'error',
  paused: 'paused',
  offline: 'offline',
  stopped: 'offline',
  shutdown: 'offline',
  shut_down: 'offline',
  shutdown_requested: 'offline',
};

/** Maps an agent team event to a UI event. Returns undefined for internal events. */
export function mapTeamPayloadToEvent(
  eventType: string | undefined,
  data: Fields,
  conversationId: string,
  timestamp = Date.now(),
): TeamEvent | undefined {
  const base = { conversationId, timestamp };
  const type = idOf(data.type) ?? '';
  // For the event 'team.task', the type 'team.task.claimed' gives the action 'claimed'. A type
  // without that prefix is used whole.
  const action = eventType && type.startsWith(`${eventType}.`) ? type.slice(eventType.length + 1) : type;
  switch (eventType) {
    case 'team.completed':
      return { ...base, kind: 'round-complete', action: 'completed', summary: '本轮已完成' };
    case 'team.member': {
      if (action === 'execution_changed') return undefined;
      // The new status wins over `status`, which is read when the new one is null or absent.
      const status = normalizeTeamMemberStatus({ status: data.new_status ?? data.status });
      return { ...base, kind: 'member-status', action, ...ofMember(data.member_id ?? data.member_name), status };
    }
    case 'team.task': {
      // Uses || rather than ??, so that an empty title also falls back to the content.
      const title = extractText(data.title) || extractText(data.content);
      const assignee = ofMember(data.assignee ?? data.member_id);
      const task = teamTask(data, idOf(data.task_id) ?? '', title, assignee.memberId);
      // The summary falls back to the raw type so that the event has some text, while the task
      // keeps its empty title.
      return { ...base, kind: 'task', action, summary: title || type, ...assignee, task };
    }
    case 'team.message': {
      const from = idOf(data.from_member ?? data.member_name ?? data.sender);
      const to = idOf(data.to_member ?? data.target);
      const text = extractText(data.content) || extractText(data.message) || extractText(data.text);
      const members = { ...(from && { fromMemberId: from }), ...(to && { toMemberId: to }) };
      // `detail` is set only when there is real text, so the raw type standing in as summary isn't
      // repeated as a message.
      return { ...base, kind: 'message', action, ...members, summary: text || type, ...(text && { detail: text }) };
    }
    case 'team.human_prompt': {
      const member = ofMember(data.member_name ?? data.member_id);
      return { ...base, kind: 'human-prompt', action: 'human_prompt', ...member, prompt: extractText(data.prompt) };
    }
    default:
      return undefined;
  }
}

export function mapTeamSnapshot(team: Fields): TeamSnapshot {
  return {
    teamId: idOf(team.team_id) ?? null,
    members: itemsOf(team.members).flatMap((row) => {
      const memberId = idOf(row.member_id);
      // Excludes the runtime's own leader by id, not by role: a member with the role 'leader' and
      // another id stays and becomes 'lead'.
      if (!memberId || RUNTIME_LEADER_MEMBER_IDS.has(memberId)) return [];
      const role = row.role === 'leader' ? 'lead' : row.role === 'human_agent' ? 'human' : 'member';
      return [{ memberId, name: idOf(row.name) ?? memberId, role, status: normalizeTeamMemberStatus(row) }];
    }),
    tasks: itemsOf(team.tasks).flatMap((row) => {
      const taskId = idOf(row.task_id);
      if (!taskId) return [];
      // Falls back to the task id, so a snapshot task has a title even when the row carries no
      // text.
      const title = extractText(row.title) || extractText(row.content) || taskId;
      return [teamTask(row, taskId, title, idOf(row.assignee))];
    }),
  };
}

/**
 * Reads execution_status only when status is null or absent.
 */
function normalizeTeamMemberStatus(row: Fields): TeamMemberStatus {
  const status = idOf(row.status ?? row.execution_status)?.toLowerCase() ?? '';
  // hasOwn keeps a status such as 'constructor' from finding an inherited property of the table.
  return Object.hasOwn(STATUSES, status) ? STATUSES[status]! : 'idle';
}

/**
 * The title is passed in because the callers differ: a snapshot falls back to the task id, an
 * event to an empty title.
 */
function teamTask(row: Fields, taskId: string, title: string, assigneeId: string | undefined): TeamTask {
  const content = extractText(row.content);
  return {
    taskId,
    title,
    status: idOf(row.status) ?? '',
    ...(assigneeId && { assigneeId }),
    ...(content && { content }),
  };
}

/** The agent uses a member's name as its id. */
function ofMember(value: unknown): { memberId?: string; memberName?: string } {
  const member = idOf(value);
  return member ? { memberId: member, memberName: member } : {};
}
