import { RUNTIME_LEADER_MEMBER_IDS } from '#shared/agent/protocol';
import type { ChatMessage } from '#shared/chat/chat';
import { changeMember, findMember, type TeamSessionState, withMember } from './team-state.ts';

const WARNING_PREFIX = /^\u26a0\ufe0f\s*(?:本轮曾发生异常：\s*)?/;

function memberOf({ memberName }: ChatMessage): string | undefined {
  const name = memberName?.trim();
  return name && !RUNTIME_LEADER_MEMBER_IDS.has(name) ? name : undefined;
}

/** Adds a placeholder for each member who wrote a stored message and is not listed. */
export function withStoredMembers(team: TeamSessionState, messages: readonly ChatMessage[]): TeamSessionState {
  return messages.flatMap((message) => memberOf(message) ?? []).reduce(withMember, team);
}

/** Gives each member their newest stored error, unless it was cleared or they have produced output since. */
export function withStoredWarnings(
  team: TeamSessionState,
  messages: readonly ChatMessage[],
  clearedAt: number,
): TeamSessionState {
  const errors = new Map<string, { text: string; at: number }>();
  const outputTimes = new Map<string, number>();
  for (const message of messages) {
    const name = memberOf(message);
    if (!name) continue;
    const at = message.createdAt || 0;
    const texts = message.blocks.filter((block) => block.type === 'text');
    const text = texts.map((block) => block.text).join('\n');
    if (message.outcome === 'error' || texts.at(-1)?.trace === 'warning' || texts.at(-1)?.isError) {
      const error = texts.at(-1)?.isError ? texts.at(-1)!.text : text;
      const isNewest = at > clearedAt && at >= (errors.get(name)?.at ?? 0);
      if (isNewest) errors.set(name, { text: error.replace(WARNING_PREFIX, '').trim(), at });
    } else if (message.memberTool || text.trim()) {
      outputTimes.set(name, Math.max(at, outputTimes.get(name) ?? 0));
    }
  }

  let next = team;
  for (const [name, pendingWarning] of errors) {
    const member = findMember(next, name);
    const { at } = pendingWarning;
    if (!member || (outputTimes.get(name) ?? 0) > at || (member.pendingWarning?.at ?? -1) >= at) continue;
    next = changeMember(next, member, { pendingWarning });
  }
  return next;
}
