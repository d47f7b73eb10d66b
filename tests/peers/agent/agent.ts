/*
 * Answers the application's requests as the agent would. Frames enter through `receive`: a
 * greeting with the right token opens the connection, and after that a request is either answered
 * at once with a single final reply or handed to a `Turn`, which sends its own frames. The map of
 * turns, keyed by session, decides whether a session is busy and whether there is room for another
 * turn. Sessions and their history live on disk, and errors thrown while handling a request become
 * failed replies.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Fields } from './frames.ts';
import { Sessions } from './sessions.ts';
import { Turn } from './turn.ts';

/**
 * `turns` counts running turns over all sessions, `sessions` caps a page of the session list, and
 * `records` is both the size of a numbered history page and the highest limit allowed with a
 * cursor.
 */
const LIMITS = { turns: 4, sessions: 3, records: 40 };

interface Request {
  request_id: string;
  method: string;
  params: Fields;
  metadata?: Fields;
}

/**
 * Carries the code that a failed reply names. For an ordinary `Error` the code is undefined, and
 * JSON leaves it out.
 */
class Failure extends Error {
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** The agent server: sessions, their history and their turns. */
export class Agent {
  readonly #workspace: string;
  readonly #token: string;
  readonly #send: (frame: Fields) => void;
  readonly #sessions: Sessions;
  readonly #turns = new Map<string, Turn>();
  #isConnected = false;

  constructor(workspace: string, token: string, send: (frame: Fields) => void) {
    this.#workspace = workspace;
    this.#token = token;
    this.#send = send;
    this.#sessions = new Sessions(workspace);
  }

  receive(frame: Fields): void {
    if (frame.type === 'auth') void this.#greet(frame.token === this.#token);
    else if (!this.#isConnected) throw new Error('A request came before the greeting');
    else void this.#answer(frame as unknown as Request);
  }

  async #greet(isAllowed: boolean): Promise<void> {
    if (!isAllowed) throw new Error('Wrong token');
    // Requests that arrive during this pause still count as too early, so a client has to wait for
    // `connection.ack`.
    await delay(300);
    this.#isConnected = true;
    this.#send({ type: 'event', event: 'connection.ack' });
  }

  async #answer(request: Request): Promise<void> {
    try {
      // No reply is sent here, since the turn reports under the request's id. `#startTurn` throws
      // synchronously, so its refusals still reach the `catch` below.
      if (request.method === 'chat.send') return this.#startTurn(request);
      const result = this.#call(request.method, request.params);
      this.#reply(request, 'done', { result });
    } catch (error) {
      const { code, message } = error as Failure;
      // The message stands only in the details.
      this.#reply(request, 'failed', { details: { code, error: message } });
    }
  }

  #reply({ request_id }: Request, status: string, body: Fields): void {
    this.#send({ request_id, sequence: 1, is_final: true, status, response_kind: 'e2a.reply', body });
  }

  #call(method: string, params: Fields): Fields {
    const id = String(params.session_id);
    switch (method) {
      case 'initialize':
      case 'agent.reload_config':
        return {};
      case 'chat.capacity':
        // The same comparison as in `#startTurn`, but it reserves nothing: a turn that starts in
        // between can still use up the room.
        return { allowed: this.#turns.size < LIMITS.turns, activeSessions: this.#turns.size, limit: LIMITS.turns };
      case 'chat.interrupt':
        // The session is free at once, but the turn reports its end later.
        this.#turns.get(id)?.stop();
        this.#turns.delete(id);
        return {};
      case 'session.create': {
        const { title, devu_mode, expert_id, cron_id } = params;
        return { session_id: this.#sessions.create({ label: title, devu_mode, expert_id, cron_id }) };
      }
      case 'session.list':
        return this.#listSessions(Number(params.offset ?? 0), Number(params.limit ?? LIMITS.sessions));
      case 'session.rename':
        this.#existing(id);
        this.#sessions.change(id, { label: params.title });
        return {};
      case 'session.delete':
        this.#existing(id);
        this.#sessions.delete(id);
        return {};
      case 'history.get':
        return this.#history(id, params);
      case 'skills.list':
        return { skills: [] };
      default:
        throw new Failure('METHOD_NOT_FOUND', `unknown method ${method}`);
    }
  }

  /**
   * Called before a change, so that an unknown id gives `NOT_FOUND` rather than a file system
   * error.
   */
  #existing(id: string): void {
    if (!this.#sessions.has(id)) throw new Failure('NOT_FOUND', 'no such session');
  }

  /** Returns fewer rows than asked for. */
  #listSessions(offset: number, limit: number): Fields {
    const rows = this.#sessions.list();
    // With 7 sessions, an offset of 3 and a limit of 50 give the rows 3 to 5 and a total of 7. A
    // caller must go on by the rows it received, not by those it asked for.
    return { sessions: rows.slice(offset, offset + Math.min(limit, LIMITS.sessions)), total: rows.length };
  }

  #history(id: string, { page_idx, cursor, limit, max_bytes }: Fields): Fields {
    if (max_bytes !== undefined) throw new Failure('INVALID_ARGUMENT', 'unexpected argument max_bytes');
    // Newest first, for numbered pages and cursors alike. A session without records is treated
    // like a missing one.
    const records = this.#sessions.has(id) ? this.#sessions.records(id).toReversed() : [];
    if (records.length === 0) throw new Failure('RPC_FAILED', 'invalid page_idx or session history not found');
    if (page_idx !== undefined) {
      // Pages count from 1. Of 100 records, page 1 is `slice(0, 40)`, page 3 is `slice(80, 120)`
      // with the last 20, and there are 3 pages.
      const end = Number(page_idx) * LIMITS.records;
      const total_pages = Math.ceil(records.length / LIMITS.records);
      return { messages: records.slice(end - LIMITS.records, end), total_pages };
    }
    if (Number(limit) > LIMITS.records) {
      throw new Failure('INVALID_ARGUMENT', 'limit is too large');
    }
    // The cursor names the last record that was read, and a page may be smaller than asked for.
    const start = cursor ? records.findIndex((record) => record.id === cursor) + 1 : 0;
    // At most five at a time: 12 records with a limit of 20 come as 5, 5 and 2, and `has_more`
    // turns false once 10 + 2 reaches 12.
    const messages = records.slice(start, start + Math.min(Number(limit), 5));
    const has_more = start + messages.length < records.length;
    return { messages, has_more, next_cursor: has_more ? messages.at(-1)!.id : '' };
  }

  /** A request that answers a question names it. Every other request begins a turn. */
  #startTurn({ request_id, params, metadata }: Request): void {
    const id = String(params.session_id);
    const running = this.#turns.get(id);
    // `params.request_id` is the id of the question, while the outer `request_id` belongs to the
    // request that brings the answers.
    if (params.request_id) {
      if (!running?.resume(request_id, String(params.request_id), params.answers as Fields[])) {
        throw new Failure('STALE', 'nothing waits for this answer');
      }
      return;
    }
    this.#existing(id);
    if (running) throw new Failure('BUSY', 'the session is busy');
    if (this.#turns.size >= LIMITS.turns) throw new Failure('CAPACITY', 'too many turns');
    const turn = new Turn(this.#workspace, this.#sessions, id, request_id, this.#send);
    this.#turns.set(id, turn);
    if (metadata?.require_admission_ack) turn.admit();
    // An interrupted turn ends after its entry was removed, and by then a newer turn may hold the
    // same session. The comparison keeps the old turn from removing the new one's entry.
    void turn.play(params).finally(() => this.#turns.get(id) === turn && this.#turns.delete(id));
  }
}
