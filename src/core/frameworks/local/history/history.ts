import { measureSync } from '#core/base';
import type { ChatMessage, ChatHistoryPage } from '#shared/chat/chat';
import type { HistoryPageOptions, HistoryReadOptions } from '../../contract.ts';
import { withTimesInOrder } from '../../times-in-order.ts';
import { isCursorProtocolUnavailable } from './history-errors.ts';
import { type HistoryMapping, mapHistoryRecords } from './history-messages.ts';
import {
  HISTORY_CURSOR_PAGE_SIZE,
  type HistoryClient,
  type RecordPage,
  type RecordRead,
  readCursorHistory,
  readPagedHistory,
  readRecordPage,
} from './history-records.ts';
import { pageCursor, readPageCursor } from './page-cursor.ts';

/** First batch size when reading further back to find the question that starts a page's oldest turn. */
const REMAINDER_RECORDS = 40;

/** Returns a conversation's messages, oldest first. A limit of 0 or less reads all of them. */
export async function readMessages(
  client: HistoryClient,
  conversationId: string,
  limit: number,
  options: HistoryReadOptions & HistoryMapping = {},
): Promise<ChatMessage[]> {
  const read =
    limit > 0
      ? await readPagedHistory(client, conversationId, limit, options)
      : await readCursorHistory(client, conversationId, options);
  return messagesOf(conversationId, read, options);
}

/**
 * Reads one page of history. A page always starts with a question, so no turn is split. `onNewest` is called as soon as
 * the newest records are read; more requests may follow to find that question.
 */
export async function readHistoryPage(
  client: HistoryClient,
  conversationId: string,
  options: HistoryPageOptions & HistoryMapping,
  onNewest = () => {},
): Promise<ChatHistoryPage> {
  const readPage = (cursor: string | null, limit: number) =>
    readRecordPage(client, conversationId, cursor, { limit, bytes: null }, options);
  const { cursor, until } = readPageCursor(options.cursor);
  let page: RecordPage;
  try {
    page = await readPage(cursor, clampHistoryPageLimit(options.limit));
    onNewest();
  } catch (error) {
    if (cursor !== null || !isCursorProtocolUnavailable(error)) throw error;
    const request: HistoryClient['request'] = async (method, params) => {
      const result = await client.request(method, params);
      if (params?.page_idx === 1) onNewest();
      return result;
    };
    const read = await readPagedHistory({ request }, conversationId, 0, options, 'fallback');
    return { messages: messagesOf(conversationId, read, options), nextCursor: null, hasMore: false };
  }
  const { records } = page;
  // The batches grow, because one turn may have thousands of records.
  for (let limit = REMAINDER_RECORDS; page.nextCursor !== null && records.at(-1)?.role !== 'user'; limit *= 2) {
    const from = page.nextCursor;
    page = await readPage(from, clampHistoryPageLimit(limit));
    const question = page.records.findIndex((record) => record.role === 'user');
    const hasOvershot = question >= 0 && question < page.records.length - 1;
    // Read again, only up to the question, so the next cursor points at a turn boundary.
    if (hasOvershot) page = await readPage(from, question + 1);
    records.push(...page.records);
  }
  const read = mapHistoryRecords(conversationId, records.toReversed(), { ...options, hasNewer: cursor !== null });
  const messages = withTimesInOrder(read, until);
  return { messages, nextCursor: pageCursor(page.nextCursor, messages), hasMore: page.nextCursor !== null };
}

function clampHistoryPageLimit(limit: number): number {
  if (!Number.isFinite(limit)) return HISTORY_CURSOR_PAGE_SIZE;
  return Math.min(Math.max(1, Math.floor(limit)), HISTORY_CURSOR_PAGE_SIZE);
}

function messagesOf(conversationId: string, { records, isWhole }: RecordRead, mapping: HistoryMapping): ChatMessage[] {
  const ordered = records.toReversed();
  // A partial read may start mid-turn. Drop that turn so it doesn't look complete.
  const start = isWhole ? 0 : ordered.findIndex((record) => record.role === 'user');
  return measureSync('history.map', conversationId, () =>
    withTimesInOrder(mapHistoryRecords(conversationId, ordered.slice(Math.max(0, start)), mapping)),
  );
}
