import type { ChatMessage } from '#shared/chat/chat';
import { sortMessagesKeepingRunPairs } from '#shared/chat/message-order';
import { assistantIdForRun, baseMessageId, userIdSiblingOfAssistant } from './message-ids.ts';
import { mediaKeys, messageHasVisibleBlocks, sameMessage } from './messages.ts';
import { assistantMessageFromRun, isRunActive, type ChatRun } from './run.ts';

/**
 * Lays stored messages over the ones the window has. What only the window has stays, a live snapshot gives way once
 * its answer is stored to the end, and a message that did not change keeps its identity.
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

/** Whether the list has a whole answer, with its files. */
function holdsAnswer(messages: readonly ChatMessage[], answerId: string, media: readonly string[]): boolean {
  const parts = messages.filter((message) => message.role === 'assistant' && baseMessageId(message.id) === answerId);
  if (parts.some((message) => message.historyOpen) || !parts.some(messageHasVisibleBlocks)) return false;
  const storedMedia = new Set(mediaKeys(parts));
  return media.every((key) => storedMedia.has(key));
}

/**
 * The answer of a run that has ended, when the list doesn't hold it yet. A run that the window joined midway has only
 * the end of its answer: what is stored of it stands for the rest.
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

/** Puts an answer behind its question; it takes the place of what the list had of it. */
export function upsertAssistantInConversation(messages: readonly ChatMessage[], answer: ChatMessage): ChatMessage[] {
  const isPartOfAnswer = (message: ChatMessage) =>
    message.role === 'assistant' && baseMessageId(message.id) === baseMessageId(answer.id);
  const kept = messages.filter((message) => !isPartOfAnswer(message));
  const asked = kept.findLastIndex((message) => message.id === userIdSiblingOfAssistant(answer.id));
  const nextQuestion = kept.findIndex((message, index) => index > asked && message.role === 'user');
  const isLast = asked < 0 || nextQuestion < 0;
  return kept.toSpliced(isLast ? kept.length : nextQuestion, 0, answer);
}

/** Whether a refresh brought nothing to draw again. */
export function conversationMessagesUnchanged(previous: readonly ChatMessage[], next: readonly ChatMessage[]): boolean {
  return previous.length === next.length && previous.every((message, index) => sameMessage(message, next[index]!));
}
