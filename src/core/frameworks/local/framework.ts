import type { Log } from '#core/app';
import { errorMessage } from '#shared/errors';
import type { FrameworkHealth } from '#shared/runtime';
import type { AgentFramework, ApprovalsFacet, AskUserFacet, ChatFacet, FrameworkEventSink } from '../contract.ts';
import { RezuveVovizClient } from './client.ts';
import { readHistoryPage, readMessages } from './history.ts';
import type { OfferedModels } from './model-params.ts';
import { LocalSessions } from './sessions.ts';
import { StdioTransport, type AgentAttachment, type FrameObserver } from './transport.ts';
import { ChatTurns, type TurnPermissions } from './turns.ts';

const PROBE_TIMEOUT_MS = 8_000;
const INTERACTIVE_MESSAGES = 200;

export interface RezuveVovizFrameworkDeps {
  sink: FrameworkEventSink;
  log: Log;
  getAgent(): AgentAttachment | undefined;
  permissions: TurnPermissions;
  getModelCatalog(): OfferedModels;
  /** The folder in which the agent of this user keeps its sessions. */
  sessionsDir: string;
  onFrame?: FrameObserver;
}

/** The agent on this computer, for one user. */
export class RezuveVovizFramework implements AgentFramework {
  readonly id = 'rezuvevoviz';
  readonly label = '本地';
  readonly chat: ChatFacet;
  readonly approvals: ApprovalsFacet;
  readonly askUser: AskUserFacet;
  readonly #deps: RezuveVovizFrameworkDeps;
  readonly #client: RezuveVovizClient;
  readonly #turns: ChatTurns;

  constructor(deps: RezuveVovizFrameworkDeps) {
    const { sink } = deps;
    const client = new RezuveVovizClient({
      createTransport: (events) => new StdioTransport(deps, events),
      onConnect: () => {
        sink.onHealthChange(this.#health('running'));
        sink.onEvent({ type: 'conversation-changed', markUnread: false });
      },
      onDisconnect: () => {
        turns.loseAll();
        sink.onHealthChange(this.#health('stopped'));
      },
    });
    const turns = new ChatTurns({ ...deps, client });
    const sessions = new LocalSessions({
      client,
      sessionsDir: deps.sessionsDir,
      endTurns: (conversationId) => turns.cut(conversationId),
    });
    this.#deps = deps;
    this.#client = client;
    this.#turns = turns;
    this.approvals = turns.questions.approvals;
    this.askUser = turns.questions.askUser;
    this.chat = {
      send: (...turn) => turns.send(...turn),
      abort: (conversationId) => turns.abort(conversationId),
      listConversations: (signal) => sessions.list(signal),
      getMessages: (id, limit = INTERACTIVE_MESSAGES) => readMessages(client, id, limit),
      getHistoryPage: (id, page) => readHistoryPage(client, id, page),
      createConversation: (conversation) => sessions.create(conversation),
      deleteConversation: (id) => sessions.delete(id),
      renameConversation: (id, title) => sessions.rename(id, title),
      resolveConversationProjectDir: (id) => sessions.resolveProjectDir(id),
    };
  }

  async connect(): Promise<void> {
    const wasConnected = this.#client.isConnected();
    await this.#client.connect();
    // Whoever asks may have missed it.
    if (wasConnected) this.#deps.sink.onHealthChange(this.#health('running'));
  }

  /** Ends the running turns as stopped. */
  async disconnect(): Promise<void> {
    await this.#turns.cut();
    this.#client.disconnect();
  }

  async health(): Promise<FrameworkHealth> {
    try {
      await this.#client.request('session.list', {}, PROBE_TIMEOUT_MS);
      return this.#health('running');
    } catch (error) {
      return { ...this.#health('error'), error: errorMessage(error) };
    }
  }

  hasActiveRun(): boolean {
    return this.#turns.hasActiveRun();
  }

  #health(phase: FrameworkHealth['phase']): FrameworkHealth {
    const endpoint = phase === 'running' ? this.#client.endpoint : undefined;
    return { framework: this.id, phase, checkedAt: Date.now(), ...(endpoint && { endpoint }) };
  }
}
