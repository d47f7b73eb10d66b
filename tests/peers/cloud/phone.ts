import { randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import { ANSWER_TASK_MARK, CARD_ANSWER, DELETED_TOPIC, SYNC_UPDATE } from './names.ts';
import { send } from './server.ts';
import { type Item, type Topic, type Topics, type Turn, interaction, isCard } from './topics.ts';

/** Every frame of the computer also says which one it is. */
interface ComputerFrame {
  msgType: string;
  taskId: string;
  msgDetail: string;
  deviceId: string;
}

interface Result {
  append?: boolean;
  final?: boolean;
  status?: { state?: string };
  artifact?: { parts: { text?: string; data?: { commands?: Item[] } }[] };
}

/** The topics that began on the phone have a session id of their own. */
const sessionOf = (convId: string) => (/^\d+$/.test(convId) ? `8${convId}` : convId);

/** The user's phone, with the relay that connects it to the computer. */
export class PhonePeer {
  readonly #topics: Topics;
  #computer: WebSocket | undefined;
  /** The turns that began on the phone, by task id. */
  readonly #tasks = new Map<string, { topic: Topic; turn: Turn }>();
  #deviceId = '';

  constructor(topics: Topics) {
    this.#topics = topics;
  }

  readonly connect = (socket: WebSocket): void => {
    this.#computer = socket;
    socket.on('message', (text) => {
      const frame = JSON.parse(String(text)) as ComputerFrame;
      this.#deviceId = frame.deviceId;
      if (frame.msgType === 'agent_response') this.#receive(frame);
    });
  };

  get isConnected(): boolean {
    return this.#computer?.readyState === WebSocket.OPEN;
  }

  topic(title: string): Topic | undefined {
    return [...this.#topics.all.values()].find((topic) => topic.title.includes(title));
  }

  /** Asks the agent on the computer, in a new topic unless one is given. */
  ask(question: string, topic = this.#newTopic(question)): Turn {
    const id = randomUUID();
    // The id of this turn is a number, and the question comes in two parts after the variables.
    const syncId = Date.now();
    const turn = this.#topics.turn(topic, String(syncId), question);
    this.#tasks.set(id, { topic, turn });
    const variables = { clientVariables: { workspace: {} }, systemVariables: { device_type: 'phone' } };
    const texts = [question.slice(0, 2), question.slice(2)].map((text) => ({ kind: 'text', text }));
    const message = { role: 'user', parts: [{ kind: 'data', data: { variables } }, ...texts] };
    const params = { id, sessionId: sessionOf(topic.id), message };
    const conversationId = topic.id;
    this.#send({ conversationId, method: 'message/stream', sync_interaction_id: syncId, params, id: randomUUID() });
    this.sync(topic, { interaction: interaction(turn) });
    return turn;
  }

  /** Stops a turn that began on the phone. Only the task is named. */
  stop(turn: Turn): void {
    const [id] = [...this.#tasks].find(([, task]) => task.turn === turn)!;
    this.#send({ jsonrpc: '2.0', method: 'tasks/cancel', params: { id } });
  }

  /** Asks the cloud agent, whose answer reaches the computer only as updates of the topic. */
  askCloud(question: string, topic = this.#topics.open(randomUUID(), question, 'cloud')): Topic {
    const turn = this.#topics.turn(topic, randomUUID(), question);
    const update = () => this.sync(topic, { interaction: interaction(turn) });
    Object.assign(turn, { answer: '云端先说一半', status: 4 });
    update();
    Object.assign(turn, { answer: '云端先说一半，再说完', status: 0, isFinal: true });
    update();
    return topic;
  }

  /** Chooses an option of the turn's open card. */
  answerCard(topic: Topic, turn: Turn, option: string): void {
    const card = turn.directives.find(isCard)!;
    const answers = card.payload.questions.map(({ question_id }) => ({ selected_options: [option], question_id }));
    const answer = { header: CARD_ANSWER, payload: { answers, ask_user_id: card.payload.ask_user_id } };
    turn.directives = [answer];
    if (!this.forwardAnswer(topic.id, answer)) this.sync(topic, { interaction: interaction(turn) });
  }

  /** Gives the answer to the agent's turn that began on the phone. Returns false if the topic has none. */
  forwardAnswer(convId: string, answer: Item): boolean {
    const task = [...this.#tasks].reverse().find(([, { topic }]) => topic.id === convId);
    if (!task) return false;
    task[1].turn.directives = [];
    const id = `${task[0]}${ANSWER_TASK_MARK}1`;
    const message = { role: 'user', parts: [{ kind: 'data', data: { events: [answer] } }] };
    this.#send({ jsonrpc: '2.0', method: 'message/stream', id, params: { id, sessionId: sessionOf(convId), message } });
    return true;
  }

  rename(topic: Topic, title: string): void {
    topic.title = title;
    this.sync(topic, {});
  }

  delete(topic: Topic): void {
    this.#topics.all.delete(topic.id);
    this.sync(topic, { status: DELETED_TOPIC });
  }

  /** Tells the computer about a change, twice. A topic that exists has a status too. */
  sync({ id, title }: Topic, change: object): void {
    const payload = { conv_id: id, status: 1, topic_summary: { title, lastMessageSummary: '' }, ...change };
    const event = { header: SYNC_UPDATE, payload };
    const message = { parts: [{ kind: 'data', data: { events: [event] } }] };
    this.#send(event);
    this.#send({ method: 'message/stream', params: { message } });
  }

  #newTopic(question: string): Topic {
    return this.#topics.open(`9${Date.now()}`, question, this.#deviceId);
  }

  #send(frame: object): void {
    if (this.#computer) send(this.#computer, frame);
  }

  /** Takes in what the agent on the computer answers to the phone. */
  #receive({ taskId, msgDetail }: ComputerFrame): void {
    const task = this.#tasks.get(taskId.split(ANSWER_TASK_MARK)[0]!);
    if (!task) return;
    const { turn } = task;
    const { result } = JSON.parse(msgDetail) as { result: Result };
    const parts = result.artifact?.parts ?? [];
    const text = parts.map((part) => part.text ?? '').join('');
    if (text) turn.answer = result.append ? turn.answer + text : text;
    const card = parts.flatMap((part) => part.data?.commands ?? []).find(isCard);
    if (card) turn.directives = [card];
    turn.isFinal ||= (result.final ?? false) || /completed|canceled|failed/.test(result.status?.state ?? '');
  }
}
