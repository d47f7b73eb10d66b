import type { ChatMessage } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { isSameTurn, type TurnIds, turnIdsOf } from '#shared/chat/turn-identity';
import { textFromMessage } from './messages.ts';

/** The clocks of this computer and the cloud may differ this much. */
const SAME_SEND_MS = 10_000;

/**
 * The cloud may return a turn under its sync id, and an agent that stores no ids under a made-up one. Returns a function
 * that renames the messages of such turns to the ids already shown, so that each turn appears once.
 */
export function syncedTurnRenamer(
  local: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
): (message: ChatMessage) => ChatMessage {
  /** The shown keys, by the sync ids and by the incoming keys of their turns. */
  const shownKeys = new Map<string, string>();
  const questions = local.filter(({ role, id }) => role === 'user' && runKeyFromMessageId(id));
  for (const question of questions) {
    const { runId, syncId } = turnIdsOf(question);
    if (runId && syncId) shownKeys.set(syncId, runKeyFromMessageId(question.id)!);
  }

  const incomingIds = new Set(incoming.map(({ id }) => id));
  const shownIds = new Set(local.map(({ id }) => id));
  const unmatched = new Map(
    questions.flatMap((question) => (incomingIds.has(question.id) ? [] : [[question, turnIdsOf(question)]])),
  );
  for (const copy of incoming) {
    if (copy.role !== 'user' || shownIds.has(copy.id) || shownKeys.has(syncKey(copy))) continue;
    const ids = turnIdsOf(copy);
    const isCopied = ([question, questionIds]: [ChatMessage, TurnIds]) =>
      isSameTurn(questionIds, ids) ?? isSameSend(question, copy);
    const [original] = [...unmatched].find(isCopied) ?? [];
    if (!original) continue;
    unmatched.delete(original);
    shownKeys.set(syncKey(copy), runKeyFromMessageId(original.id)!);
  }

  return (message) => {
    const shownKey = shownKeys.get(syncKey(message));
    const ownKey = runKeyFromMessageId(message.id);
    if (!shownKey || shownKey === ownKey) return message;
    return { ...message, id: ownKey ? shownKey + message.id.slice(ownKey.length) : `${shownKey}:${message.role}` };
  };
}

function syncKey({ id, syncInteractionId }: ChatMessage): string {
  return syncInteractionId || (runKeyFromMessageId(id) ?? id);
}

function isSameSend(question: ChatMessage, copy: ChatMessage): boolean {
  return (
    Math.abs(question.createdAt - copy.createdAt) <= SAME_SEND_MS &&
    textFromMessage(question).trim() === textFromMessage(copy).trim()
  );
}
