// Every parser returns undefined for a response that it can't read.
import { defined, type Fields, fieldsOf, isFields, itemsOf, numericOf, stringOf, textOf } from '#shared/lib/fields';
import { withinDepth } from '#shared/lib/json';
import { isSoftDeletedStatus, REPORT_EVENT } from '#shared/mirror/ids';
import {
  DELETE_TOPIC_EVENT,
  DELETE_TOPICS_EVENT,
  QUERY_CONVERSATIONS_EVENT,
  QUERY_TOPICS_EVENT,
  TOPIC_PROPERTY_UPDATE_EVENT,
  TOPIC_READ_EVENT,
  UPDATE_TOPIC_TITLE_EVENT,
} from '#shared/mirror/protocol';
import { parseDeletedInteractions, parseInteractionRow, timeOf } from '../interactions/rows.ts';
import { DEFAULT_PAGE_SIZE } from './request-frames.ts';
import type { InteractionsPage, TopicRow } from './types.ts';

export const succeeded = ({ code }: Fields) => code === undefined || code === null || code === 0 || code === '0';

function dataOf(response: unknown, event: string): Fields | undefined {
  const fields = fieldsOf(withinDepth(response));
  return fields.event === event && succeeded(fields) && isFields(fields.data) ? fields.data : undefined;
}

function pagingOf({ page, page_size: pageSize, has_more: hasMore }: Fields) {
  const positive = (value: unknown) => (typeof value === 'number' && value > 0 ? numericOf(value) : undefined);
  return { page: positive(page) ?? 1, page_size: positive(pageSize) ?? DEFAULT_PAGE_SIZE, has_more: hasMore === true };
}

const idsOf = (value: unknown) => (Array.isArray(value) ? value.flatMap((id) => textOf(id) ?? []) : []);

export function parseQueryTopicsResponse(response: unknown) {
  const fields = fieldsOf(withinDepth(response));
  const { event, data } = fields;
  if (event !== QUERY_TOPICS_EVENT || !isFields(data)) return undefined;
  // An error must not pass for an empty list, because the caller deletes the topics that the list lacks.
  if (!succeeded(fields) && !Array.isArray(data.items)) return undefined;
  const rows = itemsOf(data.items).flatMap(parseTopicRow);
  const softDeleted = new Set(rows.filter(({ status }) => isSoftDeletedStatus(status)).map((row) => row.conv_id));
  const times = rows.flatMap((row) => timeOf(row.last_message_at) ?? []);
  return {
    items: rows.filter((row) => !softDeleted.has(row.conv_id)),
    soft_deleted_conv_ids: [...softDeleted],
    ...pagingOf(data),
    min_last_message_at: times.length > 0 ? times.reduce((a, b) => Math.min(a, b)) : undefined,
    succeeded: succeeded(fields),
  };
}

function parseTopicRow(row: Fields): TopicRow[] {
  const id = textOf(row.conv_id);
  if (!id) return [];
  return [
    defined({
      conv_id: id,
      title: textOf(row.title) ?? '',
      last_message_at: row.last_message_at,
      sandboxtype: stringOf(row.sandboxtype),
      device_name: stringOf(row.device_name),
      status: row.status ?? undefined,
      permission_mode: textOf(row.permission_mode),
    }),
  ];
}

export function parseQueryConversationsResponse(response: unknown): InteractionsPage | undefined {
  const data = dataOf(response, QUERY_CONVERSATIONS_EVENT);
  const id = textOf(data?.conv_id);
  const items = data?.items ?? [];
  if (!data || !id || !Array.isArray(items)) return undefined;
  return {
    conv_id: id,
    items: items.flatMap((item) => parseInteractionRow(item) ?? []),
    deleted: parseDeletedInteractions(data.deleted),
    ...pagingOf(data),
  };
}

export function parseUpdateTopicTitleResponse(response: unknown) {
  const data = dataOf(response, UPDATE_TOPIC_TITLE_EVENT);
  const [id, title] = [textOf(data?.conv_id), textOf(data?.title)];
  return id && title ? { conv_id: id, title } : undefined;
}

export function parseTopicPropertyUpdateResponse(response: unknown, fallbackId: string) {
  const data = dataOf({ event: TOPIC_PROPERTY_UPDATE_EVENT, ...fieldsOf(response) }, TOPIC_PROPERTY_UPDATE_EVENT);
  const id = data && (textOf(data.conv_id) ?? textOf(fallbackId));
  return id ? { conv_id: id } : undefined;
}

export function parseDeleteTopicResponse(response: unknown) {
  const id = textOf(dataOf(response, DELETE_TOPIC_EVENT)?.conv_id);
  return id ? { conv_id: id } : undefined;
}

export function parseDeleteTopicsResponse(response: unknown) {
  const data = dataOf(response, DELETE_TOPICS_EVENT);
  return data && { conv_ids: idsOf(data.conv_ids), failed_conv_ids: idsOf(data.failed_conv_ids) };
}

export function parseTopicReadResponse(response: unknown) {
  const data = dataOf(response, TOPIC_READ_EVENT);
  const id = textOf(data?.conv_id);
  return id ? defined({ conv_id: id, seq: numericOf(data?.seq) }) : undefined;
}

/** Takes the parsed message and its text. A response that names no interaction acknowledges any. */
export function isReportConversationsAck(response: unknown, text: string, syncInteractionId?: string): boolean {
  if (fieldsOf(response).event !== REPORT_EVENT) return false;
  return !syncInteractionId || !text.includes('"sync_interaction_id"') || text.includes(syncInteractionId);
}
