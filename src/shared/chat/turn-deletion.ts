import type { ChatMessage } from './chat.ts';
import { turnIdsOf } from './turn-identity.ts';
import { restoreVisibleUserText } from './user-context.ts';

/** What is known about the turns of a conversation that were deleted on another device. */
export interface LocalTurnDeletions {
  /** Sync ids, and the run ids of the turns that ran on this computer. */
  deletedInteractionIds?: readonly string[];
  /** The questions the cloud still had at `remainingSyncedAt`. Together they replace `deletedQueryTexts`. */
  remainingQueryTexts?: readonly string[];
  remainingSyncedAt?: number;
  deletedQueryTexts?: readonly string[];
}

/** Counts the occurrences of each text. */
type TextBag = Map<string, number>;

export function messagePlainText({ blocks }: ChatMessage): string {
  return blocks
    .flatMap((block) => (block.type === 'text' ? [block.text] : []))
    .join('\n')
    .trim();
}

/** The cloud may hold a question with its injected context or different spacing. A chip also splits a text block. */
function comparable(text: string): string {
  return restoreVisibleUserText(text).normalize('NFC').replace(/\s+/g, '');
}

export function isQuestion(message: ChatMessage, text: string): boolean {
  return message.role === 'user' && comparable(messagePlainText(message)) === comparable(text);
}

function bagOf(texts: readonly string[]): TextBag {
  const bag: TextBag = new Map();
  for (const key of texts.map(comparable)) if (key) bag.set(key, (bag.get(key) ?? 0) + 1);
  return bag;
}

function bagTake(bag: TextBag, text: string): boolean {
  const key = comparable(text);
  const count = bag.get(key) ?? 0;
  if (count > 0) bag.set(key, count - 1);
  return count > 0;
}

/** Drops the messages before the first question, which belong to no turn. */
function filterTurns(messages: readonly ChatMessage[], keeps: (question: ChatMessage) => boolean): ChatMessage[] {
  let isKept = false;
  return messages.filter((message) => {
    if (message.role === 'user') isKept = keeps(message);
    return isKept;
  });
}

/** A deleted question takes its answers with it. Returns the same array if there are no ids. */
export function filterMessagesByDeletedInteractions(messages: ChatMessage[], ids: readonly string[]): ChatMessage[] {
  const banned = new Set(ids.map((id) => id.trim()).filter(Boolean));
  if (banned.size === 0) return messages;
  let isTurnBanned = false;
  return messages.filter((message) => {
    const { runId = '', syncId = '' } = turnIdsOf(message);
    const isBanned = banned.has(runId) || banned.has(syncId);
    if (message.role === 'user') isTurnBanned = isBanned;
    return !isBanned && !isTurnBanned;
  });
}

/** Keeps the turns whose question the cloud still has, and those asked after the cloud's list was made. */
export function reconcileMessagesWithRemainingQueries(
  messages: ChatMessage[],
  remainingQueryTexts: readonly string[],
  syncedAt?: number,
): ChatMessage[] {
  const remaining = bagOf(remainingQueryTexts);
  const isNewer = ({ createdAt }: ChatMessage) =>
    Number.isFinite(syncedAt) && (Number.isFinite(createdAt) ? createdAt : 0) > syncedAt!;
  return filterTurns(messages, (question) => isNewer(question) || bagTake(remaining, messagePlainText(question)));
}

/** A text deleted once removes only its earliest turn. Returns the same array if there are no texts. */
export function filterMessagesByDeletedQueryTexts(messages: ChatMessage[], texts: readonly string[]): ChatMessage[] {
  const deleted = bagOf(texts);
  if (deleted.size === 0) return messages;
  return filterTurns(messages, (question) => !bagTake(deleted, messagePlainText(question)));
}

/**
 * Removes deleted turns. Set `hasOlder` if the list is only the newest part of a history: answers at its start are then
 * kept, because their question may be on an older page.
 */
export function applyLocalTurnDeletionFilters(
  messages: ChatMessage[],
  deletions: LocalTurnDeletions,
  { hasOlder = false } = {},
): ChatMessage[] {
  const { deletedInteractionIds = [], remainingQueryTexts, remainingSyncedAt, deletedQueryTexts = [] } = deletions;
  const known = filterMessagesByDeletedInteractions(messages, deletedInteractionIds);
  const kept =
    remainingQueryTexts && Number.isFinite(remainingSyncedAt)
      ? reconcileMessagesWithRemainingQueries(known, remainingQueryTexts, remainingSyncedAt)
      : filterMessagesByDeletedQueryTexts(known, deletedQueryTexts);
  if (!hasOlder || kept === known) return kept;
  const firstQuestion = known.findIndex(({ role }) => role === 'user');
  return firstQuestion < 0 ? known : [...known.slice(0, firstQuestion), ...kept];
}

/** Texts are counted across the whole history, so pages must be filtered by these ids instead of by text. */
export function findDeletedMessageIds(wholeHistory: ChatMessage[], deletions: LocalTurnDeletions): Set<string> {
  const kept = new Set(applyLocalTurnDeletionFilters(wholeHistory, deletions));
  return new Set(wholeHistory.filter((message) => !kept.has(message)).map(({ id }) => id));
}

/** Returns the questions of `before` that are missing from `after`, with repeats. */
export function collectDroppedUserTexts(before: readonly ChatMessage[], after: readonly ChatMessage[]): string[] {
  const questions = (messages: readonly ChatMessage[]) =>
    messages.filter(({ role }) => role === 'user').map(messagePlainText);
  const left = bagOf(questions(after));
  return questions(before).filter((text) => text && !bagTake(left, text));
}

/** A text that still exists is never recorded as deleted, however often it was dropped. */
export function collectDeletedQueryTextsForTombstone(
  droppedTexts: readonly string[],
  remainingQueryTexts: readonly string[],
): string[] {
  const remaining = new Set(remainingQueryTexts.map((text) => text.trim()));
  return droppedTexts.map((text) => text.trim()).filter((text) => text && !remaining.has(text));
}
