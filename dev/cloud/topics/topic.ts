import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import { hasHeader } from '#shared/mirror/frames';
import { INTERACTION_STATUS, STREAMING_TEXT_HEADER } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, CARD_HEADER } from '#shared/mirror/protocol';

export interface Directive {
  header: { namespace: string; name: string };
  payload: Fields;
}

export interface Interaction {
  sync_interaction_id: string;
  seq: number;
  status: number;
  created_at: number;
  finish_time?: number;
  consumedPoints?: number;
  query: { content: string; metadata?: Fields };
  response: { content: string; directives: Directive[] };
  /** Set on turns that began on the phone. */
  task_id?: string;
}

export interface TopicRow {
  conv_id: string;
  title: string;
  /** "cloud", or the ID of the computer that runs the topic. */
  sandboxtype: string;
  device_name?: string;
  last_message_at: number;
  last_seq: number;
  read_seq: number;
  status?: string;
  permission_mode?: string;
  workspace?: string;
  /** The title in the latest report. */
  reported_title?: string;
}

export interface Topic extends TopicRow {
  /** Oldest first. */
  interactions: Interaction[];
  deleted: { sync_interaction_id: string; deleted_at: number }[];
}

/** The payload of a sync update. */
export interface TopicUpdate {
  conv_id: string;
  uid: string;
  sandboxtype: string;
  topic_summary?: { title: string; last_message_at: number; last_message_summary?: string };
  interaction?: Interaction;
  read_seq?: number;
  read_interaction_id?: string;
  deleted_interactions?: Topic['deleted'];
  status?: string;
  permission_mode?: string;
}

export const TOPIC_DELETED_STATUS = 'deleted';

/** Returns the payloads of the directives, events or commands that have the header. */
export function payloadsOf(items: unknown, header: Directive['header']): Fields[] {
  return itemsOf(items).flatMap((item) => (hasHeader(item, header) ? [fieldsOf(item.payload)] : []));
}

export function isFinished({ status, response }: Pick<Interaction, 'status' | 'response'>): boolean {
  if (status === INTERACTION_STATUS.failed || status === INTERACTION_STATUS.aborted) return true;
  const [slice] = payloadsOf(response.directives, STREAMING_TEXT_HEADER);
  return !slice || slice.isFinal === true;
}

export function answerText({ response }: Interaction): string {
  const text = payloadsOf(response.directives, STREAMING_TEXT_HEADER)[0]?.streamingText;
  return typeof text === 'string' ? text : response.content;
}

/** The cards that still wait for an answer. */
export function openCards(interaction: Interaction): Fields[] {
  if (isFinished(interaction)) return [];
  const { directives } = interaction.response;
  const answered = new Set(payloadsOf(directives, CARD_ANSWER_HEADER).map((answer) => answer.ask_user_id));
  return payloadsOf(directives, CARD_HEADER).filter((card) => !answered.has(card.ask_user_id));
}
