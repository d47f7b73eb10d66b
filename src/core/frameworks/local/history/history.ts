import { measureSync } from '#core/base';
import type { ChatMessage, ChatHistoryPage } from '#shared/chat/chat';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, isFields, textOf } from '#shared/lib/fields';
import { FrameworkError } from '../../errors.ts';
import type { RezuveVovizClient } from '../link/client.ts';
import { historyMessages } from './history-messages.ts';
import { recordTime } from './history-turns.ts';

type Client = Pick<RezuveVovizClient, 'request'>;

const PAGE_RECORDS = 200;
/** Batch size when reading further back to find the question that starts a page's oldest turn. */
const REMAINDER_RECORDS = 40;
const NO_HISTORY = 'invalid page_idx or session history not found';

interface RecordPage {
  /** Newest first. */
  records: Fields[];
  nextCursor: string | null;
}

/** Returns a conversation's messages, oldest first. A limit of 0 or less reads all of them. */
export async function readMessages(client: Client, conversationId: string, limit: number): Promise<ChatMessage[]> {
  const records =
    limit > 0 ? await readPagedHistory(client, conversationId, limit) : await readCursorHistory(client, conversationId);
  const ordered = oldestFirst(records);
  // A limited read may start mid-turn. Drop that partial turn so it doesn't look complete.
  const firstQuestion = ordered.findIndex((record) => record.role === 'user');
  return measureSync('history.map', conversationId, () =>
    historyMessages(conversationId, ordered.slice(Math.max(0, firstQuestion))),
  );
}

/**
 * Reads one page of history. A page always starts with a question, so no turn is split. `onNewest` is called as soon as
 * the newest records are read; more requests may follow to find that question.
 */
export async function readHistoryPage(
  client: Client,
  conversationId: string,
  { cursor, limit }: { cursor: string | null; limit: number },
  onNewest = () => {},
): Promise<ChatHistoryPage> {
  let page: RecordPage;
  try {
    page = await readRecordPage(client, conversationId, cursor, Math.min(Math.max(1, limit), PAGE_RECORDS));
    onNewest();
  } catch (error) {
    if (cursor !== null || !isCursorProtocolUnavailable(error)) throw error;
    return { messages: await readMessages(client, conversationId, Infinity), nextCursor: null, hasMore: false };
  }
  const { records } = page;
  while (page.nextCursor !== null && records.at(-1)?.role !== 'user') {
    const from = page.nextCursor;
    page = await readRecordPage(client, conversationId, from, REMAINDER_RECORDS);
    const question = page.records.findIndex((record) => record.role === 'user');
    const hasOvershot = question >= 0 && question < page.records.length - 1;
    // Read again, only up to the question, so the next cursor points at a turn boundary.
    if (hasOvershot) page = await readRecordPage(client, conversationId, from, question + 1);
    records.push(...page.records);
  }
  return {
    messages: historyMessages(conversationId, oldestFirst(records)),
    nextCursor: page.nextCursor,
    hasMore: page.nextCursor !== null,
  };
}

async function readCursorHistory(client: Client, conversationId: string): Promise<Fields[]> {
  const records: Fields[] = [];
  let cursor: string | null = null;
  try {
    do {
      const page: RecordPage = await readRecordPage(client, conversationId, cursor, PAGE_RECORDS);
      records.push(...page.records);
      cursor = page.nextCursor;
    } while (cursor !== null);
  } catch (error) {
    if (!isCursorProtocolUnavailable(error)) throw error;
    return readPagedHistory(client, conversationId, Infinity);
  }
  return records;
}

async function readRecordPage(
  client: Client,
  conversationId: string,
  cursor: string | null,
  limit: number,
): Promise<RecordPage> {
  const result = await client.request('history.get', { session_id: conversationId, cursor, limit });
  const next = result.has_more === true ? textOf(result.next_cursor) : undefined;
  return { records: recordsOf(result), nextCursor: next === undefined || next === cursor ? null : next };
}

/** Reads history with the legacy protocol, which uses numbered pages of a fixed size. */
async function readPagedHistory(client: Client, conversationId: string, limit: number): Promise<Fields[]> {
  const records: Fields[] = [];
  for (let page = 1; page <= Math.ceil(limit / PAGE_RECORDS); page += 1) {
    let result: Fields;
    try {
      result = await client.request('history.get', { session_id: conversationId, page_idx: page });
    } catch (error) {
      if (page === 1 && isMissingHistory(error)) return [];
      throw error;
    }
    const received = recordsOf(result);
    records.push(...received);
    if (received.length === 0 || page === result.total_pages) break;
  }
  return records;
}

function recordsOf(result: Fields): Fields[] {
  return Array.isArray(result.messages) ? result.messages.filter(isFields) : [];
}

/** Records with equal timestamps keep the order in which the agent wrote them. */
function oldestFirst(records: readonly Fields[]): Fields[] {
  const time = (record: Fields | undefined) => (record && recordTime(record)) ?? 0;
  const isOldestFirst = time(records[0]) < time(records.at(-1));
  return (isOldestFirst ? [...records] : records.toReversed()).sort((a, b) => time(a) - time(b));
}

function isCursorProtocolUnavailable(error: unknown): boolean {
  return (
    errorCode(error) === 'FRAMEWORK_INVALID_HISTORY_CURSOR' ||
    /invalid page_idx|session history not found|cursor history requires JSONL/i.test(errorMessage(error))
  );
}

function isMissingHistory(error: unknown): boolean {
  return error instanceof FrameworkError && error.code === 'FRAMEWORK_RPC_FAILED' && error.message === NO_HISTORY;
}
