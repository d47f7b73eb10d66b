import type { ChatMessage } from '#shared/chat/chat';
import { sortMessagesKeepingRunPairs } from '#shared/chat/message-order';
import { isAnswerComplete, isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { sameHandoffPhase } from './handoff.ts';
import { assistantTextsCompatible, hashMessageContent, normalizedMessageContent } from './message-content.ts';
import { foldAssistantMessagesById, foldSameTurnAssistantSnapshots } from './message-folds.ts';
import { answerOf, baseMessageId, isStableMessageId, turnIdsOfRun, userIdSiblingOfAssistant } from './message-ids.ts';
import { answerText, mediaKeys, messageHasVisibleBlocks, sameMessage } from './messages.ts';
import { assistantMessageFromRun, isRunActive, type ChatRun } from './run.ts';
import { syncedTurnRenamer } from './synced-turns.ts';

/**
 * Merges stored messages into the local ones. Local-only messages are kept, a live snapshot is replaced once its answer
 * is fully stored, a turn that is known under several ids appears once, and unchanged messages keep their identity.
 */
export function mergeConversationMessages(
  shown: readonly ChatMessage[],
  incoming: readonly ChatMessage[],
): ChatMessage[] {
  const rename = syncedTurnRenamer(shown, incoming);
  const local = shown.map(rename);
  const stored = foldAssistantMessagesById(incoming.map(rename));
  const isReplaced = findReplacedParts(stored);
  const isOutdated = (message: ChatMessage) =>
    message.transient
      ? !message.riskRejected && holdsAnswer(answerOf(turnIdsOf(message), stored), message)
      : isReplaced(message);
  const kept = local.filter((message) => !isOutdated(message));
  const snapshotIds = new Set(kept.flatMap((message) => (message.transient ? [baseMessageId(message.id)] : [])));
  const earlier = new Map(local.map((message) => [mergeKey(message), message]));
  const merged = new Map(kept.map((message) => [mergeKey(message), message]));
  for (const message of stored) {
    if (snapshotIds.has(baseMessageId(message.id))) continue;
    const key = mergeKey(message);
    const known = earlier.get(key);
    const next = known ? withLocalMarks(message, known) : message;
    merged.set(key, known && sameMessage(known, next) ? known : next);
  }
  return foldSameTurnAssistantSnapshots(sortMessagesKeepingRunPairs([...merged.values()]));
}

/**
 * While a turn runs, a part of its stored answer can change its id: an error turns into a warning when the agent goes
 * on, and a handoff splits the answer. Such a part is gone if the answer was read from its question to a later part.
 */
function findReplacedParts(stored: readonly ChatMessage[]): (message: ChatMessage) => boolean {
  const storedIds = new Set(stored.map(({ id }) => id));
  const readUntil = new Map<string, number>();
  for (const { role, id, createdAt } of stored) {
    if (role !== 'assistant' || !storedIds.has(userIdSiblingOfAssistant(id) ?? '')) continue;
    const answerId = baseMessageId(id);
    readUntil.set(answerId, Math.max(createdAt, readUntil.get(answerId) ?? 0));
  }
  return ({ id, createdAt }) => !storedIds.has(id) && createdAt < (readUntil.get(baseMessageId(id)) ?? 0);
}

function mergeKey(message: ChatMessage): string {
  return isStableMessageId(message.id) ? message.id : hashMessageContent(message);
}

/** Carries over what only this window knows about a message. */
function withLocalMarks(stored: ChatMessage, known: ChatMessage): ChatMessage {
  const { syncInteractionId, stopRequest, expertIdentity, expertNone, references } = known;
  return {
    ...(syncInteractionId && { syncInteractionId }),
    ...(stopRequest && { stopRequest }),
    ...(expertIdentity && { expertIdentity }),
    ...(expertNone && { expertNone }),
    ...(references && !stored.riskRejected && { references }),
    ...stored,
  };
}

function hasMediaOf(snapshot: ChatMessage, messages: readonly ChatMessage[]): boolean {
  // A cloud file that was downloaded later has a local path, and the snapshot still has its URL.
  const sourceUrls = messages.flatMap(({ blocks }) =>
    blocks.flatMap((block) => (block.type === 'file' && block.sourceUrl) || []),
  );
  const held = new Set([...mediaKeys(messages), ...sourceUrls]);
  return mediaKeys([snapshot]).every((key) => held.has(key));
}

/** Whether the parts are the snapshot's complete answer, including its files. */
function holdsAnswer(parts: readonly ChatMessage[], snapshot: ChatMessage): boolean {
  return isAnswerComplete(parts) && parts.some(messageHasVisibleBlocks) && hasMediaOf(snapshot, parts);
}

/**
 * Whether the list already holds the run's answer. Messages that don't name their turn are recognised by their place and
 * content.
 */
export function assistantMessageAlreadyMaterialized(
  snapshot: ChatMessage,
  messages: readonly ChatMessage[],
  run: ChatRun,
): boolean {
  // A stored message gets its phase only when it is displayed.
  const isOfPhase = (message: ChatMessage) => !message.handoffPhase || sameHandoffPhase(message, snapshot);
  const ids = turnIdsOfRun(run);
  if (holdsAnswer(answerOf(ids, messages.filter(isOfPhase)), snapshot)) return true;

  const asked = messages.findIndex(({ id }) => id === run.userMessageId);
  const later = messages.slice(asked + 1);
  const nextQuestion = later.findIndex(({ role }) => role === 'user');
  const signature = normalizedMessageContent(snapshot);
  return (nextQuestion < 0 ? later : later.slice(0, nextQuestion)).some(
    (message) =>
      isSameTurn(turnIdsOf(message), ids) === undefined &&
      isOfPhase(message) &&
      holdsAnswer([message], snapshot) &&
      (normalizedMessageContent(message) === signature ||
        assistantTextsCompatible(answerText(message), answerText(snapshot))),
  );
}

/**
 * Returns the answer of a finished run unless the list already contains it. A run joined midway may have only the end of
 * its answer, so a stored part takes precedence, except an unfinished one from which the run was rebuilt.
 */
export function resolvePreviousRunSnapshot(
  run: ChatRun | undefined,
  messages: readonly ChatMessage[],
): ChatMessage | undefined {
  if (!run || isRunActive(run)) return undefined;
  const snapshot = assistantMessageFromRun(run);
  if (!snapshot || run.riskRejected) return snapshot;
  const parts = run.joinedMidway ? answerOf(turnIdsOfRun(run), messages) : [];
  if (parts.some((part) => part.outcome !== 'open' || !run.output.startsWith(answerText(part)))) return undefined;
  return assistantMessageAlreadyMaterialized(snapshot, messages, run) ? undefined : snapshot;
}

/** Returns the list with the answer of a finished run in it. */
export function withRunAnswer(messages: readonly ChatMessage[], run: ChatRun | undefined): readonly ChatMessage[] {
  const answer = resolvePreviousRunSnapshot(run, messages);
  if (!answer || !run) return messages;
  if (!run.riskRejected) return upsertAssistantInConversation(messages, answer);
  // Rejected content must also go where it was stored under the sync id.
  const rejected = new Set(answerOf(turnIdsOfRun(run), messages));
  const asked = messages.findIndex(({ id }) => id === run.userMessageId);
  const nextTurn = asked < 0 ? undefined : messages.find(({ role }, index) => index > asked && role === 'user');
  return upsertRiskRemindMessage(messages, answer, {
    isRejected: (message) => rejected.has(message) || message.id === answer.id,
    nextTurnUserId: nextTurn?.id,
  });
}

/** Marks a completed run as settled once its answer is stored, so that the stored answer is shown instead. */
export function settleRun<R extends ChatRun | undefined>(run: R, messages: readonly ChatMessage[]): R | ChatRun {
  if (run?.status !== 'completed' || !run.runId || run.settledRunId) return run;
  const snapshot = assistantMessageFromRun(run);
  const stored = messages.filter((message) => !message.transient);
  const isStored = snapshot && assistantMessageAlreadyMaterialized(snapshot, stored, run);
  return isStored ? { ...run, settledRunId: run.runId } : run;
}

/** Inserts an answer after its question, replacing any existing parts of it. Messages of team members stay. */
export function upsertAssistantInConversation(messages: readonly ChatMessage[], answer: ChatMessage): ChatMessage[] {
  const parts = new Set(answerOf(turnIdsOf(answer), messages));
  const kept = messages.filter((message) => !parts.has(message) || message.memberName);
  const questionId = userIdSiblingOfAssistant(answer.id);
  const asked = kept.findLastIndex((message) => message.id === questionId);
  const nextQuestion = kept.findIndex((message, index) => index > asked && message.role === 'user');
  const isLast = asked < 0 || nextQuestion < 0;
  return kept.toSpliced(isLast ? kept.length : nextQuestion, 0, answer);
}

/** Replaces the rejected messages with one notice. Without any, the notice goes before the next turn. */
export function upsertRiskRemindMessage(
  messages: readonly ChatMessage[],
  notice: ChatMessage,
  { isRejected, nextTurnUserId }: { isRejected: (message: ChatMessage) => boolean; nextTurnUserId?: string },
): ChatMessage[] {
  const first = messages.findIndex(isRejected);
  if (first >= 0) return messages.filter((message) => !isRejected(message)).toSpliced(first, 0, notice);
  const nextTurn = messages.findIndex(({ id }) => id === nextTurnUserId?.trim());
  return messages.toSpliced(nextTurn > 0 ? nextTurn : messages.length, 0, notice);
}

/** Whether both lists render the same. */
export function conversationMessagesUnchanged(previous: readonly ChatMessage[], next: readonly ChatMessage[]): boolean {
  return previous.length === next.length && previous.every((message, index) => sameMessage(message, next[index]!));
}
