import type { ChatMessage } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { textFromMessage } from './messages.ts';

/** The clocks of this computer and the cloud may differ this much. */
const SAME_SEND_MS = 10_000;

/**
 * A turn that this window knows by its run id comes back from the cloud under its sync id. Returns a function that
 * renames the synced messages of such turns to the ids already shown, so that each turn appears once.
 */
export function syncedTurnRenamer(
  local: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
): (message: ChatMessage) => ChatMessage {
  const shownKeys = new Map<string, string>();
  const questions = local.filter(({ role, id }) => role === 'user' && runKeyFromMessageId(id));
  for (const { id, syncInteractionId } of questions) {
    const key = runKeyFromMessageId(id)!;
    if (syncInteractionId && syncInteractionId !== key) shownKeys.set(syncInteractionId, key);
  }

  // Until the sync id of a question is known, its copy is recognised by text and time.
  const incomingIds = new Set(incoming.map(({ id }) => id));
  const shownIds = new Set(local.map(({ id }) => id));
  const unmatched = new Set(questions.filter(({ id }) => !incomingIds.has(id)));
  for (const copy of incoming) {
    const isFromCloud = copy.syncInteractionId || !runKeyFromMessageId(copy.id);
    if (copy.role !== 'user' || !isFromCloud || shownIds.has(copy.id) || shownKeys.has(syncKey(copy))) continue;
    const original = [...unmatched].find((question) => isSameQuestion(question, copy));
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

function isSameQuestion(question: ChatMessage, copy: ChatMessage): boolean {
  return (
    !question.syncInteractionId &&
    Math.abs(question.createdAt - copy.createdAt) <= SAME_SEND_MS &&
    textFromMessage(question).trim() === textFromMessage(copy).trim()
  );
}
