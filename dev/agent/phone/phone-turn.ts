import { randomUUID } from 'node:crypto';
import type { AskUserAnswer } from '#shared/chat/questions';
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import { CARD_HEADER } from '#shared/mirror/protocol';
import type { AgentLink } from '../agent-link.ts';

export interface PhoneTurnOptions {
  agent: AgentLink;
  convId: string;
  taskId: string;
  sessionId: string;
  /** Sends the `result` of a reply to the phone. */
  reply(result: object): void;
}

/** One prompt from the phone, run as a turn of the agent server. */
export class PhoneTurn {
  readonly options: PhoneTurnOptions;
  readonly #artifactId = randomUUID();
  /** Closing a connection would stop the turn, so they all stay open until it ends. */
  readonly #ended = new AbortController();
  #text = '';
  #card: { interruptId: string; source: unknown; questions: Fields[] } | undefined;

  constructor(options: PhoneTurnOptions) {
    this.options = options;
  }

  get isEnded(): boolean {
    return this.#ended.signal.aborted;
  }

  /** Sends a "chat.send" request and relays its events until the turn ends or waits for an answer. */
  async run(params: Fields, requestId: string = this.options.taskId): Promise<void> {
    if (this.isEnded) return;
    const { agent, sessionId } = this.options;
    try {
      const result = await agent.request(
        'chat.send',
        { session_id: sessionId, ...params },
        { requestId, keepUntil: this.#ended.signal, onEvent: (type, data) => this.#relay(type, fieldsOf(data)) },
      );
      if (result.event_type === 'chat.waiting') return;
      this.#artifact([{ kind: 'text', text: this.#text }], true);
      this.#ended.abort();
    } catch (error) {
      const message = errorMessage(error);
      if (message === '任务已取消') return this.stop();
      // A status frame's text isn't shown as the answer, so the reason also goes into the text.
      this.#artifact([{ kind: 'text', text: this.#text ? `\n\n${message}` : message }]);
      this.#end('failed');
    }
  }

  stop(): void {
    this.#end('canceled');
  }

  /** Applies the payload of an answer event if it is for the open card. */
  answer(payload: Fields): void {
    const card = this.#card;
    if (!card) return;
    if (payload.user_cancel === true) return this.stop();
    const given = card.questions.map(({ question_id }) =>
      itemsOf(payload.answers).find((answer) => answer.question_id === question_id),
    );
    if (!given.some(Boolean)) return;
    const answers = card.questions.map(({ question }, index): AskUserAnswer => ({
      question: String(question),
      selected_options: textsOf(given[index]?.selected_options),
      custom_input: textOf(given[index]?.custom_text),
    }));
    this.#card = undefined;
    void this.run({ request_id: card.interruptId, source: card.source, answers }, randomUUID());
  }

  #relay(type: string, data: Fields): void {
    const text = typeof data.text === 'string' ? data.text : '';
    const sendData = (part: object) => this.#artifact([{ kind: 'data', data: part }]);
    if (type === 'chat.delta') {
      this.#text += text;
      this.#artifact([{ kind: 'text', text }]);
    } else if (type === 'chat.reasoning') {
      this.#artifact([{ kind: 'reasoningText', reasoningText: text }]);
    } else if (type === 'chat.tool_call') {
      const { name, tool_call_id: id, arguments: args, display_name: displayName } = fieldsOf(data.tool_call);
      sendData({ toolCall: { name, id, status: 'running', arguments: args, displayName } });
    } else if (type === 'chat.tool_result') {
      const { tool_name: name, tool_call_id: id, result, is_error: isError } = data;
      sendData({ toolCall: { name, id, status: isError ? 'failed' : 'completed', result, isError } });
    } else if (type === 'chat.ask_user_question') {
      const { source } = data;
      const interruptId = String(data.request_id);
      const questions = itemsOf(data.questions).map((row, index) => ({
        ...row,
        question_id: `${interruptId}#${index}`,
      }));
      this.#card = { interruptId, source, questions };
      const payload = { source, request_id: interruptId, ask_user_id: randomUUID(), questions };
      sendData({ commands: [{ header: CARD_HEADER, payload }] });
    }
  }

  /** The final artifact restates the whole answer. All others append. */
  #artifact(parts: object[], final = false): void {
    const artifact = { artifactId: this.#artifactId, parts };
    this.#reply({ kind: 'artifact-update', append: !final, lastChunk: final, final, artifact });
  }

  #end(state: 'canceled' | 'failed'): void {
    this.#reply({ kind: 'status-update', final: true, status: { state, message: { parts: [] } } });
    this.#card = undefined;
    this.#ended.abort();
  }

  #reply(result: object): void {
    if (!this.isEnded) this.options.reply({ taskId: this.options.taskId, ...result });
  }
}
