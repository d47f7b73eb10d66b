/*
 * Cuts a conversation's records, stored oldest first, into pages that run from the newest back.
 * The usual dialect pages by cursor unless a page number is given; the alternate one rewords the
 * records first and then pages by number. Nothing is stored between requests, so a cursor is
 * simply a position in the records and stays valid while new ones are appended.
 */
import { ZarnError } from '#shared/lib/errors';
import type { Dialect } from '../dialect.ts';
import type { AgentRecord } from './agent-record.ts';
import { count, type Params } from './params.ts';

const PAGE_SIZE = 200;
const MAX_LIMIT = 1_000;
const MAX_BYTES = 4 * 1024 * 1024;

export function historyNotFound(): ZarnError {
  return new ZarnError('invalid page_idx or session history not found', 'RPC_FAILED');
}

/** Returns one page of records, newest first. The alternate dialect has numbered pages only. */
export function readHistory(records: readonly AgentRecord[], params: Params, dialect: Dialect): object {
  if (dialect === 'usual') {
    return params.page_idx === undefined ? cursorPage(records, params) : numberedPage(records, params);
  }
  if (params.page_idx === undefined) throw new ZarnError('cursor history requires JSONL', 'INVALID_HISTORY_CURSOR');
  // Rewording comes before paging, so that dropped records count neither towards a page's size nor
  // towards `total_pages`.
  const reworded = records.flatMap((_, index) => alternateRecord(records, index) ?? []);
  return numberedPage(reworded, params);
}

function numberedPage(records: readonly object[], params: Params): object {
  // Pages are counted from the newest end. With 450 records, page 1 covers indexes 250 to 449,
  // page 3 covers 0 to 49, and page 4 has an `end` of 0 and is empty.
  const end = Math.max(0, records.length - (count(params.page_idx, 1) - 1) * PAGE_SIZE);
  return {
    messages: records.slice(Math.max(0, end - PAGE_SIZE), end).reverse(),
    total_pages: Math.ceil(records.length / PAGE_SIZE),
  };
}

/** The cursor is the number of older records that remain. A page holds at least one record, whatever its size. */
function cursorPage(records: readonly AgentRecord[], params: Params): object {
  const limit = count(params.limit, PAGE_SIZE);
  if (limit > MAX_LIMIT) throw new ZarnError(`limit must be at most ${MAX_LIMIT}`, 'INVALID_LIMIT');
  // Infinity means that there is no budget; the size of the records isn't even measured then.
  let bytesLeft = count(params.max_bytes, Infinity);
  if (Number.isFinite(bytesLeft) && bytesLeft > MAX_BYTES) {
    throw new ZarnError(`max_bytes must be at most ${MAX_BYTES}`, 'INVALID_LIMIT');
  }
  // A missing, null or empty cursor starts at the newest record. Cursor "4" means that four older
  // records remain, so index 3 comes first.
  let next = params.cursor ? count(Number(params.cursor), Infinity) : records.length;
  if (next > records.length) throw new ZarnError('invalid history cursor', 'INVALID_HISTORY_CURSOR');

  const messages: AgentRecord[] = [];
  // `next` goes down only after a record has been added, so one that breaks the loop is the first
  // of the next page.
  for (; next > 0 && messages.length < limit; next--) {
    const record = records[next - 1]!;
    if (Number.isFinite(bytesLeft)) bytesLeft -= Buffer.byteLength(JSON.stringify(record));
    // The first record is accepted even if it exceeds the budget. Otherwise the page would be
    // empty, its cursor would not move, and a client could never get past that record.
    if (bytesLeft < 0 && messages.length) break;
    messages.push(record);
  }
  return { messages, next_cursor: next > 0 ? String(next) : '', has_more: next > 0 };
}

/**
 * There are no empty end records. A turn that used tools has its closing text in a "chat.final" record; any other
 * text is a plain record without an event type.
 */
function alternateRecord(records: readonly AgentRecord[], index: number): object | undefined {
  const { id, role, timestamp, member_name, ...record } = records[index]!;
  const { event_type, content } = record;
  // Timestamps are in seconds and become whole milliseconds: 1.5 turns into 1500.
  const base = { id, role, member_name, createdAt: Math.round(timestamp * 1000) };
  switch (event_type) {
    case 'chat.user':
      return { ...base, content };
    case 'chat.reasoning':
      return { ...base, content: [{ type: 'reasoning', text: content }] };
    case 'chat.delta': {
      // After a tool result or a file, text directly before the end record takes that record's
      // place. In a turn without tools, the same text stays a plain record.
      const isClosing = records[index + 1]?.event_type === 'chat.final';
      const followsTool = /tool_result|file/.test(records[index - 1]?.event_type ?? '');
      return isClosing && followsTool
        ? { ...base, event_type: 'chat.final', content }
        : { ...base, message: { parts: [{ type: 'output_text', text: content }] } };
    }
    case 'chat.final':
      // Dropped by the caller's `flatMap`, as its text, if any, is in the delta before it.
      return undefined;
    case 'chat.tool_call': {
      // The arguments become a JSON string; other fields of the call move up to the record itself.
      const { name, tool_call_id, arguments: args, ...rest } = record.tool_call!;
      return { ...base, ...rest, tool_call: { tool_name: name, tool_id: tool_call_id, args: JSON.stringify(args) } };
    }
    case 'chat.tool_result': {
      const { tool_name, tool_call_id, result, is_error, raw_output } = record;
      // A result without `is_error` counts as a success.
      return {
        ...base,
        event_type,
        raw_output: JSON.stringify(raw_output),
        tool_result: { tool_name, tool_call_id, result, success: !is_error },
      };
    }
    case 'chat.file':
      return { ...base, event_type, payload: { delta: { files: record.files } } };
    // Other events keep their fields, apart from `timestamp`, which `createdAt` replaces.
    default:
      return { ...base, ...record };
  }
}
