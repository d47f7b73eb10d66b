import type { ChatMessage } from '#shared/chat/chat';
import { sortMessagesKeepingRunPairs } from '#shared/chat/message-order';
import { assistantIdForRun, baseMessageId, userIdSiblingOfAssistant } from './message-ids.ts';
import { mediaKeys, messageHasVisibleBlocks, sameMessage } from './messages.ts';
import { assistantMessageFromRun, isRunActive, type ChatRun } from './run.ts';

/**
 * Merges stored messages into the local ones. Local-only messages are kept, a live snapshot is replaced once its answer
 * is fully stored, and unchanged messages keep their identity.
 */
export function mergeConversationMessages(
  local: readonly ChatMessage[],
  stored: readonly ChatMessage[],
): ChatMessage[] {
  const isOutdated = (message: ChatMessage) =>
    message.transient && !message.riskRejected && holdsAnswer(stored, message.id, mediaKeys([message]));
  const kept = local.filter((message) => !isOutdated(message));
  const snapshotIds = new Set(kept.flatMap((message) => (message.transient ? [message.id] : [])));
  const merged = new Map(kept.map((message) => [message.id, message]));
  for (const message of stored) {
    if (snapshotIds.has(baseMessageId(message.id))) continue;
    const known = merged.get(message.id);
    if (!known || !sameMessage(known, message)) merged.set(message.id, message);
  }
  return sortMessagesKeepingRunPairs([...merged.values()]);
}

/** Whether the list contains the complete answer, including its files. */
function holdsAnswer(messages: readonly ChatMessage[], answerId: string, media: readonly string[]): boolean {
  const parts = messages.filter((message) => message.role === 'assistant' && baseMessageId(message.id) === answerId);
  if (parts.some((message) => message.historyOpen) || !parts.some(messageHasVisibleBlocks)) return false;
  const storedMedia = new Set(mediaKeys(parts));
  return media.every((key) => storedMedia.has(key));
}

/**
 * Returns the answer of a finished run unless the list already contains it. A run joined midway has only the end of its
 * answer, so any stored part takes precedence.
 */
export function resolvePreviousRunSnapshot(
  run: ChatRun | undefined,
  messages: readonly ChatMessage[],
): ChatMessage | undefined {
  if (!run || isRunActive(run)) return undefined;
  const snapshot = assistantMessageFromRun(run);
  const answerId = assistantIdForRun(run);
  if (!snapshot || !answerId || run.riskRejected) return snapshot;
  const isHeld = run.joinedMidway
    ? messages.some((message) => baseMessageId(message.id) === answerId)
    : holdsAnswer(messages, answerId, mediaKeys([snapshot]));
  return isHeld ? undefined : snapshot;
}

/** Inserts an answer after its question, replacing any existing parts of it. */
export function upsertAssistantInConversation(messages: readonly ChatMessage[], answer: ChatMessage): ChatMessage[] {
  const isPartOfAnswer = (message: ChatMessage) =>
    message.role === 'assistant' && baseMessageId(message.id) === baseMessageId(answer.id);
  const kept = messages.filter((message) => !isPartOfAnswer(message));
  const asked = kept.findLastIndex((message) => message.id === userIdSiblingOfAssistant(answer.id));
  const nextQuestion = kept.findIndex((message, index) => index > asked && message.role === 'user');
  const isLast = asked < 0 || nextQuestion < 0;
  return kept.toSpliced(isLast ? kept.length : nextQuestion, 0, answer);
}

/** Whether both lists render the same. */
export function conversationMessagesUnchanged(previous: readonly ChatMessage[], next: readonly ChatMessage[]): boolean {
  return previous.length === next.length && previous.every((message, index) => sameMessage(message, next[index]!));
}
