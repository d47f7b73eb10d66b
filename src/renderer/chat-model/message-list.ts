import type { ChatBlock, ChatMessage } from '#shared/chat';
import { sortMessagesKeepingRunPairs } from '#shared/message-order';
import { assistantIdForRun, baseMessageId, userIdSiblingOfAssistant } from './message-ids.ts';
import { mediaKeys, messageHasVisibleBlocks, sameMessage } from './messages.ts';
import { assistantMessageFromRun, isRunActive, type ChatRun } from './run.ts';

/**
 * Lays stored messages over the ones the window has. What only the window has stays, a live snapshot gives way once
 * its whole answer is stored, and a message that did not change keeps its identity.
 */
export function mergeConversationMessages(
  local: readonly ChatMessage[],
  stored: readonly ChatMessage[],
): ChatMessage[] {
  const cutIds = new Set([...leadingAnswerIds(local), ...leadingAnswerIds(stored)]);
  const merged = new Map(local.map((message) => [message.id, message]));
  for (const snapshot of local) {
    if (snapshot.transient && isAnswerStored(snapshot, stored)) merged.delete(snapshot.id);
  }
  const snapshotIds = new Set([...merged.values()].flatMap((message) => (message.transient ? [message.id] : [])));
  for (const message of foldAssistantMessagesById(stored)) {
    const known = merged.get(message.id);
    if (message.role === 'assistant' && snapshotIds.has(baseMessageId(message.id))) continue;
    const renewed = known && cutIds.has(message.id) ? combineAssistantMessages(known, message) : message;
    if (!known || !sameMessage(known, renewed)) merged.set(message.id, renewed);
  }
  return sortMessagesKeepingRunPairs([...merged.values()]);
}

/** Answers whose question lies on an older page: pages are cut by length, so they may lack their beginning. */
function leadingAnswerIds(messages: readonly ChatMessage[]): string[] {
  const firstQuestion = messages.findIndex((message) => message.role === 'user');
  return messages.slice(0, firstQuestion < 0 ? undefined : firstQuestion).map((message) => message.id);
}

/** Whether stored history holds the whole answer that a live snapshot stands for. */
function isAnswerStored(snapshot: ChatMessage, stored: readonly ChatMessage[]): boolean {
  const questionId = userIdSiblingOfAssistant(snapshot.id);
  if (!stored.some((message) => message.id === questionId)) return false;
  return holdsAnswer(stored, snapshot.id, mediaKeys([snapshot]));
}

function holdsAnswer(messages: readonly ChatMessage[], answerId: string, media: readonly string[]): boolean {
  const parts = messages.filter((message) => message.role === 'assistant' && baseMessageId(message.id) === answerId);
  if (parts.some((message) => message.historyOpen) || !parts.some(messageHasVisibleBlocks)) return false;
  const storedMedia = new Set(mediaKeys(parts));
  return media.every((key) => storedMedia.has(key));
}

/** Joins the parts of an answer that was read in two pages. */
export function foldAssistantMessagesById(messages: readonly ChatMessage[]): ChatMessage[] {
  const folded = new Map<string, ChatMessage>();
  for (const message of messages) {
    const known = folded.get(message.id);
    folded.set(message.id, known ? combineAssistantMessages(known, message) : message);
  }
  return [...folded.values()];
}

/** Two cuts of one answer in their order, each block once. */
export function combineAssistantMessages(a: ChatMessage, b: ChatMessage): ChatMessage {
  const [earlier, later] = b.createdAt < a.createdAt ? [b, a] : [a, b];
  return { ...earlier, ...later, blocks: mergeAssistantBlocks(earlier.blocks, later.blocks) };
}

function mergeAssistantBlocks(earlier: readonly ChatBlock[], later: readonly ChatBlock[]): ChatBlock[] {
  const known = new Set(earlier.map(blockKey));
  return [...earlier, ...later.filter((block) => !known.has(blockKey(block)))];
}

function blockKey(block: ChatBlock): string {
  const isToolBlock = block.type === 'tool_use' || block.type === 'tool_result';
  return isToolBlock && block.toolCallId ? `${block.type}:${block.toolCallId}` : JSON.stringify(block);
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
  if (!snapshot || !answerId) return snapshot;
  const isHeld = run.joinedMidway
    ? messages.some((message) => baseMessageId(message.id) === answerId)
    : holdsAnswer(messages, answerId, mediaKeys([snapshot]));
  return isHeld ? undefined : snapshot;
}

/** Puts an answer behind its question; it takes the place of what the list had of it. */
export function upsertAssistantInConversation(
  messages: readonly ChatMessage[],
  answer: ChatMessage,
): ChatMessage[] {
  const isPartOfAnswer = (message: ChatMessage) =>
    message.role === 'assistant' && baseMessageId(message.id) === baseMessageId(answer.id);
  const kept = messages.filter((message) => !isPartOfAnswer(message));
  const asked = kept.findLastIndex((message) => message.id === userIdSiblingOfAssistant(answer.id));
  const nextQuestion = kept.findIndex((message, index) => index > asked && message.role === 'user');
  const isLast = asked < 0 || nextQuestion < 0;
  return kept.toSpliced(isLast ? kept.length : nextQuestion, 0, answer);
}

/** Whether a refresh brought nothing to draw again. */
export function conversationMessagesUnchanged(
  previous: readonly ChatMessage[],
  next: readonly ChatMessage[],
): boolean {
  return previous.length === next.length && previous.every((message, index) => sameMessage(message, next[index]!));
}
