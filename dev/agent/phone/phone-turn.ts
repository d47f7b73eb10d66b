import { randomUUID } from 'node:crypto';
import type { AskUserAnswer } from '#shared/chat/questions';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, itemsOf, textOf, textsOf } from '#shared/lib/fields';
import { CARD_HEADER } from '#shared/mirror/protocol';
import type { AgentLink } from '../agent-link.ts';

export interface PhoneTurnOptions {
  agent: AgentLink;
  convId: string;
  taskId: string;
  sessionId: string;
  /** Sends the `result` of a reply to the phone, under the turn's task ID or that of an answer to it. */
  reply(taskId: string, result: object): void;
}

/** One prompt from the phone, run as a turn of the agent server. */
export class PhoneTurn {
  readonly options: PhoneTurnOptions;
  readonly #artifactId = randomUUID();
  /** Closing a connection would stop the turn, so they all stay open until it ends. */
  readonly #ended = new AbortController();
  protected text = '';
  protected replyTaskId: string;
  #card: { interruptId: string; source: unknown; questions: Fields[] } | undefined;

  constructor(options: PhoneTurnOptions) {
    this.options = options;
    this.replyTaskId = options.taskId;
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
      this.sendEnd();
      this.#ended.abort();
    } catch (error) {
      if (errorCode(error) === 'cancelled') return this.stop();
      this.sendFailure(errorMessage(error));
      this.#ended.abort();
    }
  }

  stop(): void {
    this.sendStatus('canceled');
    this.#card = undefined;
    this.#ended.abort();
  }

  /** Applies the payload of an answer event if it is for the open card. */
  answer(payload: Fields, _taskId: string): void {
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
    if (type === 'chat.delta') {
      this.text += text;
      this.sendText(text);
    } else if (type === 'chat.reasoning') {
      this.sendReasoning(text);
    } else if (type === 'chat.tool_call') {
      const { name, tool_call_id: id, arguments: args, display_name: displayName } = fieldsOf(data.tool_call);
      this.sendTool({ name, id, status: 'running', arguments: args, displayName });
    } else if (type === 'chat.tool_result') {
      const { tool_name: name, tool_call_id: id, result, is_error: isError } = data;
      this.sendTool({ name, id, status: isError ? 'failed' : 'completed', result, isError });
    } else if (type === 'chat.ask_user_question') {
      const { source } = data;
      const interruptId = String(data.request_id);
      const questions = itemsOf(data.questions).map((row, index) => ({
        ...row,
        question_id: `${interruptId}#${index}`,
      }));
      this.#card = { interruptId, source, questions };
      const payload = { source, request_id: interruptId, ask_user_id: randomUUID(), questions };
      this.sendCard({ kind: 'data', data: { commands: [{ header: CARD_HEADER, payload }] } });
    }
  }

  protected sendText(text: string): void {
    this.sendArtifact([{ kind: 'text', text }]);
  }

  protected sendReasoning(reasoningText: string): void {
    this.sendArtifact([{ kind: 'reasoningText', reasoningText }]);
  }

  protected sendTool(toolCall: Fields): void {
    this.sendArtifact([{ kind: 'data', data: { toolCall } }]);
  }

  protected sendCard(part: object): void {
    this.sendArtifact([part]);
  }

  /** Restates the whole answer. */
  protected sendEnd(): void {
    this.sendArtifact([{ kind: 'text', text: this.text }], { append: false, lastChunk: true, final: true });
  }

  /** A status frame's text isn't shown as the answer, so the reason also goes into the text. */
  protected sendFailure(reason: string): void {
    this.sendText(this.text ? `\n\n${reason}` : reason);
    this.sendStatus('failed');
  }

  protected sendStatus(state: string, parts: object[] = [], final = true): void {
    this.#reply({ kind: 'status-update', final, status: { state, message: { parts } } });
  }

  protected sendArtifact(parts: object[], flags: object = { append: true, lastChunk: false, final: false }): void {
    this.#reply({ kind: 'artifact-update', ...flags, artifact: { artifactId: this.#artifactId, parts } });
  }

  #reply(result: object): void {
    if (!this.isEnded) this.options.reply(this.replyTaskId, { taskId: this.replyTaskId, ...result });
  }
}
