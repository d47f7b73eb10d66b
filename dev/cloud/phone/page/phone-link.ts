/*
 * Holds the page's WebSocket to the development cloud and the state object that the page renders
 * from. Incoming frames pass through `#receive`, which either updates the state through `#set` or
 * settles a waiting `#call` by its ID. Topic requests and task queries wait for a reply; prompts,
 * stops and card answers are sent without waiting, and their effects show up as pushed topic
 * updates. Each connect reloads the topics, while turns are loaded per topic through `loadTurns`.
 */
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { AGENT_EVENT_NAMESPACE } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER, QUERY_CONVERSATIONS_EVENT, QUERY_TOPICS_EVENT } from '#shared/mirror/protocol';
import { type Interaction, TOPIC_DELETED_STATUS, type TopicRow, type TopicUpdate } from '../../topics/topic.ts';
import { type Computer, PHONE_PATHS } from '../phone-protocol.ts';

const DEVICE = { deviceId: 'development-phone', deviceType: 'phone' };
const RECONNECT_DELAY_MS = 1000;
const REQUEST_TIMEOUT_MS = 10_000;
const PAGE_SIZE = 1000;

export interface PhoneState {
  isOnline: boolean;
  computers: Computer[];
  topics: TopicRow[];
  /** The turns of each topic, oldest first. Complete only for topics that were opened. */
  turns: Record<string, Interaction[]>;
}

/** The phone's side of the protocol, and the state that the page shows. */
export class PhoneLink {
  #state: PhoneState = { isOnline: false, computers: [], topics: [], turns: {} };
  readonly #uid: string;
  readonly #listeners = new Set<() => void>();
  /**
   * Resolvers of the calls that await a reply, by frame ID. `#call` removes its entry once it
   * settles, so a late reply finds nothing and is ignored.
   */
  readonly #pending = new Map<string, (frame: Fields) => void>();
  #socket!: WebSocket;

  constructor(key: string, uid: string) {
    this.#uid = uid;
    this.#connect(`ws://${location.host}${PHONE_PATHS.socket}?${new URLSearchParams({ key, uid })}`);
  }

  get uid(): string {
    return this.#uid;
  }

  readonly getState = () => this.#state;

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Sends a topic request and returns the `data` of its response. */
  async request(event: string, data: object): Promise<Fields> {
    const response = await this.#call(crypto.randomUUID(), { event, data });
    if (response.code !== '0') throw new Error(String(response.message));
    return fieldsOf(response.data);
  }

  async loadTurns(conv_id: string): Promise<void> {
    const { items } = await this.request(QUERY_CONVERSATIONS_EVENT, { conv_id, page_size: PAGE_SIZE });
    // Reversed because the state keeps turns oldest first. This replaces whatever updates had
    // gathered for the topic so far.
    this.#set({ turns: { ...this.#state.turns, [conv_id]: (items as Interaction[]).toReversed() } });
  }

  /**
   * Takes a full row or just the two fields of a new topic. Absent values stay undefined, and
   * `JSON.stringify` leaves them out of the frame.
   */
  prompt({ conv_id, sandboxtype, workspace, permission_mode }: Partial<TopicRow>, text: string): void {
    const clientVariables = { workspace, permission: permission_mode };
    const variables = { clientVariables, systemVariables: { device_type: DEVICE.deviceType } };
    const parts = [
      { kind: 'data', data: { variables } },
      { kind: 'text', text },
    ];
    this.#send({ ...streamFrame(conv_id, parts), sandboxtype });
  }

  stop(convId: string, { task_id, sync_interaction_id }: Interaction): void {
    // A turn without a `task_id` is stopped by its `sync_interaction_id` instead.
    const id = task_id ?? sync_interaction_id;
    this.#send({ jsonrpc: '2.0', id, method: 'tasks/cancel', params: { id, sessionId: convId } });
  }

  answer(convId: string, { ask_user_id }: Fields, answers: object[]): void {
    const payload = { user_cancel: false, responder_device_id: DEVICE.deviceId, ask_user_id, answers };
    this.#send(streamFrame(convId, [{ kind: 'data', data: { events: [{ header: CARD_ANSWER_HEADER, payload }] } }]));
  }

  /** Asks a computer about its scheduled tasks and returns the `ans` of its reply. */
  async queryTasks(deviceId: string, payload: object): Promise<Fields> {
    const events = [{ header: { namespace: AGENT_EVENT_NAMESPACE, name: 'CronQuery' }, payload }];
    // The session ID is made up for this one query and belongs to no topic. The frame's own ID is
    // passed to `#call`, so the ID at the top and the one inside `params` stay equal.
    const frame = streamFrame(`${Date.now()}_CronQuery`, [{ kind: 'data', data: { events } }]);
    const { msgDetail } = await this.#call(frame.id, { ...frame, sandboxtype: deviceId });
    const { artifact } = fieldsOf(fieldsOf(parseJson(String(msgDetail))).result);
    // Collects the commands of all parts and takes the first. With no command, `status` below is
    // undefined and the query counts as refused.
    const [command] = itemsOf(fieldsOf(artifact).parts).flatMap(({ data }) => itemsOf(fieldsOf(data).commands));
    const { status, ans } = fieldsOf(command?.payload);
    if (status !== true) throw new Error('The computer refused the query');
    return fieldsOf(ans);
  }

  #connect(url: string): void {
    this.#socket = new WebSocket(url);
    this.#socket.onopen = () => {
      this.#set({ isOnline: true });
      this.#loadTopics();
    };
    this.#socket.onmessage = ({ data }: MessageEvent<string>) => this.#receive(fieldsOf(parseJson(data)));
    this.#socket.onclose = () => {
      // The list of computers is only valid while connected; the service announces it again after
      // a reconnect. A failed connection attempt also ends in `onclose`, so retries go on every
      // second until one succeeds.
      this.#set({ isOnline: false, computers: [] });
      setTimeout(() => this.#connect(url), RECONNECT_DELAY_MS);
    };
  }

  /**
   * Responses to topic requests are matched by `id`, and frames without one by `taskId`. Replies
   * relayed from a computer go to all open pages of the user, so an ID that nobody here waits for
   * is skipped.
   */
  #receive(frame: Fields): void {
    if (frame.msgType === 'computers') this.#set({ computers: frame.computers as Computer[] });
    else if (frame.header) this.#apply(frame.payload as TopicUpdate);
    else this.#pending.get(String(frame.id ?? frame.taskId))?.(frame);
  }

  #apply({ conv_id, status, topic_summary, interaction, read_seq, ...update }: TopicUpdate): void {
    const { topics, turns } = this.#state;
    // An updated turn counts as gone as well, so its old copy is replaced and not duplicated. With
    // turns at `seq` 3 and 5, an update to the second one keeps 3 and appends the new 5.
    const gone = new Set(update.deleted_interactions?.map((row) => row.sync_interaction_id));
    if (interaction) gone.add(interaction.sync_interaction_id);
    const kept = (turns[conv_id] ?? []).filter((turn) => !gone.has(turn.sync_interaction_id));
    // Sorting in place is fine here because `filter` and the spread have already made a new array.
    const own = (interaction ? [...kept, interaction] : kept).sort((a, b) => a.seq - b.seq);
    // Fields that the update lacks keep their old values. `last_seq` never drops: at 7, an update
    // without an interaction gives `Math.max(7, 0)`, which is 7.
    const change = (topic: TopicRow): TopicRow => ({
      ...topic,
      ...topic_summary,
      read_seq: read_seq ?? topic.read_seq,
      last_seq: Math.max(topic.last_seq, interaction?.seq ?? 0),
      permission_mode: update.permission_mode ?? topic.permission_mode,
    });
    const rows = topics.flatMap((topic) => {
      if (topic.conv_id !== conv_id) return [topic];
      return status === TOPIC_DELETED_STATUS ? [] : [change(topic)];
    });
    this.#set({ topics: rows, turns: { ...turns, [conv_id]: own } });
    // An update holds too little to build a row for a topic that isn't listed, so the whole list
    // is fetched again. The check uses the old list, so deleting a listed topic causes no reload.
    if (!topics.some((topic) => topic.conv_id === conv_id)) this.#loadTopics();
  }

  #loadTopics(): void {
    this.request(QUERY_TOPICS_EVENT, { page_size: PAGE_SIZE }).then(
      ({ items }) => this.#set({ topics: (items as TopicRow[]).filter((row) => row.status !== TOPIC_DELETED_STATUS) }),
      console.error,
    );
  }

  /**
   * A `send` that throws because the socket is still connecting rejects the promise, since it runs
   * inside the executor. A closed socket drops the frame silently, and then the timeout ends the
   * call.
   */
  #call(id: string, frame: object): Promise<Fields> {
    return new Promise<Fields>((resolve, reject) => {
      this.#pending.set(id, resolve);
      // The timer isn't cleared after a reply, as rejecting a settled promise has no effect.
      setTimeout(reject, REQUEST_TIMEOUT_MS, new Error('No response'));
      this.#send({ ...frame, id });
    }).finally(() => this.#pending.delete(id));
  }

  #send(frame: object): void {
    this.#socket.send(JSON.stringify(frame));
  }

  #set(changes: Partial<PhoneState>): void {
    // Always a new object, because `useSyncExternalStore` compares by identity and would miss a
    // change made in place.
    this.#state = { ...this.#state, ...changes };
    for (const listener of this.#listeners) listener();
  }
}

/**
 * One ID serves as request, task and message ID. The session ID is repeated at the top as
 * `conversationId`, which the service reads when it handles a card answer.
 */
function streamFrame(sessionId: string | undefined, parts: object[]) {
  const id = crypto.randomUUID();
  const params = { id, sessionId, message: { messageId: id, role: 'user', parts } };
  return { jsonrpc: '2.0', id, method: 'message/stream', conversationId: sessionId, ...DEVICE, params };
}
