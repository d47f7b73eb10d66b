import {
  type SyncInteractionRow,
  buildAssistantBlocksFromStream,
  buildLegacyAssistantBlocks,
  extractDisplayStreamingSlice,
  extractSyncTopicQueryAttachments,
  hasWholeAnswer,
  isInteractionEnded,
  mergeSyncTopicStreamState,
  streamStateFromBlocks,
} from '#core/reports';
import { UNKNOWN_FAILURE_TEXT } from '#shared/chat/answer-parts';
import type { ChatBlock, ChatMessage, FileBlock } from '#shared/chat/chat';
import { runKeyFromMessageId } from '#shared/chat/message-order';
import { redactMessageForRisk } from '#shared/chat/risk-redaction';
import { isAnswerComplete, isSameTurn, turnIdsOf } from '#shared/chat/turn-identity';
import { restoreVisibleUserBlocks } from '#shared/chat/user-context';
import { textOf } from '#shared/lib/fields';
import { limitDepth } from '#shared/lib/json';
import { INTERACTION_STATUS } from '#shared/mirror/ids';
import { isPendingRemoteFileBlock } from './file-locality.ts';
import { parseInteractionTs } from './interaction-time.ts';

export interface SyncedTurn {
  conversationId: string;
  key: string;
  row: SyncInteractionRow;
  /** The files of the answer, already pointing to their local copies. */
  files: FileBlock[];
  /** Set if content safety rejected the answer. */
  remind?: string;
  /** The window shows such a turn live, so the cloud's copy of it counts only once it has ended. */
  isAskedHere: boolean;
  /** The row was sent because it has just changed. */
  isPushed: boolean;
}

export function interactionKeyOf({ sync_interaction_id: id, seq }: SyncInteractionRow): string {
  return textOf(id) ?? (Number.isFinite(seq) ? `seq-${seq}` : '');
}

function interactionTimeOf(row: SyncInteractionRow): number | undefined {
  return parseInteractionTs(row.sync_interaction_id) ?? (row.created_at || undefined);
}

export function belongsTo(message: ChatMessage, key: string): boolean {
  return isSameTurn(turnIdsOf(message), { syncId: key }) === true;
}

function syncFieldsFromInteraction(row: SyncInteractionRow, key: string) {
  return {
    syncInteractionId: textOf(row.sync_interaction_id) ?? key,
    ...(Number.isFinite(row.seq) && { seq: row.seq }),
  };
}

/** Merges the cloud's record of a turn into the list. Stored messages keep their ids and their local detail. */
export function mergeSyncedTurn(list: readonly ChatMessage[], turn: SyncedTurn): ChatMessage[] {
  const now = Date.now();
  const { conversationId, key, row } = turn;
  const stored = list.filter((message) => belongsTo(message, key));
  const storedQuestion = stored.find(({ role }) => role === 'user');
  const storedAnswer = stored.find(({ role }) => role === 'assistant');
  const createdAt = stored[0]?.createdAt ?? interactionTimeOf(row) ?? now;
  // All messages of a turn share its key.
  const messageKey = runKeyFromMessageId(stored[0]?.id) ?? key;
  const blank = (role: ChatMessage['role'], at: number): ChatMessage => {
    return { id: `${messageKey}:${role}`, conversationId, role, blocks: [], createdAt: at };
  };

  const { runningElsewhereAt: seenAt, ...asked } = storedQuestion ?? {
    ...blank('user', createdAt),
    blocks: questionBlocks(row),
  };
  const previous: ChatMessage = storedAnswer ?? { ...blank('assistant', createdAt + 1), outcome: 'open' };
  // Only the computer that asks reports the turn, so nobody will finish one that an earlier run of the core began.
  const isFromElsewhere = !turn.isAskedHere && messageKey === key;
  const isRunningElsewhere = isFromElsewhere && !hasWholeAnswer(row) && !isAnswerComplete([previous]);
  const runningElsewhereAt = turn.isPushed ? now : seenAt;
  const question: ChatMessage = isRunningElsewhere && runningElsewhereAt ? { ...asked, runningElsewhereAt } : asked;
  // Both times are the cloud's. The question's may be from a computer whose clock is wrong.
  const finishedAt = row.finish_time && createdAt + row.finish_time - (row.created_at ?? createdAt);
  // The cloud may not say when the turn ended. If it was seen running, it has ended just now.
  const wasSeenRunning = storedAnswer !== undefined || turn.isAskedHere;
  const hasJustEnded = turn.isPushed && wasSeenRunning;
  const endedAt = finishedAt || (hasJustEnded ? now : 0);
  const answer = mergeAnswer(previous, turn, endedAt);
  const merged = [question, answer]
    .filter(({ blocks }) => blocks.length > 0)
    .map((message) => ({ ...message, ...syncFieldsFromInteraction(row, key) }));
  return replaceTurn(list, stored, merged, { seq: row.seq, createdAt });
}

/** Keeps the turn's place in the list if it has one. Otherwise the turn goes before the first later one. */
function replaceTurn(
  list: readonly ChatMessage[],
  stored: readonly ChatMessage[],
  merged: readonly ChatMessage[],
  turn: Pick<ChatMessage, 'seq' | 'createdAt'>,
): ChatMessage[] {
  const others = list.filter((message) => !stored.includes(message));
  const isLater = (other: ChatMessage, index: number) => {
    const isSecondOfTurn = other.syncInteractionId && other.syncInteractionId === others[index - 1]?.syncInteractionId;
    if (isSecondOfTurn) return false;
    return other.seq !== undefined && turn.seq !== undefined ? other.seq > turn.seq : other.createdAt > turn.createdAt;
  };
  const [first] = stored;
  // Without its number, a turn of this computer was placed by the time of a clock that may be wrong.
  const isPlaced = first && (first.seq !== undefined || turn.seq === undefined);
  const place = isPlaced ? list.indexOf(first) : others.findIndex(isLater);
  return others.toSpliced(place < 0 ? others.length : place, 0, ...merged);
}

function questionBlocks(row: SyncInteractionRow): ChatBlock[] {
  const text = row.query?.content ?? '';
  const blocks = text.trim() ? restoreVisibleUserBlocks([{ type: 'text', text }]) : [];
  return [...blocks, ...extractSyncTopicQueryAttachments(row)];
}

function mergeAnswer(
  stored: ChatMessage,
  { row, files, remind, isAskedHere }: SyncedTurn,
  endedAt: number,
): ChatMessage {
  const isEnded = isInteractionEnded(row);
  if (stored.riskRejected) return stored;
  if (remind !== undefined) return redactMessageForRisk(stored, remind);
  // Updates can arrive out of order, and a finished answer must not turn back into a partial one.
  if (!isEnded && (isAskedHere || isAnswerComplete([stored]))) return stored;

  const isFailed = row.status === INTERACTION_STATUS.failed;
  const content = mergeContent(stored, row, isFailed).map(asNotice);
  const allFiles = mergeFiles(stored.blocks, files);
  const shown = content.filter((block) => block.type !== 'text' || block.text !== '');
  const blocks = shown.length + allFiles.length === 0 && isEnded ? content : [...shown, ...allFiles];
  if (!hasWholeAnswer(row)) return { ...stored, blocks };
  const { outcome: _, ...closed } = stored;
  if (!isEnded) return { ...closed, blocks };
  const completedAt = stored.syncCompletedAt ?? Math.max(endedAt, stored.createdAt);
  return {
    ...closed,
    blocks,
    // The window takes the time between the question and the answer for the turn's duration.
    createdAt: completedAt,
    syncCompletedAt: completedAt,
    ...(isFailed && { outcome: 'error' }),
    ...(row.status === INTERACTION_STATUS.aborted && { outcome: 'aborted' }),
  };
}

/** Marks the notice that replaces a missing answer, so that it isn't taken for a part of one. */
function asNotice(block: ChatBlock): ChatBlock {
  const isNotice = block.type === 'text' && block.isError && block.text === UNKNOWN_FAILURE_TEXT;
  return isNotice ? { type: 'text', text: block.text, trace: 'error' } : block;
}

const isToolBlock = ({ type }: ChatBlock) => type === 'tool_use' || type === 'tool_result';

/** Returns the answer's blocks without its files. */
function mergeContent(stored: ChatMessage, row: SyncInteractionRow, isFailed: boolean): ChatBlock[] {
  const tools = stored.blocks.filter(isToolBlock);
  const previous = streamStateFromBlocks(stored.blocks.filter((block) => block.type !== 'text' || !block.trace));
  const slice = extractDisplayStreamingSlice(row);
  const text = slice?.streamingText || row.response?.content || '';
  const storedText = stored.blocks.find((block) => block.type === 'text')?.text;

  // The cloud's record has neither the tool steps nor their order.
  const isCompleteHere = isAnswerComplete([stored]) && !isFailed && (!text || text === storedText);
  if (isCompleteHere) return stored.blocks.filter(({ type }) => type !== 'file');

  if (slice || previous?.timeline) {
    const isStale = !isInteractionEnded(row) && !!previous?.output.startsWith(text);
    const snapshot = { reasoningText: '', references: [], isStart: false, isFinal: false, ...slice };
    const state = mergeSyncTopicStreamState(previous, { ...snapshot, streamingText: isStale ? '' : text });
    const blocks = buildAssistantBlocksFromStream(state, isFailed);
    const afterReasoning = blocks.findLastIndex(({ type }) => type === 'timeline' || type === 'thinking') + 1;
    return blocks.toSpliced(afterReasoning, 0, ...tools);
  }
  const response = { ...row.response, content: text || previous?.output };
  const blocks = buildLegacyAssistantBlocks({ ...row, response }, isFailed).map((block) =>
    block.type === 'tool_use' ? { ...block, toolInput: limitDepth(block.toolInput) } : block,
  );
  return blocks.some(isToolBlock) ? blocks : [...tools, ...blocks];
}

/** A stored file keeps its local copy or its rejection. One that is still remote takes the newer link. */
function mergeFiles(storedBlocks: ChatBlock[], incoming: FileBlock[]): FileBlock[] {
  const files = storedBlocks.filter((block) => block.type === 'file');
  for (const file of incoming) {
    const urls = [file.url, file.sourceUrl].filter(Boolean);
    const index = files.findIndex(
      (known) =>
        (!!file.fileId && known.fileId === file.fileId) || urls.includes(known.url) || urls.includes(known.sourceUrl),
    );
    const known = files[index];
    const isOutdated = known && isPendingRemoteFileBlock(known) && known.url !== file.url;
    if (!known) files.push(file);
    else if (isOutdated) files[index] = file;
  }
  return files;
}

/**
 * After a full reload: keeps the turns that the cloud returned, those that it has never recorded, and those that it has
 * pushed since the query began. `storedIds` are the sync ids of the turns that were stored then.
 */
export function keepReturnedTurns(
  list: readonly ChatMessage[],
  rows: readonly SyncInteractionRow[],
  storedIds?: ReadonlySet<string | undefined>,
): ChatMessage[] {
  const returned = new Set(rows.map(interactionKeyOf));
  return list.filter(({ id, syncInteractionId, seq }) => {
    const isNew = storedIds?.has(syncInteractionId) === false;
    return seq === undefined || isNew || returned.has(syncInteractionId ?? id);
  });
}
