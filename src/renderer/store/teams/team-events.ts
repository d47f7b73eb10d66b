import { RUNTIME_LEADER_MEMBER_IDS } from '#shared/agent/protocol';
import type { TeamEvent } from '#shared/skills/experts';
import type { MemberActivity } from '../../chat-model/team-timeline.ts';
import {
  changeMember,
  findMember,
  hasMarks,
  NO_MARKS,
  type TeamMember,
  type TeamSessionState,
  upsertTask,
  withMember,
} from './team-state.ts';

const MAX_ACTIVITIES = 2000;

/**
 * Applies everything but a member's status, which the store delays. An event older than the last snapshot only adds
 * what the snapshot lacks.
 */
export function applyTeamEvent(team: TeamSessionState, event: TeamEvent, isStale: boolean): TeamSessionState {
  if (event.kind === 'round-complete') return { ...team, pendingHumanPrompts: {} };
  if (event.kind === 'task') return isStale ? team : { ...team, tasks: upsertTask(team.tasks, event.task) };
  const reference = memberOfEvent(event);
  if (!reference) return team;
  const known = withMember(team, reference);
  const member = findMember(known, reference)!;
  const { memberId } = member;
  const { timestamp } = event;

  switch (event.kind) {
    case 'member-status':
      return known;
    case 'human-prompt':
      return {
        ...changeMember(known, member, { role: 'human' }),
        pendingHumanPrompts: { ...known.pendingHumanPrompts, [memberId]: event.prompt },
      };
    case 'member-file':
      return recovered(known, member, timestamp);
    case 'member-tool': {
      const id = `tool-${event.toolCallId}`;
      const activity = { id, kind: 'tool', summary: event.toolName, timestamp, fromMemberId: memberId };
      return withActivity(recovered(known, member, timestamp), activity);
    }
    case 'message': {
      const marks = marksOf(event);
      if (marks) return isStale ? known : changeMember(known, member, marks);
      if (!event.detail) return known;
      // The live event and its record differ in time, so only the text identifies it.
      const id = `message-${memberId}-${event.detail}`;
      const activity = { id, kind: 'message', summary: event.detail, timestamp, fromMemberId: memberId };
      return withActivity(recovered(known, member, timestamp), activity);
    }
  }
}

/** Returns undefined for the lead, who is not listed. */
export function memberOfEvent(event: TeamEvent): string | undefined {
  if (event.kind === 'round-complete') return undefined;
  const reference = event.kind === 'message' ? event.fromMemberId : (event.memberId ?? event.memberName);
  return reference && !RUNTIME_LEADER_MEMBER_IDS.has(reference) ? reference : undefined;
}

/** Reads a message that reports a failure or a retry rather than work. */
function marksOf({ action, summary, timestamp }: TeamEvent & { kind: 'message' }): Partial<TeamMember> | undefined {
  const count = /retry/i.test(action) && /(\d+)\s*\/\s*(\d+)/.exec(summary);
  if (count) return { retryAttempt: { attempt: Number(count[1]), maxAttempts: Number(count[2]) } };
  if (!/error|fail|warn/i.test(action)) return undefined;
  return { retryAttempt: undefined, pendingWarning: { text: summary, at: timestamp } };
}

function recovered(team: TeamSessionState, member: TeamMember, at: number): TeamSessionState {
  return hasMarks(member) && at >= (member.pendingWarning?.at ?? 0) ? changeMember(team, member, NO_MARKS) : team;
}

/** How far the time of a live event may lie from that of its record. */
const SAME_EVENT_MS = 2000;

function withActivity(team: TeamSessionState, activity: MemberActivity & { timestamp: number }): TeamSessionState {
  const isKnown = team.activities.some(
    ({ id, timestamp = 0 }) =>
      id.startsWith(`${activity.id}@`) &&
      (activity.kind === 'tool' || Math.abs(timestamp - activity.timestamp) < SAME_EVENT_MS),
  );
  if (isKnown) return team;
  const added = { ...activity, id: `${activity.id}@${activity.timestamp}` };
  return { ...team, activities: [...team.activities, added].slice(-MAX_ACTIVITIES) };
}
