/*
 * Dispatches requests by method name and lets at most eight turns run at once, one per
 * conversation. Ordinary methods return a result that is sent back at once, while a chat request
 * starts a turn that keeps answering through its reply object after the handler has returned. A
 * new turn first waits for admission, then passes the busy and capacity checks, and stays in the
 * map of running turns until its run settles. Stopping covers both stages: it withdraws a pending
 * request, or aborts a running turn and waits for its end.
 */
import { randomUUID } from 'node:crypto';
import type { AskUserAnswer } from '#shared/chat/questions';
import { ZarnError } from '#shared/lib/errors';
import type { Dialect } from '../dialect.ts';
import { AlternateReply } from './alternate-reply.ts';
import { rewordResult } from './alternate-results.ts';
import { Approvals } from './approvals.ts';
import { ExpertPackages } from './expert-packages.ts';
import { Experts } from './experts.ts';
import { chooseFault } from './faults.ts';
import type { Send } from './frames.ts';
import { readDiff } from './git-diff.ts';
import { historyNotFound, readHistory } from './history.ts';
import { count, type Params, text } from './params.ts';
import { Reply } from './reply.ts';
import { SessionStore, type Session } from './sessions.ts';
import { Skills } from './skills.ts';
import type { AskGateway } from './tool.ts';
import { cancelled, Turn, type TurnDeps } from './turn.ts';
import { UserProfile } from './user-profile.ts';

const TURN_LIMIT = 8;
const SESSION_PAGE = 100;

export interface RequestEnvelope {
  request_id: string;
  method: string;
  session_id?: string;
  params: Params;
  metadata?: { require_admission_ack?: boolean };
}

export interface AgentServerOptions {
  workspace: string;
  rules: string;
  proxyKey: string;
  askGateway?: AskGateway;
  /** The pipe of the desktop app's expert repository. */
  expertPipe?: string;
  dialect?: Dialect;
}

/** Handles requests from the desktop app. */
export class AgentServer {
  readonly #sessions: SessionStore;
  readonly #deps: TurnDeps;
  readonly #skills: Skills;
  readonly #profile: UserProfile;
  readonly #experts: Experts;
  /** The running turn of each conversation. */
  readonly #turns = new Map<string, { turn: Turn; ended: Promise<void> }>();
  /** IDs of turn requests that are not accepted yet. An interrupt removes them. */
  readonly #pendingAdmission = new Set<string>();

  readonly #methods: Record<string, (params: Params, dialect: Dialect) => object | Promise<object>> = {
    initialize: () => ({ protocolVersion: '1.0' }),
    // Nothing to reload: settings are read on every use.
    'agent.reload_config': () => ({ success: true }),
    'chat.interrupt': async (params) => {
      const running = this.#turns.get(text(params.session_id));
      if (running?.turn.refusesToStop) return { success: false, error: '现在还不能停止' };
      // The wait matters: success is reported only after the turn has ended, so its work is over
      // when the caller hears of it.
      await this.stop(text(params.session_id), text(params.request_id));
      return { success: true };
    },
    'chat.capacity': (params) => ({
      allowed: this.#hasRoom(text(params.session_id)),
      activeSessions: this.#turns.size,
      limit: TURN_LIMIT,
    }),
    'session.create': async (params) => {
      const { session_id } = this.#createSession(randomUUID(), params).metadata;
      const binding = { session_id, expert_id: text(params.expert_id) };
      try {
        // The session must exist first, because loading an expert refers to it by id. If loading
        // fails, the session is deleted again, so the caller never gets a conversation without the
        // expert it asked for.
        if (binding.expert_id) await this.#experts.methods['expert.load'](binding);
      } catch (error) {
        this.#sessions.delete(session_id);
        throw error;
      }
      return { session_id };
    },
    'session.list': (params) => {
      const all = this.#sessions.list();
      const offset = count(params.offset, 0);
      // The total counts all sessions, not just the page: with 250 sessions, offset 200 and limit
      // 100, the page holds 50 and the total is 250.
      return { sessions: all.slice(offset, offset + count(params.limit, SESSION_PAGE)), total: all.length };
    },
    'session.rename': (params) => {
      this.#session(params).update({ title: text(params.title) });
      return { success: true };
    },
    'session.delete': async (params) => {
      // Fault injection: a word in the title makes the deletion fail.
      if (this.#sessions.get(text(params.session_id))?.metadata.title.includes('拒删')) {
        throw new ZarnError('会话正被占用', 'SESSION_BUSY');
      }
      // Waits for the turn to end before deleting, so the session is not removed while a turn is
      // still using it.
      await this.stop(text(params.session_id));
      this.#sessions.delete(text(params.session_id));
      return { success: true };
    },
    'command.diff': (params) => readDiff(text(params.project_dir)),
    'history.get': (params, dialect) => {
      const session = this.#sessions.get(text(params.session_id));
      if (!session) throw historyNotFound();
      return readHistory(session.log.records, params, dialect);
    },
  };

  constructor(options: AgentServerOptions) {
    this.#sessions = new SessionStore(options.workspace);
    // Every turn receives this same object, so all conversations share one Approvals instance for
    // the life of the server.
    this.#deps = { ...options, approvals: new Approvals(options.workspace, options.dialect) };
    this.#skills = new Skills(options.workspace);
    this.#profile = new UserProfile(options.workspace);
    this.#experts = new Experts({
      packages: new ExpertPackages(options.workspace, {
        pipe: options.expertPipe,
        url: process.env.REZUVEVOVIZ_EXPERT_REPO_URL,
        token: options.proxyKey,
      }),
      session: (params) => this.#session(params),
      isBusy: (sessionId) => this.#turns.has(sessionId),
    });
    // Adds the other components' methods to the same lookup table. On a name clash the later one
    // would replace the earlier, so names must stay distinct.
    Object.assign(this.#methods, this.#skills.methods, this.#profile.methods, this.#experts.methods);
  }

  async handle(request: RequestEnvelope, send: Send, dialect: Dialect = 'usual'): Promise<void> {
    const reply = new (dialect === 'usual' ? Reply : AlternateReply)(send, request.request_id, request.session_id);
    try {
      // The await keeps a rejection inside this try block, so refused and cancelled turns are
      // reported through the reply. Nothing is finished here on success, because the turn does
      // that itself.
      if (request.method === 'chat.send') return await this.#chat(request, reply);
      // The own-property check keeps names such as "toString" from resolving to inherited object
      // functions.
      const method = Object.hasOwn(this.#methods, request.method) ? this.#methods[request.method] : undefined;
      if (!method) throw new ZarnError(`unknown method ${request.method}`, 'METHOD_NOT_FOUND');
      const result = await method(request.params, dialect);
      reply.finish(dialect === 'usual' ? result : rewordResult(request.method, result));
    } catch (error) {
      reply.fail(error);
    }
  }

  async #chat({ params, metadata }: RequestEnvelope, reply: Reply): Promise<void> {
    const sessionId = text(params.session_id);
    if (params.answers) {
      const answers = params.answers as AskUserAnswer[];
      // The request_id in the params names the question, while the reply carries the id of this
      // new request. A conversation without a turn gives undefined and a turn that declines gives
      // false; both count as an expired question.
      const isResumed = this.#turns.get(sessionId)?.turn.resume(text(params.request_id), answers, reply);
      if (!isResumed) throw new ZarnError('这个问题已失效', 'QUESTION_GONE');
      return;
    }

    const query = typeof params.query === 'string' ? params.query : '';
    const fault = chooseFault(query);
    this.#pendingAdmission.add(reply.requestId);
    await fault.admission();
    // If the id is gone, an interrupt removed it during the wait above, and the turn must not
    // start.
    if (!this.#pendingAdmission.delete(reply.requestId)) throw cancelled();
    // A new request cancels a turn that is waiting on an unanswered question.
    if (this.#turns.get(sessionId)?.turn.isWaiting) await this.stop(sessionId);
    // Checked after the awaits, since another request may have started a turn meanwhile. From here
    // to the entry in the map nothing is awaited, so two requests cannot both pass. Keep it that
    // way.
    if (this.#turns.has(sessionId)) throw new ZarnError('上一轮任务还在进行', 'SESSION_BUSY');
    if (!this.#hasRoom(sessionId)) throw new ZarnError('同时进行的任务过多，请稍后再试', 'CAPACITY');

    const session = this.#sessions.get(sessionId) ?? this.#createSession(sessionId, params);
    const projectDir = text(params.project_dir) || session.makeFilesFolder();
    session.update({ project_dir: projectDir });
    // The prompt context and team are worked out now and stay fixed for the turn, while the
    // functions read the current state whenever the turn calls them.
    const turn = new Turn(session, reply, this.#deps, {
      modelName: text(params.model_name) || undefined,
      projectDir,
      trustedDirs: Array.isArray(params.trusted_dirs) ? params.trusted_dirs.map(text) : [],
      role: () => this.#experts.describe(session),
      promptContext: [this.#skills.describe(), this.#profile.describe()].filter(Boolean).join('\n\n'),
      experts: { installed: () => this.#experts.installed(), bind: (expert) => this.#experts.bind(session, expert) },
      team: this.#experts.teamOf(session),
      readSkill: (name) => this.#skills.read(name),
    });
    // Goes out before the run starts, so that acceptance precedes the events of the turn.
    if (metadata?.require_admission_ack) reply.accept();
    // The cleanup runs asynchronously even if the turn ends at once, so the entry set on the next
    // line is always there for it to remove.
    const ended = turn.run(query, fault.turn).finally(() => this.#turns.delete(sessionId));
    this.#turns.set(sessionId, { turn, ended });
  }

  #createSession(id: string, params: Params): Session {
    return this.#sessions.create(id, {
      title: text(params.title),
      channel_id: text(params.channel_id) || 'desktop',
      ...(params.devu_mode !== undefined && { devu_mode: text(params.devu_mode) }),
      ...(params.cron_id !== undefined && { cron_id: text(params.cron_id) }),
    });
  }

  #session(params: Params): Session {
    const session = this.#sessions.get(text(params.session_id));
    if (!session) throw new ZarnError('会话不存在', 'SESSION_NOT_FOUND');
    return session;
  }

  /** Stops the conversation's running turn. With `requestId`, stops it only if it belongs to that request. */
  async stop(sessionId: string, requestId = ''): Promise<void> {
    this.#pendingAdmission.delete(requestId);
    const running = this.#turns.get(sessionId);
    // A late interrupt for an older request must not stop the turn that replaced it. A turn can
    // have several request ids, because answers to its questions arrive as new requests.
    if (!running || (requestId && !running.turn.requestIds.has(requestId))) return;
    running.turn.abort();
    // This promise includes the removal from the map, so a caller can start a new turn for the
    // conversation right after.
    await running.ended;
  }

  #hasRoom(sessionId: string): boolean {
    // With eight turns running, a ninth conversation is refused, but one that already has a turn
    // needs no extra place.
    return this.#turns.has(sessionId) || this.#turns.size < TURN_LIMIT;
  }
}
