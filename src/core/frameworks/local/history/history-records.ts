import { isDeepStrictEqual } from 'node:util';
import { isHistorySnapshotChangedError } from '#shared/chat/history-snapshot';
import { type Fields, isFields, textOf } from '#shared/lib/fields';
import type { HistoryReadOptions } from '../../contract.ts';
import type { RezuveVovizClient } from '../link/client.ts';
import {
  declaredCeiling,
  isCursorProtocolUnavailable,
  isMissingHistory,
  rejectedCursorParam,
  traceErrorDetail,
} from './history-errors.ts';
import { recordRunKey, recordTime } from './history-turns.ts';

export type HistoryClient = Pick<RezuveVovizClient, 'request'>;

export const HISTORY_CURSOR_PAGE_SIZE = 200;

export interface PageSize {
  limit: number;
  bytes: number | null;
}

/** The page size of bulk reads, and the most that any read asks for. Lowered for good when the agent rejects it. */
const bulkCursorPage: PageSize = { limit: 1000, bytes: 4 * 1024 * 1024 };

export interface RecordPage {
  /** Newest first. */
  records: Fields[];
  nextCursor: string | null;
}

export interface RecordRead {
  /** Newest first. */
  records: Fields[];
  /** False if older records may exist. */
  isWhole: boolean;
}

export function throwIfCancelled({ isCancelled }: HistoryReadOptions): void {
  if (isCancelled?.()) throw new Error('历史读取已取消');
}

/** Asks for a smaller page if the agent rejects the size. */
export async function readRecordPage(
  client: HistoryClient,
  conversationId: string,
  cursor: string | null,
  wanted: PageSize,
  options: HistoryReadOptions,
): Promise<RecordPage> {
  for (;;) {
    throwIfCancelled(options);
    const limit = Math.min(wanted.limit, bulkCursorPage.limit);
    const bytes = wanted.bytes && bulkCursorPage.bytes;
    const params = { session_id: conversationId, cursor, limit, ...(bytes !== null && { max_bytes: bytes }) };
    try {
      const result = await client.request('history.get', params);
      const next = result.has_more === true ? textOf(result.next_cursor) : undefined;
      return { records: recordsOf(result), nextCursor: next === undefined || next === cursor ? null : next };
    } catch (error) {
      if (!downgradeCursorPage(error, { limit, bytes })) throw error;
      const rejected = rejectedCursorParam(error);
      options.trace?.('cursor.downgrade', { sessionId: conversationId, rejected, ...bulkCursorPage });
    }
  }
}

/** Reads the whole history, newest page first. */
export async function readCursorHistory(
  client: HistoryClient,
  conversationId: string,
  options: HistoryReadOptions,
): Promise<RecordRead> {
  const trace = (event: string, fields: Fields) => options.trace?.(event, { sessionId: conversationId, ...fields });
  const size = options.largePages ? bulkCursorPage : { limit: HISTORY_CURSOR_PAGE_SIZE, bytes: null };
  for (let attempt = 'first'; ; attempt = 'retry') {
    const startedAt = Date.now();
    const records: Fields[] = [];
    let pages = 0;
    const progress = () => ({ pages, records: records.length, ms: Date.now() - startedAt, limit: size.limit });
    trace('cursor.start', { ...size, attempt });
    try {
      let cursor: string | null = null;
      do {
        const page: RecordPage = await readRecordPage(client, conversationId, cursor, size, options);
        records.push(...page.records);
        pages += 1;
        cursor = page.nextCursor;
      } while (cursor !== null);
      trace('cursor.done', progress());
      return { records, isWhole: true };
    } catch (error) {
      const failure = { ...progress(), ...traceErrorDetail(error) };
      if (options.isCancelled?.()) {
        trace('cursor.fail', { ...failure, cancelled: true });
        throw error;
      }
      if (attempt === 'first' && isHistorySnapshotChangedError(error)) {
        trace('cursor.retry', { reason: 'snapshot' });
        continue;
      }
      if (isCursorProtocolUnavailable(error)) {
        trace('fallback', failure);
        return readPagedHistory(client, conversationId, 0, options, 'fallback');
      }
      trace(options.strict ? 'cursor.fail' : 'cursor.partial', failure);
      if (options.strict) throw error;
      return { records, isWhole: false };
    }
  }
}

/** Lowers the value that the agent rejected. Returns whether a page of the given size is worth another try. */
export function downgradeCursorPage(error: unknown, sent: PageSize, most = bulkCursorPage): boolean {
  const rejected = rejectedCursorParam(error);
  const ceiling = declaredCeiling(error);
  if (rejected === 'limit') {
    const limit = ceiling ?? Math.min(HISTORY_CURSOR_PAGE_SIZE, Math.floor(sent.limit / 2));
    if (limit < 1 || limit >= sent.limit) return false;
    most.limit = Math.min(most.limit, limit);
    return true;
  }
  if (!rejected || sent.bytes === null) return false;
  most.bytes = ceiling !== undefined && ceiling < sent.bytes ? ceiling : null;
  return true;
}

/** Reads history with the legacy protocol, which uses numbered pages. A limit of 0 or less reads all of them. */
export async function readPagedHistory(
  client: HistoryClient,
  conversationId: string,
  limit: number,
  options: HistoryReadOptions,
  reason = 'page',
): Promise<RecordRead> {
  const trace = (event: string, fields: Fields) =>
    options.trace?.(event, { sessionId: conversationId, reason, ...fields });
  const maxPages = limit > 0 ? Math.ceil(limit / HISTORY_CURSOR_PAGE_SIZE) : Infinity;
  const startedAt = Date.now();
  const records: Fields[] = [];
  let pages = 0;
  let isWhole = false;
  let failure: Fields = {};
  trace('page_idx.start', { limit, all: limit <= 0 });
  try {
    while (!isWhole && pages < maxPages) {
      throwIfCancelled(options);
      pages += 1;
      const result = await client.request('history.get', { session_id: conversationId, page_idx: pages });
      const received = newestFirst(recordsOf(result));
      records.push(...withoutOverlap(records, received));
      isWhole = received.length === 0 || (typeof result.total_pages === 'number' && pages >= result.total_pages);
    }
  } catch (error) {
    failure = traceErrorDetail(error);
    isWhole = pages === 1 && records.length === 0 && !options.isCancelled?.() && isMissingHistory(error);
    if (options.strict && !isWhole) {
      trace('page_idx.fail', { pages, ...failure });
      throw error;
    }
  }
  trace('page_idx.done', { pages, records: records.length, ms: Date.now() - startedAt, ...failure });
  return { records, isWhole };
}

/** The first page has the newest records, but their order within a page is up to the agent. */
function newestFirst(page: Fields[]): Fields[] {
  let later = 0;
  for (const [index, record] of page.entries()) if (index > 0) later += compareRecords(page[index - 1]!, record);
  return later > 0 ? page.toReversed() : page;
}

/** Positive if the second record is the later one. A turn begins with its question, whatever the clock said. */
function compareRecords(first: Fields, second: Fields): number {
  const isSameTurn = recordRunKey(first) !== undefined && recordRunKey(first) === recordRunKey(second);
  const byRole = Number(first.role === 'user') - Number(second.role === 'user');
  if (isSameTurn && byRole !== 0) return byRole;
  return Math.sign((recordTime(second) ?? 0) - (recordTime(first) ?? 0));
}

/** Pages are counted from the newest record, so one that is written during the read makes the next page overlap. */
function withoutOverlap(read: readonly Fields[], page: Fields[]): Fields[] {
  const [first] = page;
  if (first?.id === undefined) return page;
  const start = read.findLastIndex((record) => record.id === first.id && isDeepStrictEqual(record, first));
  const overlap = start < 0 ? [] : read.slice(start);
  return isDeepStrictEqual(overlap, page.slice(0, overlap.length)) ? page.slice(overlap.length) : page;
}

function recordsOf(result: Fields): Fields[] {
  return Array.isArray(result.messages) ? result.messages.filter(isFields) : [];
}
