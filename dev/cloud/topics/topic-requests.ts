import { ZarnError, errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import { isCloudMainTopicConvId } from '#shared/mirror/ids';
import {
  CARD_ANSWER_HEADER,
  DELETE_TOPICS_EVENT,
  DELETE_TOPIC_EVENT,
  INVOKE_RSP_EVENT,
  QUERY_CONVERSATIONS_EVENT,
  QUERY_TOPICS_EVENT,
  TOPIC_PROPERTY_UPDATE_EVENT,
  TOPIC_READ_EVENT,
  UPDATE_TOPIC_TITLE_EVENT,
} from '#shared/mirror/protocol';
import type { TopicStore } from './topic-store.ts';
import { type TopicRow, payloadsOf } from './topic.ts';

const DEFAULT_PAGE_SIZE = 50;

export interface TopicCaller {
  topics: TopicStore;
  uid: string;
  /** The calling computer. The phone has none. */
  origin?: string;
}

function convIdOf(data: Fields): string {
  const id = textOf(data.conv_id);
  if (!id) throw new ZarnError('conv_id is missing', '400');
  return id;
}

function deleteTopic({ topics, uid, origin }: TopicCaller, id: string): boolean {
  if (isCloudMainTopicConvId(id)) return false;
  // Deleting a topic that is unknown or already deleted succeeds.
  topics.delete(uid, id, origin);
  return true;
}

const REQUESTS: Record<string, (data: Fields, caller: TopicCaller) => object> = {
  [QUERY_TOPICS_EVENT](data, { topics, uid }) {
    const page_size = Number(data.page_size) || DEFAULT_PAGE_SIZE;
    const cursor = Number(data.last_message_at) || Infinity;
    const rows = topics
      .list(uid)
      .filter(
        (topic) => topic.last_message_at < cursor && (!data.sandboxtype || topic.sandboxtype === data.sandboxtype),
      )
      .sort((a, b) => b.last_message_at - a.last_message_at);
    const items = rows.slice(0, page_size).map(({ interactions: _turns, deleted: _deleted, ...row }): TopicRow => row);
    return { items, page: 1, page_size, has_more: rows.length > page_size };
  },
  [QUERY_CONVERSATIONS_EVENT](data, { topics, uid }) {
    const conv_id = convIdOf(data);
    const page = Number(data.page) || 1;
    const page_size = Number(data.page_size) || DEFAULT_PAGE_SIZE;
    const { interactions = [], deleted = [] } = topics.find(uid, conv_id) ?? {};
    const rows = interactions.filter(({ seq }) => seq > Number(data.last_seq ?? 0)).reverse();
    const items = rows.slice((page - 1) * page_size, page * page_size);
    const has_more = rows.length > page * page_size;
    return { conv_id, items, deleted: page === 1 ? deleted : [], page, page_size, has_more };
  },
  [TOPIC_READ_EVENT](data, { topics, uid, origin }) {
    const conv_id = convIdOf(data);
    const topic = topics.find(uid, conv_id);
    const named = topic?.interactions.find((turn) => turn.sync_interaction_id === data.sync_interaction_id);
    // A computer's own history has no sequence numbers, so its `seq` may be older than the turn that it names.
    const seq = typeof data.seq === 'number' ? Math.max(data.seq, named?.seq ?? 0) : named?.seq;
    topics.markRead(uid, conv_id, seq, origin);
    return { conv_id, seq: topic?.read_seq };
  },
  [UPDATE_TOPIC_TITLE_EVENT](data, { topics, uid, origin }) {
    const conv_id = convIdOf(data);
    const title = textOf(data.title);
    if (!title || isCloudMainTopicConvId(conv_id)) throw new ZarnError('the title cannot be set', '400');
    if (!topics.rename(uid, conv_id, title, origin)) throw new ZarnError('topic not found', '404');
    return { conv_id, title };
  },
  [TOPIC_PROPERTY_UPDATE_EVENT](data, { topics, uid, origin }) {
    const conv_id = convIdOf(data);
    const isKnown = topics.setPermissionMode(uid, conv_id, String(data.permission_mode), origin);
    if (!isKnown) throw new ZarnError('topic not found', '404');
    return { conv_id };
  },
  [DELETE_TOPIC_EVENT](data, caller) {
    const conv_id = convIdOf(data);
    if (!deleteTopic(caller, conv_id)) throw new ZarnError('the topic cannot be deleted', '409');
    return { conv_id };
  },
  [DELETE_TOPICS_EVENT](data, caller) {
    const ids = textsOf(data.conv_ids);
    const conv_ids = ids.filter((id) => deleteTopic(caller, id));
    return { conv_ids, failed_conv_ids: ids.filter((id) => !conv_ids.includes(id)) };
  },
  [INVOKE_RSP_EVENT](data, { topics, uid, origin }) {
    const conv_id = convIdOf(data);
    const [answer = {}] = payloadsOf(itemsOf(data.events), CARD_ANSWER_HEADER);
    if (!topics.answer(uid, conv_id, answer, origin)) throw new ZarnError('the card is not open', '404');
    return { conv_id };
  },
};

/** Returns the response to a topic request from a desktop or the phone. */
export function answerTopicRequest(frame: Fields, caller: TopicCaller): Fields {
  const event = String(frame.event);
  try {
    const run = Object.hasOwn(REQUESTS, event) ? REQUESTS[event] : undefined;
    if (!run) throw new ZarnError('unknown event', '400');
    return { event, code: '0', message: 'success', data: run(fieldsOf(frame.data), caller) };
  } catch (error) {
    return { event, code: errorCode(error) ?? '500', message: errorMessage(error), data: {} };
  }
}
