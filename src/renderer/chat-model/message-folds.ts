/*
 * Reduces each turn to one message per answer, where a user message begins a new turn. The two
 * exported folds give foldTurns two tests: which assistant messages may fold at all, and whether
 * two of them match, by equal id or by turn, phase and text. A match goes through
 * combineAssistantMessages, which chooses the fields and leaves the blocks to
 * mergeAssistantBlocks. The lists and messages passed in are not modified.
 */
import type { BlockOf, ChatBlock, ChatMessage } from '#shared/chat/chat';
import { isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { sameHandoffPhase } from './handoff.ts';
import { assistantTextsCompatible } from './message-content.ts';
import { isStableMessageId } from './message-ids.ts';
import { answerText, isNonBlank, mediaKey, splitTurns, textFromMessage } from './messages.ts';
import { upsertReferences } from './run-events.ts';

/** Combines repeated snapshots of one answer into one message. */

function blocksOf<T extends ChatBlock['type']>(blocks: readonly ChatBlock[], ...types: T[]): BlockOf<T>[] {
  return blocks.filter((block): block is BlockOf<T> => (types as string[]).includes(block.type));
}

/** Returns the largest item, or the earliest of several, as a list of at most one. */
function largest<T>(items: readonly T[], size: (item: T) => number): T[] {
  // The sort is stable and works on a copy, so a tie keeps the earlier item. An empty list stays
  // empty and spreads to nothing in the merged blocks.
  return items.toSorted((a, b) => size(b) - size(a)).slice(0, 1);
}

/** Keeps the first item of each key, and every item with an empty key. */
function firstOfEach<T>(items: readonly T[], keyOf: (item: T) => string): T[] {
  const seen = new Set<string>();
  return items.filter((item) => {
    const key = keyOf(item);
    // Set.add returns the set, which is truthy, so the first item of a key passes and is recorded
    // in one step.
    return !key || (!seen.has(key) && seen.add(key));
  });
}

function blockToolKey(block: BlockOf<'tool_use' | 'tool_result'>): string {
  const content = block.type === 'tool_use' ? block.toolInput : block.toolOutput;
  // The type is part of the key because a call and its result can share a toolCallId. Without an
  // id, name and content decide, so two equal calls without ids become one.
  return `${block.type}:${block.toolCallId ?? JSON.stringify([block.toolName, content])}`;
}

export function mergeAssistantBlocks(first: readonly ChatBlock[], second: readonly ChatBlock[]): ChatBlock[] {
  const both = [...first, ...second];
  const thoughts = blocksOf(both, 'thinking').filter(({ text }) => isNonBlank(text));
  // The texts stay grouped by message, because the longer side is taken whole: lengths 2 + 2
  // against 5 keep only the second side. Mixing both would repeat the answer.
  const texts = [first, second].map((blocks) => blocksOf(blocks, 'text').filter(({ text }) => isNonBlank(text)));
  // This list also sets the block order of the result, and a block type that is not named here is
  // dropped.
  return [
    ...largest(blocksOf(both, 'timeline'), ({ timeline }) => timeline.length),
    ...largest(thoughts, ({ text }) => text.length),
    ...firstOfEach(blocksOf(both, 'tool_use', 'tool_result'), blockToolKey),
    ...blocksOf(both, 'todo_snapshot').slice(-1),
    ...largest(texts, (blocks) => blocks.reduce((sum, { text }) => sum + text.length, 0)).flat(),
    ...firstOfEach(blocksOf(both, 'file', 'image'), mediaKey),
  ];
}

export function combineAssistantMessages(first: ChatMessage, second: ChatMessage): ChatMessage {
  // Equal lengths favour the first message. The transient mark is taken off here and set again
  // below only if both messages have it, so one stored copy makes the result stored.
  const { transient: _, ...richer } = textFromMessage(first).length >= textFromMessage(second).length ? first : second;
  const references = upsertReferences(first.references, second.references ?? []);
  const expertIdentity = first.expertIdentity ?? second.expertIdentity;
  const syncInteractionId = richer.syncInteractionId ?? first.syncInteractionId ?? second.syncInteractionId;
  return {
    ...richer,
    id: [richer.id, first.id].find(isStableMessageId) ?? second.id,
    blocks: mergeAssistantBlocks(first.blocks, second.blocks),
    createdAt: Math.max(first.createdAt, second.createdAt),
    ...(references.length > 0 && { references }),
    ...(first.transient && second.transient && { transient: true }),
    ...(syncInteractionId && { syncInteractionId }),
    ...(expertIdentity && { expertIdentity }),
    ...((first.expertNone || second.expertNone) && { expertNone: true }),
  };
}

export function foldAssistantMessagesById(messages: readonly ChatMessage[]): ChatMessage[] {
  return foldTurns(
    messages,
    ({ id }) => isStableMessageId(id),
    (kept, next) => kept.id === next.id,
  );
}

/** Marks an error, a warning or a later part of an answer, none of which repeats the answer. */
const PART_ID = /#b|#t-/;

export function foldSameTurnAssistantSnapshots(messages: readonly ChatMessage[]): ChatMessage[] {
  // Messages of members and separate parts stay as they are, even if their text resembles the
  // answer.
  return foldTurns(
    messages,
    ({ id, memberName, memberTool }) => !memberName && !memberTool && !PART_ID.test(id),
    (kept, next) =>
      // The answers of several turns may follow one question, because questions with equal times are sorted together.
      isSameTurn(turnIdsOf(kept), turnIdsOf(next)) !== false &&
      sameHandoffPhase(kept, next) &&
      assistantTextsCompatible(answerText(kept), answerText(next)),
  );
}

function foldTurns(
  messages: readonly ChatMessage[],
  isFoldable: (message: ChatMessage) => boolean,
  isSameAnswer: (kept: ChatMessage, next: ChatMessage) => boolean,
): ChatMessage[] {
  const mayFold = (message: ChatMessage) => message.role === 'assistant' && isFoldable(message);
  return splitTurns(messages).flatMap((turn) => {
    const kept: ChatMessage[] = [];
    for (const message of turn) {
      // Compares with the already combined message, so a third snapshot is measured against the
      // merged text. The result keeps the place of the earliest copy.
      const index = mayFold(message) ? kept.findIndex((other) => mayFold(other) && isSameAnswer(other, message)) : -1;
      if (index < 0) kept.push(message);
      else kept[index] = combineAssistantMessages(kept[index]!, message);
    }
    return kept;
  });
}
