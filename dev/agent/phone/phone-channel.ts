import { createHash } from 'node:crypto';
import { delay } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, itemsOf, textOf } from '#shared/lib/fields';
import { isLikelyPhoneNativeConvId } from '#shared/mirror/ids';
import { CARD_ANSWER_HEADER } from '#shared/mirror/protocol';
import type { Dialect } from '../../dialect.ts';
import type { AgentLink } from '../agent-link.ts';
import type { Send } from '../frames.ts';
import { log } from '../log.ts';
import { AlternatePhoneTurn } from './alternate-turn.ts';
import { PhoneTurn, type PhoneTurnOptions } from './phone-turn.ts';

/** Fault injection: with this word in a prompt, its session is created late. */
const LATE_SESSION_WORD = '迟建会话';
const LATE_SESSION_MS = 2500;
const REMEMBERED_TASKS = 1000;

/** A topic that the phone opened gets a session of the channel's own. Any other topic is named after its session. */
function sessionIdOf(convId: string): string {
  if (!isLikelyPhoneNativeConvId(convId)) return convId;
  return `pelvo_${createHash('sha256').update(convId).digest('hex').slice(0, 24)}`;
}

interface PhoneChannelOptions {
  agent: AgentLink;
  agentId: string;
  dialect: Dialect;
  send: Send;
}

/** Runs the phone's prompts on the agent server, and applies its stop requests and answers. */
export class PhoneChannel {
  readonly #options: PhoneChannelOptions;
  /** Ended turns are kept too, so that a repeated prompt doesn't run twice. */
  readonly #turns = new Map<string, PhoneTurn>();

  constructor(options: PhoneChannelOptions) {
    this.#options = options;
  }

  handle(frame: Fields): void {
    const params = fieldsOf(frame.params);
    const convId = textOf(params.sessionId) ?? textOf(frame.conversationId) ?? textOf(frame.sessionId) ?? '';
    const taskId = textOf(params.id) ?? textOf(frame.taskId) ?? textOf(frame.id);
    if (!taskId) return;
    if (frame.method === 'tasks/cancel') return this.#stop(convId, taskId);
    if (frame.method !== 'message/stream' || !convId) return;

    const parts = itemsOf(fieldsOf(params.message).parts);
    const events = parts.flatMap(({ data }) => [
      ...itemsOf(fieldsOf(data).events),
      ...itemsOf(fieldsOf(data).commands),
    ]);
    const answer = events.find(({ header }) => fieldsOf(header).name === CARD_ANSWER_HEADER.name);
    if (answer) {
      for (const turn of this.#turns.values())
        if (turn.options.convId === convId) turn.answer(fieldsOf(answer.payload), taskId);
    } else if (!this.#turns.has(taskId)) {
      void this.#prompt(convId, taskId, parts);
    }
  }

  async #prompt(convId: string, taskId: string, parts: Fields[]): Promise<void> {
    const text = parts.map((part) => (typeof part.text === 'string' ? part.text : '')).join('');
    const query = text.trim() || parts.flatMap(({ file }) => textOf(fieldsOf(file).name) ?? []).join('\n');
    if (!query) return;
    const variables = parts.map(({ data }) => fieldsOf(fieldsOf(fieldsOf(data).variables).clientVariables));
    const folder = variables
      .map(({ workspace }) => textOf(workspace) ?? textOf(fieldsOf(workspace).path))
      .find(Boolean);

    const { agent, agentId, dialect, send } = this.#options;
    const reply: PhoneTurnOptions['reply'] = (id, result) => {
      const detail = { id, jsonrpc: '2.0', result };
      const msgDetail = dialect === 'usual' ? JSON.stringify(detail) : detail;
      send({ msgType: 'agent_response', agentId, sessionId: convId, taskId: id, msgDetail });
    };
    const earlier = [...this.#turns.values()].findLast((turn) => turn.options.convId === convId);
    const turn = new (dialect === 'usual' ? PhoneTurn : AlternatePhoneTurn)({
      agent,
      convId,
      taskId,
      sessionId: sessionIdOf(convId),
      reply,
    });
    this.#turns.set(taskId, turn);
    if (this.#turns.size > REMEMBERED_TASKS) this.#turns.delete(this.#turns.keys().next().value!);
    // A new prompt replaces the phone's previous turn, which the agent server may still be running or stopping.
    if (earlier) {
      earlier.stop();
      await this.#interrupt(convId, earlier.options.taskId);
    }
    if (query.includes(LATE_SESSION_WORD)) await delay(LATE_SESSION_MS);
    await turn.run({ query, content: query, channel_id: 'pelvo', project_dir: folder });
  }

  #stop(convId: string, taskId: string): void {
    const turn = this.#turns.get(taskId);
    if (turn) turn.stop();
    // The desktop app started this turn, and learns of its end from the agent server.
    else if (convId) void this.#interrupt(convId);
  }

  async #interrupt(convId: string, taskId?: string): Promise<void> {
    await this.#options.agent
      .request('chat.interrupt', { session_id: sessionIdOf(convId), request_id: taskId })
      .catch((error: unknown) => log(`phone channel: ${errorMessage(error)}`));
  }
}
