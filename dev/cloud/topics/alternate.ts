import { type Fields, fieldsOf, isFields, itemsOf } from '#shared/lib/fields';
import { REPORT_EVENT } from '#shared/mirror/ids';
import { DELETE_TOPICS_EVENT, QUERY_TOPICS_EVENT, TOPIC_READ_EVENT } from '#shared/mirror/protocol';

const asText = (value: unknown) => (typeof value === 'number' ? String(value) : value);

/** Removes the members that the protocol doesn't require. */
function without(fields: Fields, ...names: string[]): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([name]) => !names.includes(name)));
}

/** Returns a turn with the other names, and with texts for numbers. */
export function alternateInteraction(turn: Fields): Fields {
  const { sync_interaction_id, seq, created_at, finish_time, consumedPoints, status, ...others } = turn;
  return {
    ...others,
    interaction_id: sync_interaction_id,
    seq: asText(seq),
    createdAt: asText(created_at),
    finishTime: asText(finish_time),
    consumedPoints: asText(consumedPoints),
    // Only its absence says the same as 0.
    ...(status !== 0 && { status }),
  };
}

const alternateDeletion = ({ sync_interaction_id }: Fields) => ({ interaction_id: sync_interaction_id });

/** Returns the payload of a sync update in its other form. */
export function alternateUpdate(update: Fields): Fields {
  const { interaction, read_seq, deleted_interactions, topic_summary } = update;
  const { last_message_summary, last_message_at, ...summary } = fieldsOf(topic_summary);
  return {
    ...without(update, 'uid', 'sandboxtype'),
    ...(isFields(topic_summary) && {
      topic_summary: { ...summary, lastMessageSummary: last_message_summary, lastMessageAt: asText(last_message_at) },
    }),
    ...(isFields(interaction) && { interaction: alternateInteraction(interaction) }),
    read_seq: asText(read_seq),
    ...(Array.isArray(deleted_interactions) && {
      deleted_interactions: itemsOf(deleted_interactions).map((row) => row.sync_interaction_id),
    }),
  };
}

function alternateData(event: unknown, data: Fields): Fields | undefined {
  switch (event) {
    case REPORT_EVENT:
      return undefined;
    case QUERY_TOPICS_EVENT: {
      const items = itemsOf(data.items).map((topic) => ({
        ...without(topic, 'device_name', 'sandboxtype', 'last_seq', 'read_seq', 'reported_title'),
        last_message_at: asText(topic.last_message_at),
      }));
      return { items, has_more: data.has_more };
    }
    case TOPIC_READ_EVENT:
      return { ...data, seq: asText(data.seq) };
    case DELETE_TOPICS_EVENT:
      return itemsOf(data.failed_conv_ids).length > 0 ? { failed_conv_ids: data.failed_conv_ids } : {};
    default:
      if (!Array.isArray(data.items)) return data;
      return {
        conv_id: data.conv_id,
        items: itemsOf(data.items).map(alternateInteraction),
        deleted: itemsOf(data.deleted).map(alternateDeletion),
        has_more: data.has_more,
      };
  }
}

/** Returns the response to a request in its other form: with a number or nothing as the code, and without optional parts. */
export function alternateResponse({ event, code, message, data }: Fields): Fields {
  if (code !== '0') return { event, code: Number(code), message, data };
  return { event, data: alternateData(event, fieldsOf(data)) };
}
