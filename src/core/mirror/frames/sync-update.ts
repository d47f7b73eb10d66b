import {
  type DeletedInteraction,
  parseDeletedInteractions,
  readInteractionFields,
  type SyncInteractionRow,
  timeOf,
} from '#core/reports';
import { type Fields, fieldsOf, idOf, itemsOf, textOf } from '#shared/lib/fields';
import { isSoftDeletedStatus } from '#shared/mirror/ids';
import { firstId } from './parts.ts';

/** A change that another device made to a topic. */
export interface SyncTopicUpdate {
  conv_id: string;
  uid?: string;
  topic_summary: { title: string; last_message_summary?: string; last_message_at?: number };
  interaction?: SyncInteractionRow;
  read_seq?: number;
  read_interaction_id?: string;
  deleted_interactions?: DeletedInteraction[];
  status?: string;
  permission_mode?: string;
}

/** Returns undefined if there is nothing to apply. */
export function parseSyncTopicPayload(payload: Fields): SyncTopicUpdate | undefined {
  const conv_id = textOf(payload.conv_id);
  if (!conv_id) return undefined;
  const status = idOf(payload.status);
  const isDeletion = isSoftDeletedStatus(status);
  const summary = fieldsOf(payload.topic_summary);
  const title = textOf(summary.title) ?? '';
  const deleted = normalizeDeletedInteractionIds(payload.deleted_interactions);
  const readSeq = Number(idOf(payload.read_seq));
  const changes = {
    interaction: isDeletion ? undefined : parseInteraction(payload.interaction),
    read_seq: Number.isFinite(readSeq) ? readSeq : undefined,
    read_interaction_id: idOf(payload.read_interaction_id),
    deleted_interactions: deleted.length > 0 ? deleted : undefined,
    permission_mode: textOf(payload.permission_mode),
  };
  if (!isDeletion && !title && Object.values(changes).every((change) => change === undefined)) return undefined;
  return {
    conv_id,
    uid: typeof payload.uid === 'string' ? payload.uid : undefined,
    topic_summary: {
      title,
      last_message_summary: firstId(summary.last_message_summary, summary.lastMessageSummary),
      last_message_at: timeOf(summary.last_message_at ?? summary.lastMessageAt),
    },
    ...changes,
    status,
  };
}

function parseInteraction(value: unknown): SyncInteractionRow | undefined {
  const row = readInteractionFields(fieldsOf(value));
  return row.sync_interaction_id || row.seq !== undefined || row.response?.directives?.length ? row : undefined;
}

/** An entry is a record or a bare id. The first one with an id wins. */
function normalizeDeletedInteractionIds(value: unknown): DeletedInteraction[] {
  const entries = Array.isArray(value) ? value : [];
  const records = itemsOf(entries.map((entry) => (idOf(entry) ? { sync_interaction_id: entry } : entry)));
  const seen = new Set<string>();
  return parseDeletedInteractions(records).filter(({ sync_interaction_id: id }) => !seen.has(id) && seen.add(id));
}
