import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { Fields } from '#shared/lib/fields';
import { INTERACTION_STATUS } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER } from '#shared/mirror/protocol';
import { Stored } from '../stored.ts';
import {
  TOPIC_DELETED_STATUS,
  type Interaction,
  type Topic,
  type TopicUpdate,
  answerText,
  isFinished,
} from './topic.ts';

const SUMMARY_LENGTH = 60;

export interface TopicChange {
  update: TopicUpdate;
  /** The computer that knows of the change already. */
  origin?: string;
}

export type TopicFields = Pick<Topic, 'conv_id'> &
  Partial<Pick<Topic, 'title' | 'sandboxtype' | 'device_name' | 'permission_mode' | 'workspace' | 'reported_title'>>;
export type InteractionFields = Pick<Interaction, 'sync_interaction_id'> & Partial<Interaction>;

export function createInteractionId(): string {
  return `00${Date.now()}_${randomBytes(6).toString('hex')}`;
}

/** Every user's topics. Tests call the changing methods without `origin` to act as another device. */
export class TopicStore {
  readonly #stored: Stored<Record<string, Topic[]>>;
  readonly #listeners = new Set<(change: TopicChange) => void>();
  readonly #answerListeners = new Set<(uid: string, topic: Topic, interaction: Interaction, answer: Fields) => void>();
  #lastTime = 0;

  constructor(dir: string) {
    this.#stored = new Stored(join(dir, 'topics.json'), {});
  }

  close(): void {
    this.#stored.flush();
  }

  onChange(listener: (change: TopicChange) => void): void {
    this.#listeners.add(listener);
  }

  onAnswer(listener: (uid: string, topic: Topic, interaction: Interaction, answer: Fields) => void): void {
    this.#answerListeners.add(listener);
  }

  /** Includes deleted topics, which keep their row. */
  list(uid: string): Topic[] {
    return (this.#stored.value[uid] ??= []);
  }

  find(uid: string, convId: string): Topic | undefined {
    return this.list(uid).find((topic) => topic.conv_id === convId && topic.status !== TOPIC_DELETED_STATUS);
  }

  /** Returns the topic, creating it if it is new. It may be a deleted one. */
  ensure(uid: string, fields: TopicFields): Topic {
    const known = this.list(uid).find((topic) => topic.conv_id === fields.conv_id);
    if (known) return known;
    const topic: Topic = {
      ...fields,
      title: fields.title ?? fields.conv_id,
      sandboxtype: fields.sandboxtype ?? 'cloud',
      last_message_at: this.#nextTime(),
      last_seq: 0,
      read_seq: 0,
      interactions: [],
      deleted: [],
    };
    this.list(uid).push(topic);
    this.#stored.saveSoon();
    return topic;
  }

  /** Adds or updates a turn. A late snapshot neither reopens a finished turn nor restores a deleted one. */
  record(uid: string, topicFields: TopicFields, fields: InteractionFields, origin?: string): void {
    const topic = this.ensure(uid, topicFields);
    const id = fields.sync_interaction_id;
    if (topic.status === TOPIC_DELETED_STATUS || topic.deleted.some((row) => row.sync_interaction_id === id)) return;
    let interaction = topic.interactions.find((row) => row.sync_interaction_id === id);
    if (interaction?.finish_time && fields.response && !isFinished({ status: 0, response: fields.response })) return;
    if (!interaction) {
      topic.last_message_at = this.#nextTime();
      interaction = {
        sync_interaction_id: id,
        seq: ++topic.last_seq,
        status: INTERACTION_STATUS.normal,
        created_at: Date.now(),
        query: { content: '' },
        response: { content: '', directives: [] },
      };
      topic.interactions.push(interaction);
    }
    Object.assign(interaction, fields);
    if (fields.response && isFinished(interaction)) interaction.finish_time ??= Date.now();
    const { title, last_message_at } = Object.assign(topic, topicFields);
    const last_message_summary = answerText(interaction).slice(0, SUMMARY_LENGTH);
    this.#announce(
      uid,
      topic,
      { topic_summary: { title, last_message_at, last_message_summary }, interaction },
      origin,
    );
  }

  /** Adds a finished turn and returns its ID. */
  addTurn(uid: string, topic: TopicFields, query: string, answer: string): string {
    const id = createInteractionId();
    const response = { content: answer, directives: [] };
    this.record(uid, topic, { sync_interaction_id: id, query: { content: query }, response });
    return id;
  }

  /** Records the answer to a card. Returns false if no turn has the card or it was answered already. */
  answer(uid: string, convId: string, answer: Fields, origin?: string): boolean {
    const topic = this.find(uid, convId);
    const about = (turn: Interaction) =>
      turn.response.directives.filter(({ payload }) => payload.ask_user_id === answer.ask_user_id);
    const interaction = topic?.interactions.findLast((turn) => about(turn).length > 0);
    if (!topic || !interaction || about(interaction).some(({ header }) => header.name === CARD_ANSWER_HEADER.name)) {
      return false;
    }
    interaction.response.directives.push({ header: CARD_ANSWER_HEADER, payload: answer });
    // The computer that runs a phone turn gets the answer through its phone channel instead.
    this.#announce(uid, topic, { interaction }, interaction.task_id ? topic.sandboxtype : origin);
    for (const listener of this.#answerListeners) listener(uid, topic, interaction, answer);
    return true;
  }

  rename(uid: string, convId: string, title: string, origin?: string): boolean {
    return this.#change(uid, convId, origin, (topic) => {
      topic.title = title;
      return { topic_summary: { title, last_message_at: topic.last_message_at } };
    });
  }

  setPermissionMode(uid: string, convId: string, permission_mode: string, origin?: string): boolean {
    return this.#change(uid, convId, origin, (topic) => {
      topic.permission_mode = permission_mode;
      return { permission_mode };
    });
  }

  /** Marks the topic as read up to `seq`, by default to its end. */
  markRead(uid: string, convId: string, seq?: number, origin?: string): boolean {
    return this.#change(uid, convId, origin, (topic) => {
      topic.read_seq = Math.max(topic.read_seq, seq ?? topic.last_seq);
      const read = topic.interactions.find((turn) => turn.seq === topic.read_seq);
      return { read_seq: topic.read_seq, read_interaction_id: read?.sync_interaction_id };
    });
  }

  deleteTurn(uid: string, convId: string, id: string, origin?: string): boolean {
    return this.#change(uid, convId, origin, (topic) => {
      const row = { sync_interaction_id: id, deleted_at: Date.now() };
      topic.interactions = topic.interactions.filter((turn) => turn.sync_interaction_id !== id);
      topic.deleted.push(row);
      return { deleted_interactions: [row] };
    });
  }

  delete(uid: string, convId: string, origin?: string): boolean {
    return this.#change(uid, convId, origin, (topic) => {
      Object.assign(topic, { status: TOPIC_DELETED_STATUS, interactions: [], deleted: [] });
      return { status: TOPIC_DELETED_STATUS };
    });
  }

  #change(uid: string, convId: string, origin: string | undefined, apply: (topic: Topic) => Partial<TopicUpdate>) {
    const topic = this.find(uid, convId);
    if (topic) this.#announce(uid, topic, apply(topic), origin);
    return topic !== undefined;
  }

  #announce(uid: string, { conv_id, sandboxtype }: Topic, fields: Partial<TopicUpdate>, origin?: string): void {
    this.#stored.saveSoon();
    for (const listener of this.#listeners) listener({ update: { conv_id, uid, sandboxtype, ...fields }, origin });
  }

  /** The time is the paging cursor, so no two topics may share one. It lags, so that a query for "now" finds it. */
  #nextTime(): number {
    this.#lastTime = Math.max(this.#lastTime + 1, Date.now() - 5000);
    return this.#lastTime;
  }
}
