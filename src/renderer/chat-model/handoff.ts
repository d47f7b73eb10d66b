import type { ChatMessage, Conversation, ExpertIdentity } from '#shared/chat/chat';
import { stampHandoffMessage } from '#shared/chat/handoff-stamp';
import type { ExpertHandoff } from '#shared/skills/expert-plans';
import { userIdSiblingOfAssistant } from './message-ids.ts';
import { splitTurns } from './messages.ts';

export function sameHandoffPhase(a: ChatMessage, b: ChatMessage): boolean {
  return a.handoffPhase === b.handoffPhase && a.expertHandoff?.planId === b.expertHandoff?.planId;
}

/**
 * Gives every answer of a handed-off turn its phase. `evidence` supplies the handoff of turns whose own messages don't
 * show it. Other messages keep their identity.
 */
export function normalizeExpertHandoffMessages(
  messages: readonly ChatMessage[],
  evidence: readonly ChatMessage[] = [],
): ChatMessage[] {
  const known = handoffsByQuestion(evidence);
  const expanded = messages.flatMap((message) => {
    if (!message.handoffPrevious) return [message];
    const { handoffPrevious, ...rest } = message;
    return [handoffPrevious, rest];
  });
  return splitTurns(expanded).flatMap((turn) => stampTurn(turn, known));
}

function handoffsByQuestion(evidence: readonly ChatMessage[]): Map<string | undefined, ExpertHandoff> {
  const handoffs = new Map<string | undefined, ExpertHandoff>();
  let latestQuestionId: string | undefined;
  for (const message of evidence) {
    if (message.role === 'user') latestQuestionId = message.id;
    const handoff = message.expertHandoff ?? handoffInBlocks(message);
    if (!handoff) continue;
    for (const id of [latestQuestionId, userIdSiblingOfAssistant(message.id)]) if (id) handoffs.set(id, handoff);
  }
  return handoffs;
}

function handoffInBlocks({ blocks }: ChatMessage): ExpertHandoff | undefined {
  for (const block of blocks) if (block.type === 'tool_result' && block.expertHandoff) return block.expertHandoff;
  return undefined;
}

function stampTurn(turn: ChatMessage[], known: ReadonlyMap<string | undefined, ExpertHandoff>): ChatMessage[] {
  const boundary = turn.findIndex(handoffInBlocks);
  const handoff =
    (turn[boundary] && handoffInBlocks(turn[boundary])) ??
    turn.find((message) => message.expertHandoff)?.expertHandoff ??
    turn.map(({ role, id }) => known.get(role === 'user' ? id : userIdSiblingOfAssistant(id))).find(Boolean);
  if (!handoff) return turn;

  const isBefore = (message: ChatMessage, index: number) => {
    if (index === boundary || message.expertNone) return true;
    if (message.expertId === handoff.expert.id) return false;
    return boundary >= 0 ? index < boundary : message.createdAt < handoff.handedOffAt;
  };
  return turn.map((message, index) =>
    message.role === 'user' || message.memberName || message.memberTool || message.handoffPhase
      ? message
      : stampHandoffMessage(message, handoff, isBefore(message, index) ? 'before' : 'after'),
  );
}

/** The identity of the expert who took over the conversation, while that expert is still bound to it. */
export function boundHandoffIdentity(
  conversation: Conversation | undefined,
  resolvedAvatar?: string,
): ExpertIdentity | undefined {
  const expert = conversation?.expertHandoff?.expert;
  if (!expert || conversation.expertId !== expert.id || conversation.expertType !== 'agent') return undefined;
  const avatar = resolvedAvatar || (/^(?:https?:\/\/|data:image\/)/i.test(expert.avatar ?? '') && expert.avatar);
  return { name: expert.name, type: 'agent', ...(avatar && { avatar }) };
}
