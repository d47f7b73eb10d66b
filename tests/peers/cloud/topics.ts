import type { WebSocket } from 'ws';
import { STREAMING_TEXT } from './names.ts';
import type { PhonePeer } from './phone.ts';
import { send } from './server.ts';

/** How long after a report the devices learn of the change. */
export const ECHO_MS = 1000;

/** An event, command or directive. The fields of the payload depend on the name. */
export interface Item<Payload = object> {
  header: { namespace: string; name: string };
  payload: Payload;
}

export type Card = Item<{ ask_user_id?: string; questions: { question_id: string }[] }>;

export const isCard = (item: Item): item is Card => 'questions' in item.payload;

export interface Turn {
  id: string;
  seq: number;
  question: string;
  answer: string;
  isFinal: boolean;
  status: number;
  directives: Item[];
  points?: number;
}

export interface Topic {
  id: string;
  title: string;
  /** "cloud", or the id of the computer that runs it. */
  side: string;
  changedAt: number;
  turns: Turn[];
}

/** The user's topics, which the computer, the cloud agent and the phone share. */
export class Topics {
  readonly all = new Map<string, Topic>();
  #now = 0;

  open(id: string, title: string, side: string): Topic {
    const topic = this.all.get(id) ?? { id, title, side, changedAt: 0, turns: [] };
    this.all.set(id, topic);
    // Each change has a time of its own, because the topic list is read backwards in time.
    this.#now = Math.max(Date.now(), this.#now + 1);
    topic.changedAt = this.#now;
    return topic;
  }

  turn(topic: Topic, id: string, question: string): Turn {
    const known = topic.turns.find((turn) => turn.id === id);
    if (known) return known;
    const turn = { id, seq: topic.turns.length + 1, question, answer: '', isFinal: false, status: 0, directives: [] };
    topic.turns.push(turn);
    return turn;
  }
}

/** The wire form of a turn, with the other names and forms that its readers accept. */
export function interaction({ id, seq, question, answer, isFinal, status, directives, points }: Turn) {
  const text = { header: STREAMING_TEXT, payload: { isFinal, contextText: answer } };
  const others = directives.filter(({ header }) => header.name !== STREAMING_TEXT.name);
  return {
    response: { directives: [{ header: { namespace: 'Other', name: 'Unknown' } }, ...others, text] },
    query: { content: question },
    ...(points !== undefined && { consumedPoints: String(points) }),
    status,
    seq: String(seq),
    interaction_id: id,
  };
}

/** The fields of all requests. */
interface Data {
  sandboxtype: string;
  conv_id: string;
  conv_ids?: string[];
  conversations?: [ReportedTopic];
  events?: Item[];
  last_message_at?: string;
  last_seq?: number;
  page?: number;
  permission_mode?: string;
  seq?: number;
  sync_interaction_id?: string;
  title?: string;
}

interface ReportedTopic {
  conv_id: string;
  title: string;
  interactions: [
    {
      sync_interaction_id: string;
      consumedPoints?: number;
      query: { content: string };
      response: { directives: Item[] };
      status: number;
    },
  ];
}

/** The topics and reports service. It recognises a request by its fields and answers under the request's own name. */
export class ReportPeer {
  readonly #topics: Topics;
  readonly #phone: PhonePeer;
  /** The events that were answered, in order. */
  readonly log: string[] = [];

  constructor(topics: Topics, phone: PhonePeer) {
    this.#topics = topics;
    this.#phone = phone;
  }

  readonly connect = (socket: WebSocket): void => {
    socket.on('message', (text) => {
      const { event, data } = JSON.parse(String(text)) as { event: string; data: Data };
      this.log.push(event);
      const answer = this.#answer(data);
      if (!answer) return;
      send(socket, { event: 'Notice', data: {} });
      // An answer may come twice, and a missing code means success.
      for (let times = 0; times < 2; times++) send(socket, { data: answer, event });
    });
  };

  #answer(data: Data): object | undefined {
    const { conv_id: id, title } = data;
    const topic = this.#topics.all.get(id);
    if (data.conversations) return this.#report(data.sandboxtype, data.conversations[0]);
    if (data.last_message_at) return this.#listTopics(data.sandboxtype, Number(data.last_message_at));
    if (data.page) return this.#listTurns(id, data.page, data.last_seq ?? 0);
    if (data.events) {
      for (const item of data.events) this.#phone.forwardAnswer(id, item);
      return {};
    }
    if (data.sync_interaction_id !== undefined) return { conv_id: id, seq: String(data.seq ?? '') };
    if (title && topic) return { title: (topic.title = title), conv_id: id };
    if (data.permission_mode) return {};
    for (const deleted of data.conv_ids ?? [id]) this.#topics.all.delete(deleted);
    return data.conv_ids ? { conv_ids: [] } : { conv_id: id };
  }

  /** Stores the reported snapshot. Only a final one is acknowledged. */
  #report(side: string, { conv_id: id, title, interactions: [reported] }: ReportedTopic): object | undefined {
    const topic = this.#topics.open(id, title, side);
    const turn = this.#topics.turn(topic, reported.sync_interaction_id, reported.query?.content);
    if (reported.consumedPoints !== undefined) {
      turn.points = reported.consumedPoints;
      return {};
    }
    const { directives } = reported.response;
    const text = directives.find(({ header }) => header.name === STREAMING_TEXT.name)!;
    const { streamingText, isFinal } = text.payload as { streamingText: string; isFinal: boolean };
    Object.assign(turn, { answer: streamingText, isFinal, status: reported.status, directives });
    // Also the device that has reported it learns of the change.
    const change = { interaction: interaction(turn) };
    setTimeout(() => this.#phone.sync({ ...topic, title }, change), ECHO_MS);
    return isFinal ? {} : undefined;
  }

  /** One topic a page, although more are asked for. */
  #listTopics(wanted: string, before: number): object {
    const older = [...this.#topics.all.values()]
      .filter(({ side, changedAt }) => side === wanted && changedAt < before)
      .sort((a, b) => b.changedAt - a.changedAt);
    const items = older.slice(0, 1).map(({ id, title, side, changedAt }) => ({
      sandboxtype: side,
      last_message_at: String(changedAt),
      status: 1,
      title,
      conv_id: ` ${id} `,
    }));
    return { has_more: older.length > 1, items };
  }

  /** Two turns a page, the newest first. */
  #listTurns(id: string, page: number, after: number): object {
    const newer = (this.#topics.all.get(id)?.turns ?? []).filter(({ seq }) => seq > after).reverse();
    const items = newer.slice(page * 2 - 2, page * 2).map(interaction);
    return { items, has_more: newer.length > page * 2, conv_id: id };
  }
}
